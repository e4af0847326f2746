import { clampNumber } from '@varnok/desktop/shared/values';
import { type DrawSettings, isShapeTool } from './draw-settings';
import {
  clampMarkUnit,
  type ImageSize,
  inkPoints,
  isFreehandKind,
  MARK_UNITS,
  MAX_INK_POINTS,
  MAX_MARK_ITEMS,
  MAX_MASK_BYTES,
  MAX_STROKE_POINTS,
  type MarkItem,
  type MarkPoint,
  markBounds,
  markPointToPixels,
  totalMaskBytes,
} from './marks-record';

/** One position of the pointer, with the pressure of a pen. */
export interface PointerSample {
  point: MarkPoint;
  pressure?: number;
}

/** Screen pixels from which a point of a shape is grabbed, and around a shape from which it is chosen. */
const HANDLE_REACH = 11;
const SHAPE_REACH = 7;

/** The mark that a press begins; nothing for tools that draw none. */
export function newMark(
  { tool, color, width, opacity, solid, smoothing }: DrawSettings,
  { point, pressure }: PointerSample,
): MarkItem | undefined {
  if (isFreehandKind(tool)) {
    const style = { color, width, opacity: tool === 'erase' ? 1 : opacity, smoothing, ...(solid && { solid }) };
    return { kind: tool, points: [point], style, ...(pressure !== undefined && { pressure: [pressure] }) };
  }
  if (!isShapeTool(tool)) return undefined;
  return { kind: tool, points: [point, point], style: { color, width, opacity, ...(solid && { solid }) } };
}

/** Points that a new stroke may have. */
export function strokeRoom(items: readonly MarkItem[]): number {
  return Math.min(MAX_STROKE_POINTS, MAX_INK_POINTS - inkPoints(items));
}

/** Adds to the stroke itself: it is drawn many times a second. Answers whether all samples had room. */
export function extendStroke(stroke: MarkItem, samples: readonly PointerSample[], room: number): boolean {
  for (const { point, pressure = 0 } of samples) {
    const last = stroke.points.at(-1);
    if (last && last[0] === point[0] && last[1] === point[1]) continue;
    if (stroke.points.length >= room) return false;
    stroke.points.push(point);
    stroke.pressure?.push(pressure);
  }
  return true;
}

/** A new shape, pulled to this point. `even` keeps lines to eighths of a turn, boxes square and ellipses round. */
export function pullShape(shape: MarkItem, to: MarkPoint, even: boolean, size: ImageSize): MarkItem {
  const [from = to] = shape.points;
  return { ...shape, points: [from, even ? evenPoint(shape, from, to, size) : to] };
}

function evenPoint({ kind }: MarkItem, from: MarkPoint, to: MarkPoint, { width, height }: ImageSize): MarkPoint {
  const [x0, y0] = markPointToPixels(from, width, height);
  const [x1, y1] = markPointToPixels(to, width, height);
  let dx = x1 - x0;
  let dy = y1 - y0;
  if (kind === 'line' || kind === 'arrow') {
    const length = Math.hypot(dx, dy);
    const angle = (Math.round((Math.atan2(dy, dx) * 4) / Math.PI) * Math.PI) / 4;
    dx = length * Math.cos(angle);
    dy = length * Math.sin(angle);
  } else {
    const side = Math.max(Math.abs(dx), Math.abs(dy));
    dx = dx < 0 ? -side : side;
    dy = dy < 0 ? -side : side;
  }
  return [clampMarkUnit(((x0 + dx) * MARK_UNITS) / width), clampMarkUnit(((y0 + dy) * MARK_UNITS) / height)];
}

/** The whole shape, as far as the picture goes. */
export function moveShape(shape: MarkItem, from: MarkPoint, to: MarkPoint): MarkItem {
  const { left, top, right, bottom } = markBounds(shape);
  const dx = clampNumber(to[0] - from[0], -left, MARK_UNITS - right);
  const dy = clampNumber(to[1] - from[1], -top, MARK_UNITS - bottom);
  return { ...shape, points: shape.points.map(([x, y]): MarkPoint => [x + dx, y + dy]) };
}

export function moveHandle(shape: MarkItem, handle: number, to: MarkPoint): MarkItem {
  return { ...shape, points: shape.points.map((point, at) => (at === handle ? to : point)) };
}

/** Which of a shape's two points lies under the pointer; `display` is the picture's size on the screen. */
export function handleAt({ points }: MarkItem, point: MarkPoint, display: ImageSize): number | undefined {
  const [x, y] = markPointToPixels(point, display.width, display.height);
  const found = points.findIndex((own) => {
    const [ownX, ownY] = markPointToPixels(own, display.width, display.height);
    return Math.hypot(ownX - x, ownY - y) <= HANDLE_REACH;
  });
  return found < 0 ? undefined : found;
}

/** The topmost shape around this point. */
export function shapeAt(items: readonly MarkItem[], [x, y]: MarkPoint, display: ImageSize): number | undefined {
  const across = (SHAPE_REACH * MARK_UNITS) / display.width;
  const down = (SHAPE_REACH * MARK_UNITS) / display.height;
  const found = items.findLastIndex((item) => {
    if (!isShapeTool(item.kind)) return false;
    const { left, top, right, bottom } = markBounds(item);
    return x >= left - across && x <= right + across && y >= top - down && y <= bottom + down;
  });
  return found < 0 ? undefined : found;
}

/** A click is a dot for the brush and nothing for a shape; a shape put back where it was is no change. */
export function isWorthKeeping(item: MarkItem, before?: MarkItem): boolean {
  if (isFreehandKind(item.kind)) return true;
  const [from, to] = item.points;
  return !isSamePoint(from, to) && !(before && item.points.every((point, at) => isSamePoint(point, before.points[at])));
}

function isSamePoint(one: MarkPoint | undefined, other: MarkPoint | undefined): boolean {
  return one !== undefined && other !== undefined && one[0] === other[0] && one[1] === other[1];
}

/** A picture holds only so many marks, and so much of fills. */
export function hasRoomFor(items: readonly MarkItem[], item: MarkItem): boolean {
  return items.length < MAX_MARK_ITEMS && (!item.mask || totalMaskBytes([...items, item]) <= MAX_MASK_BYTES);
}
