import type { Box, CanvasFrame } from '@varnok/canvas-core/interface';
import type { Point } from './viewport';

/** Whether a box is seen in a frame, by its place there. An edge of it that peeks in isn't enough. */
export function isInSight({ x, y, width, height }: Box, frame: CanvasFrame): boolean {
  const seen = (start: number, length: number, room: number) =>
    (Math.min(start + length, room) - Math.max(start, 0)) / Math.max(1, Math.min(length, room));
  return seen(x, width, frame.width) > 0.2 && seen(y, height, frame.height) > 0.2;
}

/** What is larger than the frame begins at its corner. */
export function wayIntoSight({ x, y, width, height }: Box, frame: CanvasFrame): Point {
  const into = (start: number, length: number, room: number) => Math.max(0, Math.min(start, room - length)) - start;
  return { x: Math.round(into(x, width, frame.width)), y: Math.round(into(y, height, frame.height)) };
}

/**
 * Where something on the page goes when it is put into a frame without being dragged there: it stays, if it
 * is seen there; else it lies as it lay in its own frame, or as near to that as it is seen.
 */
export function placeInSight(seen: Box, from: CanvasFrame | null, frame: CanvasFrame): Box {
  if (isInSight({ ...seen, x: seen.x - frame.x, y: seen.y - frame.y }, frame)) return seen;
  const own = { ...seen, x: seen.x - (from?.x ?? 0), y: seen.y - (from?.y ?? 0) };
  const way = isInSight(own, frame) ? { x: 0, y: 0 } : wayIntoSight(own, frame);
  return { ...seen, x: frame.x + own.x + way.x, y: frame.y + own.y + way.y };
}
