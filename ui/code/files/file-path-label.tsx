import './file-path-label.css';

/**
 * A path on one line. Too long, it loses the middle first, as paths differ at their ends;
 * the row around it then tells it whole in its tooltip.
 */
export function FilePathLabel({ file }: { file: string }) {
  const [, outer = '', inner = '', name = file] = /^(.*?[\\/])??([^\\/]*[\\/])?([^\\/]*)$/.exec(file) ?? [];
  return (
    <span className="file-path">
      {[outer, inner, name].map(
        (part, at) =>
          part && (
            <span key={at} className="cut" data-tooltip-label="">
              {part}
            </span>
          ),
      )}
    </span>
  );
}
