import {
  type Box,
  type CanvasDocument,
  findItemInDoc,
  getLayerNumericBounds,
  isFrameLocation,
  type LayerNode,
} from '@varnok/canvas-core/interface';
import { zoomAbout } from '@varnok/shell/lib/zoom';

/** Where the world stands: the stage point of its origin, in screen pixels, and its scale. */
export interface Viewport {
  readonly x: number;
  readonly y: number;
  readonly zoom: number;
}

export interface Point {
  readonly x: number;
  readonly y: number;
}

export const FIRST_VIEW: Viewport = { x: 80, y: 80, zoom: 1 };
export const MIN_ZOOM = 0.1;
export const MAX_ZOOM = 8;
/** Zooms this many times apart look too different to go on scaling what is drawn. */
const ZOOM_SETTLE_RATIO = 1.6;
const FIT_MARGIN = 48;
/** Fitting never enlarges further. */
const MOST_FITTED = 1.5;

export function clampZoom(zoom: number): number {
  return Number.isFinite(zoom) ? Math.min(MAX_ZOOM, Math.max(MIN_ZOOM, zoom)) : 1;
}

export function isSignificantZoomChange(a: number, b: number, ratio = ZOOM_SETTLE_RATIO): boolean {
  if (!Number.isFinite(a) || !Number.isFinite(b) || a <= 0 || b <= 0) return true;
  return Math.max(a, b) / Math.min(a, b) >= ratio;
}

export function screenToWorld(view: Viewport, x: number, y: number): Point {
  return { x: (x - view.x) / view.zoom, y: (y - view.y) / view.zoom };
}

/** The world point under the stage point stays there. */
export function zoomAtPoint(view: Viewport, wanted: number, x: number, y: number): Viewport {
  return zoomAbout(view, clampZoom(wanted), { x, y }, { least: MIN_ZOOM, most: MAX_ZOOM });
}

/** At rest the world stands on whole pixels, so that it is sharp. */
export function shownView(view: Viewport, gesturing: boolean): Viewport {
  return gesturing ? view : { x: Math.round(view.x), y: Math.round(view.y), zoom: view.zoom };
}

export function viewportTransform(view: Viewport, gesturing: boolean): string {
  const { x, y, zoom } = shownView(view, gesturing);
  return gesturing
    ? `translate3d(${x}px, ${y}px, 0) scale(${zoom})`
    : `translate(${x + 0}px, ${y + 0}px) scale(${zoom})`;
}

/** At least one unit wide and high. */
export function unionBounds(boxes: readonly Box[]): Box | undefined {
  if (boxes.length === 0) return undefined;
  let [left, top, right, bottom] = [Infinity, Infinity, -Infinity, -Infinity];
  for (const { x, y, width, height } of boxes) {
    left = Math.min(left, x);
    top = Math.min(top, y);
    right = Math.max(right, x + width);
    bottom = Math.max(bottom, y + height);
  }
  return { x: left, y: top, width: Math.max(1, right - left), height: Math.max(1, bottom - top) };
}

const isVisible = ({ visible }: { readonly visible?: boolean }) => visible !== false;

/** Something as far out, or as large, is a slip; with it in view there would be nothing else to see. */
const FAR_OUT = 1e6;
const isWithinReach = ({ x, y, width, height }: Box) => Math.max(Math.abs(x), Math.abs(y), width, height) < FAR_OUT;

/** Everything visible, loose layers by estimate. */
export function contentBounds(doc: CanvasDocument): Box | undefined {
  const boxes = doc.pages.flatMap(({ frames, layers = [] }) => [
    ...frames.filter(isVisible),
    ...layers.filter(isVisible).map(getLayerNumericBounds),
  ]);
  return unionBounds(boxes.filter(isWithinReach)) ?? unionBounds(boxes);
}

/** The listed items by estimate; what lies in a listed item, or is hidden, adds nothing. */
export function selectionBounds(doc: CanvasDocument, ids: readonly string[]): Box | undefined {
  const listed = new Set(ids);
  const boxes = [...listed].flatMap((id): Box[] => {
    const item = findItemInDoc(doc, id);
    if (!item) return [];
    if (isFrameLocation(item)) return isVisible(item.frame) ? [item.frame] : [];
    const { frame } = item;
    if (frame && (!isVisible(frame) || listed.has(frame.id))) return [];
    let { x, y, width, height } = getLayerNumericBounds(item.layer);
    if (!isVisible(item.layer)) return [];
    for (let around = item.parent; around; around = around.parent) {
      const layer: LayerNode = around.layer;
      if (!isVisible(layer) || listed.has(layer.id)) return [];
      const outer = getLayerNumericBounds(layer);
      x += outer.x;
      y += outer.y;
    }
    return [{ x: x + (frame?.x ?? 0), y: y + (frame?.y ?? 0), width, height }];
  });
  return unionBounds(boxes) ?? contentBounds(doc);
}

/** The view in which the box stands in the middle of the stage. */
export function fitViewportToBounds(
  bounds: Box | undefined,
  width: number,
  height: number,
  margin = FIT_MARGIN,
): Viewport {
  if (!bounds || !(width > 0) || !(height > 0)) {
    return { x: Math.round(width * 0.15), y: Math.round(height * 0.15), zoom: 1 };
  }
  const across = Math.max(40, width - 2 * margin) / Math.max(1, bounds.width);
  const down = Math.max(40, height - 2 * margin) / Math.max(1, bounds.height);
  const zoom = clampZoom(Math.round(Math.min(across, down, MOST_FITTED) * 1000) / 1000);
  return {
    zoom,
    x: Math.round(width / 2 - (bounds.x + bounds.width / 2) * zoom),
    y: Math.round(height / 2 - (bounds.y + bounds.height / 2) * zoom),
  };
}
