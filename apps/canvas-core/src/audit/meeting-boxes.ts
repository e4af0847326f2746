import type { Box } from '../document/types';

export function intersectionArea(a: Box, b: Box): number {
  const width = Math.min(a.x + a.width, b.x + b.width) - Math.max(a.x, b.x);
  const height = verticalOverlap(a, b);
  return width > 0 && height > 0 ? width * height : 0;
}

/** How much of the lower one of two boxes lies beside the other, from 0 to 1. */
export function verticalOverlapRatio(a: Box, b: Box): number {
  const smaller = Math.min(a.height, b.height);
  return smaller > 0 ? Math.max(0, verticalOverlap(a, b)) / smaller : 0;
}

function verticalOverlap(a: Box, b: Box): number {
  return Math.min(a.y + a.height, b.y + b.height) - Math.max(a.y, b.y);
}

/** The part of the smaller one of two shapes that the other covers; both are made of boxes. */
export function overlapShare(a: readonly Box[], b: readonly Box[]): number {
  const smaller = Math.min(totalArea(a), totalArea(b));
  if (smaller <= 0) return 0;
  let common = 0;
  for (const one of a) for (const other of b) common += intersectionArea(one, other);
  return common / smaller;
}

function totalArea(boxes: readonly Box[]): number {
  return boxes.reduce((sum, { width, height }) => sum + width * height, 0);
}

/** The smallest box around others. */
export function boxAround(boxes: readonly Box[]): Box {
  const x = Math.min(...boxes.map((box) => box.x));
  const y = Math.min(...boxes.map((box) => box.y));
  const right = Math.max(...boxes.map((box) => box.x + box.width));
  const bottom = Math.max(...boxes.map((box) => box.y + box.height));
  return { x, y, width: right - x, height: bottom - y };
}

/**
 * The pairs of boxes that overlap or lie no further apart than `reach`, by
 * index, in the order in which two nested loops would meet them. Each box is
 * compared only with those that lie beside it on the way down.
 */
export function meetingPairs(boxes: readonly Box[], reach: number): (readonly [number, number])[] {
  const pairs: (readonly [number, number])[] = [];
  const order = boxes.map((_, index) => index).sort((a, b) => (boxes[a]?.y ?? 0) - (boxes[b]?.y ?? 0));
  let beside: { readonly index: number; readonly box: Box }[] = [];
  for (const index of order) {
    const box = boxes[index];
    if (!box) continue;
    beside = beside.filter((other) => other.box.y + other.box.height + reach >= box.y);
    for (const other of beside) {
      if (other.box.x > box.x + box.width + reach || box.x > other.box.x + other.box.width + reach) continue;
      pairs.push(index < other.index ? [index, other.index] : [other.index, index]);
    }
    beside.push({ index, box });
  }
  return pairs.sort((a, b) => a[0] - b[0] || a[1] - b[1]);
}
