import { elementAt } from '../stage/element-at';

/** The element that has the designs' keys and presses. */
export const stage = () => document.querySelector('.cv-stage') as HTMLElement;

/** The pointer in pixels of the stage. */
export function pointer(type: 'down' | 'move' | 'up', x: number, y: number, more: PointerEventInit = {}) {
  const { left, top } = stage().getBoundingClientRect();
  const at = { clientX: left + x, clientY: top + y, buttons: type === 'up' ? 0 : 1, pointerId: 1, ...more };
  const event = new PointerEvent(`pointer${type}`, { ...at, bubbles: true, composed: true, cancelable: true });
  (elementAt(at.clientX, at.clientY) ?? stage()).dispatchEvent(event);
}

/** A drawn layer, in whichever root it stands. */
export function drawnLayer(id: string): HTMLElement {
  const roots = Array.from(document.querySelectorAll('.cv-artboard-shadow-host'), ({ shadowRoot }) => shadowRoot);
  const found = roots.map((root) => root?.querySelector<HTMLElement>(`[data-layer-id="${id}"]`)).find(Boolean);
  if (!found) throw new Error(`Nothing is drawn for "${id}"`);
  return found;
}

/** A place on the stage, in its pixels. */
export function boxOnStage(element: Element) {
  const { left, top } = stage().getBoundingClientRect();
  const { x, y, width, height } = element.getBoundingClientRect();
  return { x: x - left, y: y - top, width, height };
}

/** From the middle of a layer, by some pixels; the button is still pressed afterwards when asked. */
export function dragLayer(id: string, dx: number, dy: number, more: PointerEventInit = {}, isHeld = false) {
  const { x, y, width, height } = boxOnStage(drawnLayer(id));
  const [fromX, fromY] = [x + width / 2, y + height / 2];
  pointer('down', fromX, fromY, { ...more, altKey: false });
  pointer('move', fromX + dx / 2, fromY + dy / 2, more);
  pointer('move', fromX + dx, fromY + dy, more);
  if (!isHeld) pointer('up', fromX + dx, fromY + dy, more);
}
