import {
  isZoneMark,
  MAX_LASSO_POINTS,
  MAX_MARK_ITEMS,
  MAX_ZONES,
  type MarkItem,
  type MarkPoint,
  markBounds,
} from './marks-record';

/** In mark units. */
const LEAST_SIDE = 10;
const LEAST_STEP = 12;

/** Where a zone has its letter: on its upper edge. */
export function zoneLabelAnchor(zone: Pick<MarkItem, 'kind' | 'points'>): MarkPoint {
  const { left, top, right } = markBounds(zone);
  const middle = (left + right) / 2;
  if (zone.kind === 'rectangle') return [middle, top];
  const topmost = zone.points.filter(([, y]) => y === top);
  return topmost.reduce((best, point) => (Math.abs(point[0] - middle) < Math.abs(best[0] - middle) ? point : best));
}

/** The lasso with one more corner, unless that lies where the last one is. */
export function extendLasso(points: MarkPoint[], point: MarkPoint, isLast: boolean): MarkPoint[] {
  const [x, y] = points.at(-1) ?? point;
  const distance = Math.hypot(point[0] - x, point[1] - y);
  if (points.length > 1 && (isLast ? distance === 0 : distance <= LEAST_STEP)) return points;
  const kept = points.length >= MAX_LASSO_POINTS ? points.filter((_, at) => at % 2 === 0) : points;
  return [...kept, point];
}

/** The zone with its number, or why there can't be one. */
export function addedZone(zone: Pick<MarkItem, 'kind' | 'points'>, items: readonly MarkItem[]): MarkItem | string {
  const { left, top, right, bottom } = markBounds(zone);
  const isTooSmall = right - left < LEAST_SIDE || bottom - top < LEAST_SIDE;
  if (isTooSmall || (zone.kind === 'lasso' && zone.points.length < 3)) return 'Select a larger area.';
  const used = new Set(items.filter(isZoneMark).map((item) => item.zone));
  if (used.size >= MAX_ZONES) return 'You can mark up to four zones per image.';
  if (items.length >= MAX_MARK_ITEMS) return 'Remove a mark before adding another.';
  let free = 0;
  while (used.has(free)) free += 1;
  return { ...zone, zone: free };
}
