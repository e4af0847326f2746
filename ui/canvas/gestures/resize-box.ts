import type { Box, LineGeometry } from '@varnok/canvas-core/interface';
import type { ResizeHandle } from '../stage/overlay';
import type { Point } from '../stage/viewport';

export const LEAST_FRAME = 40;
export const LEAST_LAYER = 8;
export const LEAST_UNION = 16;

interface ResizeInput {
  readonly handle: ResizeHandle;
  /** The box when the handle was pressed. */
  readonly box: Box;
  /** How far the handle was dragged. */
  readonly dx: number;
  readonly dy: number;
  readonly least: number;
  /** Keeps the proportions at corners. */
  readonly shift: boolean;
  /** Resizes about the centre. */
  readonly alt: boolean;
  /** Without a place of its own a box changes its size only. */
  readonly positioned: boolean;
}

export function resolveResize({ handle, box, dx, dy, least, shift, alt, positioned }: ResizeInput): Box {
  const fromCentre = alt && positioned;
  const sides = { least, fromCentre };
  const across = resizeSide(box.x, box.width, handle.includes('l') ? -1 : handle.includes('r') ? 1 : 0, dx, sides);
  const down = resizeSide(box.y, box.height, handle.includes('t') ? -1 : handle.includes('b') ? 1 : 0, dy, sides);
  let { start: x, length: width } = across;
  let { start: y, length: height } = down;

  if (shift && handle.length === 2 && box.width > 0 && box.height > 0) {
    const ratio = box.width / box.height;
    if (width / ratio >= height) height = Math.max(least, width / ratio);
    else width = Math.max(least, height * ratio);
    if (fromCentre) {
      x = box.x + box.width / 2 - width / 2;
      y = box.y + box.height / 2 - height / 2;
    } else {
      if (handle.includes('l') && !across.crossed) x = box.x + box.width - width;
      if (handle.includes('t') && !down.crossed) y = box.y + box.height - height;
    }
  }
  const isMoved = (now: number, before: number) => positioned && Math.abs(now - before) > 0.001;
  return {
    x: isMoved(x, box.x) ? Math.round(x) : box.x,
    y: isMoved(y, box.y) ? Math.round(y) : box.y,
    width: Math.max(least, Math.round(width)),
    height: Math.max(least, Math.round(height)),
  };
}

/** One axis. `edge` tells which end is dragged: -1 the first, 1 the last, 0 none. Beyond the other end the box turns over. */
function resizeSide(
  start: number,
  length: number,
  edge: -1 | 0 | 1,
  delta: number,
  { least, fromCentre }: { least: number; fromCentre: boolean },
) {
  const moves = edge * delta;
  const first = edge === -1 || (edge === 1 && fromCentre) ? start - moves : start;
  const last = edge === 1 || (edge === -1 && fromCentre) ? start + length + moves : start + length;
  const size = Math.abs(last - first);
  let from = Math.min(first, last);
  if (size < least && edge === -1 && !fromCentre) from = start + length - least;
  if (size < least && edge !== 0 && fromCentre) from = start + length / 2 - least / 2;
  return { start: from, length: Math.max(least, size), crossed: first > start + length };
}

/** A box among others, after the box around all of them has changed. */
export function scaleInUnion(box: Box, from: Box, to: Box): Box {
  const [across, down] = [to.width / from.width, to.height / from.height];
  return {
    x: to.x + (box.x - from.x) * across,
    y: to.y + (box.y - from.y) * down,
    width: box.width * across,
    height: box.height * down,
  };
}

/** With Shift only the longer way counts. */
export function lockAxis({ x, y }: Point, shift: boolean): Point {
  if (!shift) return { x, y };
  return Math.abs(x) >= Math.abs(y) ? { x, y: 0 } : { x: 0, y };
}

/** With Shift the end lies in one of eight directions from the start, as far away as the pointer. */
export function snapAngle45(from: Point, to: Point, shift: boolean): Point {
  const [dx, dy] = [to.x - from.x, to.y - from.y];
  const length = Math.hypot(dx, dy);
  if (!shift || length < 1) return to;
  const angle = Math.round(Math.atan2(dy, dx) / (Math.PI / 4)) * (Math.PI / 4);
  return { x: from.x + Math.cos(angle) * length, y: from.y + Math.sin(angle) * length };
}

/** The box drawn from one point to another: with Shift square, with Alt about the first. */
export function drawBox(from: Point, to: Point, shift: boolean, alt: boolean): Box {
  let [dx, dy] = [to.x - from.x, to.y - from.y];
  if (shift) {
    const side = Math.max(Math.abs(dx), Math.abs(dy));
    dx = dx < 0 ? -side : side;
    dy = dy < 0 ? -side : side;
  }
  const [width, height] = [Math.abs(dx), Math.abs(dy)];
  if (alt) {
    return {
      x: Math.round(from.x - width),
      y: Math.round(from.y - height),
      width: Math.round(2 * width),
      height: Math.round(2 * height),
    };
  }
  return {
    x: Math.round(Math.min(from.x, from.x + dx)),
    y: Math.round(Math.min(from.y, from.y + dy)),
    width: Math.round(width),
    height: Math.round(height),
  };
}

/** A line lies in a box at least this wide and high, or nobody could take hold of it. */
const LEAST_LINE = 12;

/** The box of a line, with the ends as shares of it. */
export function lineGeometry(from: Point, to: Point): Box & { readonly line: LineGeometry } {
  const across = lineSide(from.x, to.x);
  const down = lineSide(from.y, to.y);
  return {
    x: across.start,
    y: down.start,
    width: across.length,
    height: down.length,
    line: { x1: across.first, y1: down.first, x2: across.last, y2: down.last },
  };
}

function lineSide(first: number, last: number) {
  const extent = Math.abs(last - first);
  if (extent >= LEAST_LINE) {
    const isForward = first <= last;
    const start = Math.round(Math.min(first, last));
    return { start, length: Math.round(extent), first: isForward ? 0 : 1, last: isForward ? 1 : 0 };
  }
  const start = Math.round((first + last) / 2 - LEAST_LINE / 2);
  const share = (value: number) => Math.min(1, Math.max(0, (value - start) / LEAST_LINE));
  return { start, length: LEAST_LINE, first: share(first), last: share(last) };
}
