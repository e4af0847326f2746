import type { Rect, Size, WebView } from '../host/application-host';
import type { PickedElement } from '../shared/desktop-records';
import { isRecord } from '../shared/values';
import pickerScript from './picker-script.ts?script';

/** The world of the picker. */
const WORLD = 1207;
/** Of the surroundings that its picture shows. */
const MARGIN = 8;
const LONGEST_SIDE = 1600;

/** To be called before the first document loads: only then the picker hears of a press before the page. */
export async function preparePicker(view: WebView): Promise<void> {
  await view.installIsolated(WORLD, pickerScript);
}

/** Lets the user point at an element; nothing when they give up, or the page goes elsewhere meanwhile. */
export async function pickElement(view: WebView): Promise<PickedElement | null> {
  let left = false;
  const stops = [view.onNewDocument, view.onProcessGone].map((event) => event(() => (left = true)));
  try {
    // So that Escape reaches the picker.
    view.focus();
    return await readPicked(view, await view.runIsolated(WORLD, 'varnokPick()'));
  } catch (error) {
    // The script may end before the next document is told of.
    if (left || view.loading || view.destroyed) return null;
    throw error;
  } finally {
    for (const stop of stops) stop();
  }
}

export async function cancelPick(view: WebView): Promise<void> {
  await view.runIsolated(WORLD, 'globalThis.__varnokPickCancel?.()').catch(() => undefined);
}

async function readPicked(view: WebView, answer: unknown): Promise<PickedElement | null> {
  if (!isRecord(answer) || typeof answer.selector !== 'string') return null;
  const number = (value: unknown) => (typeof value === 'number' && Number.isFinite(value) ? value : 0);
  const text = (value: unknown, most: number) => (typeof value === 'string' ? value.slice(0, most) : '');
  const [x, y, width, height] = [answer.x, answer.y, answer.width, answer.height].map(number) as [
    number,
    number,
    number,
    number,
  ];
  const area = pictureArea({ x, y, width, height }, view.size);
  const picture = await view.capture(area, LONGEST_SIDE).catch(() => undefined);
  return {
    url: view.url,
    selector: text(answer.selector, 500),
    tag: text(answer.tag, 40),
    text: text(answer.text, 300),
    width: Math.round(width),
    height: Math.round(height),
    image: picture ? Buffer.from(picture).toString('base64') : null,
  };
}

/** The element with a little around it, as far as the view reaches. */
export function pictureArea(element: Rect, view: Size): Rect {
  const x = Math.max(0, Math.floor(element.x - MARGIN));
  const y = Math.max(0, Math.floor(element.y - MARGIN));
  return {
    x,
    y,
    width: Math.max(1, Math.min(view.width - x, Math.ceil(element.width + 2 * MARGIN))),
    height: Math.max(1, Math.min(view.height - y, Math.ceil(element.height + 2 * MARGIN))),
  };
}
