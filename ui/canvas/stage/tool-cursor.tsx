import { type CanvasState, useCanvasState } from '../state/canvas-state';

function cursorOf({ tool, panning, spaceHeld, draftText }: CanvasState): string | undefined {
  if (panning) return 'grabbing';
  if (spaceHeld || tool === 'hand') return 'grab';
  // The new text is written under it.
  if (tool === 'select' || draftText) return undefined;
  return tool === 'text' ? 'text' : 'crosshair';
}

/** Lies over the designs while a tool is in hand, so that their own cursors don't show: one element for all of them. */
export function ToolCursor() {
  const cursor = useCanvasState(cursorOf);
  return cursor ? <div className="cv-tool-cursor" style={{ cursor }} /> : null;
}
