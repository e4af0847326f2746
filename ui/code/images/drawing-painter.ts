import {
  type ImageSize,
  isFreehandKind,
  type MarkBounds,
  type MarkItem,
  type MarkPoint,
  markBounds,
  markPointToPixels,
  markStyle,
} from './marks-record';
import { drawImageMark, drawImageMarks, type MarkCanvas, newCanvas } from './paint-marks';

/** The part of a picture that is on the screen, in screen pixels from the picture's corner. */
export interface DrawnArea {
  left: number;
  top: number;
  width: number;
  height: number;
  /** Screen pixels of the whole picture. */
  display: ImageSize;
  /** Its own pixels. */
  natural: ImageSize;
}

const MAX_CANVAS_SIDE = 4096;
/** A new point of a stroke also bends the way to the points before it. */
const BENT_POINTS = 4;

/**
 * Draws marks onto a canvas over the picture. What is finished is kept apart, so
 * that a growing stroke costs no more than the spot where it grows.
 */
export function createDrawingPainter(canvas: HTMLCanvasElement) {
  const front = canvas.getContext('2d');
  const back = newCanvas(1, 1);
  let area: DrawnArea | undefined;
  let ratio = 1;
  let finished: readonly MarkItem[] = [];
  /** What `front` shows beyond the finished marks. */
  let live: { item: MarkItem; points: number; bounds: MarkBounds } | undefined;

  const place = (target: MarkCanvas, { left, top, display, natural }: DrawnArea) =>
    target.setTransform(
      (ratio * display.width) / natural.width,
      0,
      0,
      (ratio * display.height) / natural.height,
      -left * ratio,
      -top * ratio,
    );

  const copy = (x: number, y: number, width: number, height: number) => {
    if (!front || width <= 0 || height <= 0) return;
    front.resetTransform();
    front.clearRect(x, y, width, height);
    front.drawImage(back.canvas, x, y, width, height, x, y, width, height);
  };

  /** Where these points can have left colour, in whole pixels of the canvas. */
  const touched = (item: MarkItem, points: readonly MarkPoint[]): MarkBounds => {
    if (!area || item.kind === 'fill') return { left: 0, top: 0, right: canvas.width, bottom: canvas.height };
    const { display, natural, left, top } = area;
    const thickness = markStyle(item, natural.width, natural.height).width;
    // An arrow's head is the widest thing around a mark.
    const reach = (Math.max(10, 4 * thickness) * display.width) / natural.width + 2;
    const bounds = markBounds({ points: [...points] });
    const [x0, y0] = markPointToPixels([bounds.left, bounds.top], display.width, display.height);
    const [x1, y1] = markPointToPixels([bounds.right, bounds.bottom], display.width, display.height);
    return {
      left: Math.max(0, Math.floor((x0 - reach - left) * ratio)),
      top: Math.max(0, Math.floor((y0 - reach - top) * ratio)),
      right: Math.min(canvas.width, Math.ceil((x1 + reach - left) * ratio)),
      bottom: Math.min(canvas.height, Math.ceil((y1 + reach - top) * ratio)),
    };
  };

  return {
    /** Shows these marks and nothing else. */
    finish(items: readonly MarkItem[], shown: DrawnArea) {
      const { width, height, natural } = shown;
      const isSameArea = area !== undefined && isSame(area, shown) && ratio === ratioOf(shown);
      const added = isSameArea ? addedItems(finished, items) : undefined;
      area = shown;
      finished = items;
      live = undefined;
      if (!isSameArea) {
        ratio = ratioOf(shown);
        for (const target of [canvas, back.canvas]) {
          target.width = Math.max(1, Math.round(width * ratio));
          target.height = Math.max(1, Math.round(height * ratio));
        }
      } else if (!added) {
        back.resetTransform();
        back.clearRect(0, 0, canvas.width, canvas.height);
      }
      place(back, shown);
      drawImageMarks(back, added ?? items, natural.width, natural.height);
      copy(0, 0, canvas.width, canvas.height);
    },
    /** Shows a mark that is being made over the finished ones; the last one shown goes. */
    show(item: MarkItem | undefined) {
      if (!front || !area) return;
      const isGrowing = item !== undefined && item === live?.item && isFreehandKind(item.kind);
      const from = isGrowing && live ? Math.max(0, live.points - BENT_POINTS) : 0;
      const fresh = item && touched(item, item.points.slice(from));
      const all = around(live?.bounds, fresh);
      const dirty = isGrowing ? fresh : all;
      if (!dirty) return;
      live = item && all && { item, points: item.points.length, bounds: all };
      const { left, top, right, bottom } = dirty;
      copy(left, top, right - left, bottom - top);
      if (!item) return;
      front.save();
      front.resetTransform();
      front.beginPath();
      front.rect(left, top, right - left, bottom - top);
      front.clip();
      place(front, area);
      drawImageMark(front, item, area.natural.width, area.natural.height);
      front.restore();
    },
  };
}

/** As sharp as the screen, within what a canvas can hold. */
function ratioOf({ width, height }: DrawnArea): number {
  return Math.min(devicePixelRatio, MAX_CANVAS_SIDE / Math.max(width, height));
}

function isSame(one: DrawnArea, other: DrawnArea): boolean {
  return (
    one.left === other.left &&
    one.top === other.top &&
    one.width === other.width &&
    one.height === other.height &&
    one.display.width === other.display.width &&
    one.display.height === other.display.height &&
    one.natural.width === other.natural.width &&
    one.natural.height === other.natural.height
  );
}

/** The marks at the end that the list did not have; nothing when it changed otherwise. */
function addedItems(before: readonly MarkItem[], now: readonly MarkItem[]): readonly MarkItem[] | undefined {
  return before.every((item, at) => item === now[at]) ? now.slice(before.length) : undefined;
}

function around(one: MarkBounds | undefined, other: MarkBounds | undefined): MarkBounds | undefined {
  if (!one || !other) return one ?? other;
  return {
    left: Math.min(one.left, other.left),
    top: Math.min(one.top, other.top),
    right: Math.max(one.right, other.right),
    bottom: Math.max(one.bottom, other.bottom),
  };
}
