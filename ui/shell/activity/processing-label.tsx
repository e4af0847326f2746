import './processing-label.css';

/**
 * Words for something under way, such as "Thinking…", with a light that passes
 * over them. Its place carries the text as its name.
 */
export function ProcessingLabel({ label }: { label: string }) {
  const words = label.replace(/…$/, '');
  const text = (
    <>
      <span className="cut">{words}</span>
      <i>.</i>
      <i>.</i>
      <i>.</i>
    </>
  );
  // A second, brighter text shows through a window that moves: the page itself has no work with that.
  return (
    <span className="processing-label" aria-hidden="true">
      <span>{text}</span>
      <span className="processing-light">
        <span>{text}</span>
      </span>
    </span>
  );
}
