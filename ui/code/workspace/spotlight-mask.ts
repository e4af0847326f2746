/** A part of the pane that stays clear, in pixels from its upper left corner. */
interface Cutout {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
  readonly radius: number;
}

export interface Spotlight {
  /** A CSS image that is white except where the layers are; null when there is nothing to leave clear. */
  readonly maskUrl: string | null;
  /** A layer lies under the conversation. */
  readonly overlapsThread: boolean;
}

export const NO_SPOTLIGHT: Spotlight = { maskUrl: null, overlapsThread: false };

/** Sides that are no longer than this, in pixels, can't be seen. */
const LEAST = 0.5;

/** Where layers of an expanded canvas lie under the pane. Cheap enough for every frame. */
export function spotlightCutouts(pane: HTMLElement, canvasId: string, layerIds: readonly string[]): Spotlight {
  const area = pane.getBoundingClientRect();
  const stage = layerIds.length > 0 ? findCanvasStage(canvasId) : undefined;
  const visible = stage && intersectRects(area, stage.getBoundingClientRect());
  if (!visible) return NO_SPOTLIGHT;
  const thread = pane.querySelector(':scope > .thread')?.getBoundingClientRect();
  const targets = layerIds.flatMap((id) => {
    const element = findSpotlightTarget(stage, id);
    if (!element) return [];
    const whole = element.getBoundingClientRect();
    const rect = intersectRects(whole, visible);
    return rect ? [{ rect, radius: cornerRadiusOf(element, whole) }] : [];
  });
  return {
    maskUrl: spotlightMaskUrl(
      area.width,
      area.height,
      targets.map(({ rect, radius }) => ({
        x: rect.left - area.left,
        y: rect.top - area.top,
        width: rect.width,
        height: rect.height,
        radius,
      })),
    ),
    overlapsThread: thread !== undefined && targets.some(({ rect }) => intersectRects(rect, thread) !== undefined),
  };
}

/** A picture of the whole pane with a hole for each cut-out. */
function spotlightMaskUrl(width: number, height: number, cutouts: readonly Cutout[]): string | null {
  const size = `width="${roundTenth(width)}" height="${roundTenth(height)}"`;
  const holes = cutouts
    .filter((cutout) => cutout.width > LEAST && cutout.height > LEAST)
    .map((cutout) => {
      const [x, y, w, h] = [cutout.x, cutout.y, cutout.width, cutout.height].map(roundTenth);
      const radius = roundTenth(Math.min(cutout.radius, cutout.width / 2, cutout.height / 2));
      const corner = radius > 0 ? ` rx="${radius}" ry="${radius}"` : '';
      return `<rect x="${x}" y="${y}" width="${w}" height="${h}"${corner} fill="black"/>`;
    });
  if (holes.length === 0) return null;
  const svg =
    `<svg xmlns="http://www.w3.org/2000/svg" ${size} viewBox="0 0 ${roundTenth(width)} ${roundTenth(height)}">` +
    `<mask id="s"><rect ${size} fill="white"/>${holes.join('')}</mask>` +
    `<rect ${size} fill="white" mask="url(#s)"/></svg>`;
  return `url("data:image/svg+xml,${encodeURIComponent(svg)}")`;
}

const roundTenth = (value: number) => Math.round(value * 10) / 10;

function intersectRects(a: DOMRect, b: DOMRect): DOMRect | undefined {
  const [left, top] = [Math.max(a.left, b.left), Math.max(a.top, b.top)];
  const [width, height] = [Math.min(a.right, b.right) - left, Math.min(a.bottom, b.bottom) - top];
  return width > LEAST && height > LEAST ? new DOMRect(left, top, width, height) : undefined;
}

function findCanvasStage(canvasId: string): Element | undefined {
  const stages = document.querySelectorAll(`.cv-root[data-canvas-id="${CSS.escape(canvasId)}"] .cv-stage`);
  return [...stages].find((stage) => stage.clientWidth > 0 && stage.clientHeight > 0);
}

function findSpotlightTarget(stage: Element, id: string): HTMLElement | undefined {
  const name = CSS.escape(id);
  const artboard = stage.querySelector<HTMLElement>(`.cv-frame-wrap[data-frame-id="${name}"] > .cv-artboard`);
  if (artboard) return artboard;
  for (const { shadowRoot } of stage.querySelectorAll('.cv-artboard-shadow-host')) {
    const layer = shadowRoot?.querySelector<HTMLElement>(`[data-layer-id="${name}"]`);
    if (layer) return layer;
  }
  return undefined;
}

/** As it is seen: the canvas may be zoomed. */
function cornerRadiusOf(element: HTMLElement, { width, height }: DOMRect): number {
  const radius = Number.parseFloat(getComputedStyle(element).borderTopLeftRadius) || 0;
  // Drawings have no layout width of their own.
  const scale = element.offsetWidth ? width / element.offsetWidth : 1;
  return Math.min(radius * scale, width / 2, height / 2);
}
