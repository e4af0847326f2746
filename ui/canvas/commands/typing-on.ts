import { openLayer } from '../gestures/gestures';
import { hasCaret, writeBehind } from '../stage/text-editing';
import type { Canvas } from '../state/canvas-state';
import { documentOrder } from '../state/tree-queries';

/** Milliseconds within which somebody who writes presses the next key, and in which they think about the next line. */
const PACE = 1500;
const THOUGHT = 10_000;

/** They are for the canvas, too, where some often come several times; the last three fit the view. */
const CANVAS_KEYS = ['Enter', ' ', '[', ']', '!', '"', '@'];

/**
 * Enter ends a text, but many mean a new line by it and type on. One key may still be for a tool;
 * with the second one, with Backspace, or with Enter again, they are writing, and the text goes on.
 */
export function followTyping(canvas: Canvas, signal: AbortSignal) {
  const { store, live } = canvas;
  /** What was typed since Enter, and what takes back all that it did to the canvas. */
  let typed: { readonly keys: string; readonly at: number; readonly takeBack?: () => void } | undefined;

  const press = (event: KeyboardEvent) => {
    const { key, timeStamp: at } = event;
    const { editingId, draftText, selection } = store.getState();
    if (event.isComposing || /^(?:Shift|CapsLock|AltGraph|Dead)$/.test(key)) return;
    const last = typed;
    typed = undefined;
    if (editingId || draftText) {
      const hasWritten = draftText ? draftText.text !== '' : hasCaret(canvas);
      if (key === 'Enter' && !event.shiftKey && hasWritten) typed = { keys: '', at };
      return;
    }
    const isAtOnce = key === 'Backspace' || key === 'Enter';
    const isWriting = isAtOnce || (key.length === 1 && !event.ctrlKey && !event.metaKey && !event.repeat);
    const limit = last?.keys || CANVAS_KEYS.includes(key) ? PACE : THOUGHT;
    if (!last || !isWriting || at - last.at > limit || document.activeElement !== live.stage) return;
    const [id = ''] = selection;
    if (!isAtOnce && !last.keys) {
      typed = { keys: key, at, takeBack: toolsAndPlaces(canvas) };
    } else if (openLayer(canvas, id)) {
      last.takeBack?.();
      // The browser writes a letter itself, where the caret is by now. An empty last line takes two line ends.
      writeBehind(canvas, key === 'Backspace' ? '' : `\n${last.keys}${key === 'Enter' ? '\n\n' : ''}`);
      event.stopPropagation();
      if (isAtOnce) event.preventDefault();
    }
  };
  // What is clicked meanwhile is another text.
  const forget = () => {
    typed = undefined;
  };
  window.addEventListener('pointerdown', forget, { signal, capture: true });
  window.addEventListener('keydown', press, { signal, capture: true });
}

/** Remembers what a single key may change: the tool, the view, and what the selected layer lies behind. */
function toolsAndPlaces(canvas: Canvas): () => void {
  const { store, live } = canvas;
  const { tool, lockedTool, selection } = store.getState();
  const [id = ''] = selection;
  const placeNow = () => {
    const { doc } = store.getState();
    return (doc && documentOrder(doc).get(id)) ?? 0;
  };
  const [view, place] = [live.current, placeNow()];
  return () => {
    store.setState({ tool, lockedTool });
    if (live.current !== view) {
      live.set(view);
      live.settleZoom(view.zoom);
    }
    const moved = placeNow() - place;
    if (moved !== 0) canvas.reorderItem(moved < 0 ? 'forward' : 'backward', id);
  };
}
