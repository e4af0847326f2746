import { type KeyboardEvent, useLayoutEffect, useRef } from 'react';
import { useCanvas, useCanvasState } from '../state/canvas-state';
import { plainText } from './text-editing';

/** The box for a new text, where the text tool was pressed. */
export function DraftText() {
  const canvas = useCanvas();
  const draft = useCanvasState(({ draftText }) => draftText);
  const box = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    if (!draft || !box.current) return undefined;
    box.current.focus({ preventScroll: true });
    return canvas.live.keepSize(box.current);
  }, [draft, canvas]);
  if (!draft) return null;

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
      onKeyDown={pressKey}
      onBlur={() => canvas.commitDraftText()}
    />
  );
}

/** What stands in the box at the moment. */
export function readDraftText(stage: HTMLElement | undefined): string {
  const box = stage?.querySelector('.cv-draft-text');
  return box ? plainText(box) : '';
}
