import { randomUUID } from 'node:crypto';
import { createSerialQueue } from '@varnok/common/serial-queue';
import type { Rect } from '../host/application-host';
import { isRecord } from '../shared/values';
import { elementOf, ignoreFailed, readQuad } from './agent-elements';
import { Failure } from './agent-failures';
import { type AgentPage, textOf } from './agent-tabs';

const MAX_WIDTH = 1600;
const MAX_HEIGHT = 16_384;
const MOST_BYTES = 5 * 1024 * 1024;
const EXTENSIONS = { png: 'png', jpeg: 'jpg', webp: 'webp' } as const;

export interface BrowserFile {
  id: string;
  name: string;
  mime: string;
  /** Base64. */
  data: string;
}

/** While the whole page is photographed it is scrolled, and others would show the wrong part. */
const oneAtATime = createSerialQueue();

/** A picture of an element, of what is shown, or of the whole page. */
export function screenshot(page: AgentPage, action: Record<string, unknown>): Promise<BrowserFile> {
  const take = () => capture(page, action);
  const isWhole = action.fullPage === true && action.ref === undefined;
  return oneAtATime.run(page.id, () => (isWhole ? page.view.photograph(take) : take()));
}

async function capture(page: AgentPage, action: Record<string, unknown>): Promise<BrowserFile> {
  const { quality, fullPage, ref, maxWidth } = action;
  const format = action.format === 'jpeg' || action.format === 'webp' ? action.format : 'png';
  const metrics = await page.send('Page.getLayoutMetrics');
  const shown = rectOf(metrics, 'cssVisualViewport');
  const element = ref === undefined ? undefined : elementOf(page, ref);
  const clip =
    element !== undefined
      ? await boxOf(page, element)
      : fullPage === true
        ? { x: 0, y: 0, ...heightAtMost(rectOf(metrics, 'cssContentSize')) }
        : shown;
  // The widest that is asked for counts in real pixels, of which one of the page may have several.
  const factor = rectOf(metrics, 'visualViewport').width / shown.width || 1;
  const most = typeof maxWidth === 'number' && maxWidth > 0 ? maxWidth : MAX_WIDTH;
  // A document that has just begun has no size yet.
  const answer =
    clip.width > 0 &&
    (await page.send('Page.captureScreenshot', {
      format,
      ...(format !== 'png' && typeof quality === 'number' ? { quality } : {}),
      clip: { ...clip, scale: Math.min(1, most / (clip.width * factor)) },
      captureBeyondViewport: fullPage === true && element === undefined,
    }));
  const data = isRecord(answer) ? textOf(answer.data) : '';
  if (!data) {
    throw new Failure(
      'capture_failed',
      'The screenshot could not be captured. Keep the tab visible and try once more.',
    );
  }
  if (data.length * 0.75 > MOST_BYTES) {
    throw new Failure(
      'too_large',
      'The screenshot is larger than 5 MiB. Use maxWidth, jpeg or webp, or a smaller area.',
    );
  }
  return { id: `file_${randomUUID()}`, name: `screenshot.${EXTENSIONS[format]}`, mime: `image/${format}`, data };
}

/** The element's border box on the page. */
async function boxOf(page: AgentPage, backendNodeId: number): Promise<Rect> {
  await page.send('DOM.scrollIntoViewIfNeeded', { backendNodeId }).catch(ignoreFailed);
  const answer = await page.send('DOM.getBoxModel', { backendNodeId }).catch(ignoreFailed);
  const quad = isRecord(answer) && isRecord(answer.model) ? readQuad(answer.model.border) : undefined;
  if (!quad) {
    throw new Failure(
      'not_visible',
      'Element or page has no visible screenshot area. Choose a visible element or omit ref.',
    );
  }
  // Scrolling has moved the page.
  const { x: left, y: top } = rectOf(await page.send('Page.getLayoutMetrics'), 'cssVisualViewport');
  const [xs, ys] = [quad.map(({ x }) => x), quad.map(({ y }) => y)];
  const [x, y] = [Math.min(...xs), Math.min(...ys)];
  const size = { width: Math.max(1, Math.max(...xs) - x), height: Math.max(1, Math.max(...ys) - y) };
  return { x: x + left, y: y + top, ...size };
}

const heightAtMost = ({ width, height }: Rect) => ({ width, height: Math.min(height, MAX_HEIGHT) });

/** A part of the layout metrics, as a place on the page. */
function rectOf(metrics: unknown, name: string): Rect {
  const part = isRecord(metrics) && isRecord(metrics[name]) ? metrics[name] : {};
  const number = (value: unknown) => (typeof value === 'number' ? value : 0);
  return {
    x: number(part.pageX),
    y: number(part.pageY),
    width: number(part.clientWidth ?? part.width),
    height: number(part.clientHeight ?? part.height),
  };
}
