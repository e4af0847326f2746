import { type FormEvent, type KeyboardEvent, useLayoutEffect, useRef } from 'react';
import { useCanvas, useCanvasState } from '../state/canvas-state';
import { keepWords } from '../state/kept-words';
import { plainText } from './editable-text';

/** The box for a new text, where the text tool was pressed. */
export function DraftText() {
  const canvas = useCanvas();
  const draft = useCanvasState(({ draftText }) => draftText);
  const box = useRef<HTMLDivElement>(null);
  const isOpen = draft !== undefined;
  useLayoutEffect(() => {
    if (!isOpen || !box.current) return undefined;
    // Words that have lost their layer are there already.
    box.current.textContent = canvas.store.getState().draftText?.text ?? '';
    box.current.focus({ preventScroll: true });
    getSelection()?.selectAllChildren(box.current);
    getSelection()?.collapseToEnd();
    return canvas.live.keepSize(box.current);
  }, [isOpen, canvas]);
  // Who leaves the canvas by the mouse's "back" button leaves the box, too.
  useLayoutEffect(() => () => canvas.commitDraftText(), [canvas]);
  if (!draft) return null;

  const write = ({ currentTarget }: FormEvent<HTMLElement>) => {
    const written = { ...draft, text: plainText(currentTarget) };
    canvas.store.setState({ draftText: written });
    keepWords(canvas.props().canvasId, { box: written });
  };

  const pressKey = (event: KeyboardEvent) => {
    if (event.nativeEvent.isComposing) return;
    const isDone = event.key === 'Enter' && !event.shiftKey;
    if (event.key !== 'Escape' && !isDone) return;
    event.preventDefault();
    event.stopPropagation();
    canvas.commitDraftText();
    canvas.live.focusStage();
  };
  const { pageX, pageY, width, color } = draft;
  return (
    <div
      ref={box}
      className="cv-draft-text"
      role="textbox"
      aria-label="New text"
      aria-multiline="true"
      data-placeholder="Type text"
      contentEditable="plaintext-only"
      suppressContentEditableWarning
      style={{
        left: pageX,
        top: pageY,
        color,
        ...(width === undefined ? { whiteSpace: 'pre' } : { width, whiteSpace: 'pre-wrap', wordBreak: 'break-word' }),
      }}
      onInput={write}
      onKeyDown={pressKey}
      onBlur={() => canvas.commitDraftText()}
    />
  );
}
