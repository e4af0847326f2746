export interface CaretBox {
  x: number;
  y: number;
  height: number;
}

/** Where text is typed now, in pixels of the frame; nothing when nothing is edited. */
export function caretBox(): CaretBox | undefined {
  let active = document.activeElement;
  while (active?.shadowRoot?.activeElement) active = active.shadowRoot.activeElement;
  if (active instanceof HTMLInputElement || active instanceof HTMLTextAreaElement) return caretInField(active);
  if (!(active instanceof HTMLElement) || !active.isContentEditable) return undefined;
  const range = getSelection()?.rangeCount ? getSelection()?.getRangeAt(0) : undefined;
  const box = range?.getClientRects()[0] ?? active.getBoundingClientRect();
  return { x: box.x, y: box.y, height: box.height };
}

/**
 * A field tells no place for its caret, but which character lies at a place. Those before
 * the caret come first, so halving finds its line and then its column.
 */
function caretInField(field: HTMLInputElement | HTMLTextAreaElement): CaretBox {
  const { left, right, top, bottom, height } = field.getBoundingClientRect();
  const style = getComputedStyle(field);
  const line = Number.parseFloat(style.lineHeight) || Number.parseFloat(style.fontSize) * 1.2;
  // Fields of numbers and addresses have no selection.
  const caret = field.selectionStart ?? field.value.length;
  const before = (x: number, y: number) => {
    const at = document.caretPositionFromPoint?.(x, y);
    return at?.offsetNode === field && at.offset < caret;
  };
  const single = field instanceof HTMLInputElement;
  const y = single ? top + height / 2 : firstNot((at) => before(right - 3, at), top + 3, bottom - 3);
  const x = firstNot((at) => before(at, y), left + 2, right - 2);
  return single ? { x, y: y - line / 2, height: line } : { x, y: y - line / 4, height: line };
}

/** The first place, to the pixel, for which `holds` is false. */
function firstNot(holds: (at: number) => boolean, from: number, to: number): number {
  let [low, high] = [from, to];
  while (high - low > 1) {
    const middle = (low + high) / 2;
    if (holds(middle)) low = middle;
    else high = middle;
  }
  return high;
}
