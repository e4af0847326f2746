import type { CreateEdge } from '@varnok/desktop/shared/service-records';
import { clampNumber } from '@varnok/desktop/shared/values';
import { NODE_WIDTH, type Point } from '../graph/graph-records';
import { BUBBLE_RADIUS, bodyDistance, type GlassBody } from './bubble-shape';

/** A cubic curve in the world. */
export interface Curve {
  from: Point;
  first: Point;
  second: Point;
  to: Point;
}
type Bend = NonNullable<CreateEdge['bend']>;
/** 1 leaves toward the right, -1 toward the left. */
export type Direction = 1 | -1;

const directionTo = (from: Point, to: Point): Direction => (to.x >= from.x ? 1 : -1);

/** A connection leaves and arrives level; a bend moves the two points that steer it. */
export function connectionCurve(
  from: Point,
  to: Point,
  direction: Direction = directionTo(from, to),
  bend?: Bend,
): Curve {
  const reach = (Math.abs(to.x - from.x) / 2) * direction;
  return {
    from,
    first: { x: from.x + reach + (bend?.first.x ?? 0), y: from.y + (bend?.first.y ?? 0) },
    second: { x: to.x - reach + (bend?.second.x ?? 0), y: to.y + (bend?.second.y ?? 0) },
    to,
  };
}

/** From the middle of a bubble, or the right edge of a clip's card, to the middle of another one. */
export const threadCurve = (source: Point, target: Point, isFromCard: boolean, bend?: Bend) =>
  connectionCurve(
    isFromCard ? { x: source.x + NODE_WIDTH / 2, y: source.y } : source,
    { x: target.x, y: target.y },
    isFromCard ? 1 : undefined,
    bend,
  );

export function curvePoint({ from, first, second, to }: Curve, t: number): Point {
  const s = 1 - t;
  const [a, b, c, d] = [s * s * s, 3 * s * s * t, 3 * s * t * t, t * t * t];
  return {
    x: a * from.x + b * first.x + c * second.x + d * to.x,
    y: a * from.y + b * first.y + c * second.y + d * to.y,
  };
}

export const curvePath = ({ from, first, second, to }: Curve) =>
  `M ${from.x} ${from.y} C ${first.x} ${first.y}, ${second.x} ${second.y}, ${to.x} ${to.y}`;

const distanceBetween = (a: Point, b: Point) => Math.hypot(a.x - b.x, a.y - b.y);

/** The place on the curve that is nearest to a point. Its ends belong to the bubbles. */
export function nearestCurveT(curve: Curve, point: Point): number {
  const far = (t: number) => distanceBetween(curvePoint(curve, t), point);
  let nearest = 0;
  for (let step = 1; step <= 80; step += 1) if (far(step / 80) < far(nearest)) nearest = step / 80;
  let low = Math.max(0.04, nearest - 0.0125);
  let high = Math.min(0.96, nearest + 0.0125);
  if (low > high) return nearest < 0.5 ? 0.04 : 0.96;
  for (let step = 0; step < 22; step += 1) {
    const third = (high - low) / 3;
    if (far(low + third) < far(high - third)) high -= third;
    else low += third;
  }
  return (low + high) / 2;
}

/** Where a connection that is drawn out to this point leaves its bubble: there the bubble bulges. */
export function curveExitAngle(centre: Point, point: Point, radius = BUBBLE_RADIUS + 20): number {
  const angleTo = ({ x, y }: Point) => Math.atan2(y - centre.y, x - centre.x);
  if (distanceBetween(point, centre) <= radius) return angleTo(point);
  const curve = connectionCurve(centre, point);
  let inside = 0;
  let outside = 1;
  for (let step = 0; step < 16; step += 1) {
    const middle = (inside + outside) / 2;
    if (distanceBetween(curvePoint(curve, middle), centre) < radius) inside = middle;
    else outside = middle;
  }
  return angleTo(curvePoint(curve, (inside + outside) / 2));
}

/** The bend that moves the curve's point at `t` by `delta`, changing as little as possible and never knotting it. */
export function bendFromDrag({ from, first, second, to }: Curve, t: number, delta: Point, direction: Direction): Bend {
  const one = 3 * (1 - t) ** 2 * t;
  const other = 3 * (1 - t) * t ** 2;
  const both = one ** 2 + other ** 2;
  const length = distanceBetween(from, to);
  const along = { x: (to.x - from.x) / Math.max(0.001, length), y: (to.y - from.y) / Math.max(0.001, length) };
  const sideways = clampNumber(0.9 * length, 120, 900);
  const tidy = (control: Point, share: number) => {
    const x = control.x + (delta.x * share) / both - from.x;
    const y = control.y + (delta.y * share) / both - from.y;
    return {
      ahead: clampNumber(x * along.x + y * along.y, 0, length),
      aside: clampNumber(y * along.x - x * along.y, -sideways, sideways),
    };
  };
  const near = tidy(first, one);
  const far = tidy(second, other);
  if (near.ahead > far.ahead) near.ahead = far.ahead = (near.ahead + far.ahead) / 2;

  const straight = connectionCurve(from, to, direction);
  const offset = ({ ahead, aside }: typeof near, control: Point) => ({
    x: from.x + along.x * ahead - along.y * aside - control.x,
    y: from.y + along.y * ahead + along.x * aside - control.y,
  });
  return { first: offset(near, straight.first), second: offset(far, straight.second) };
}

const STEPS = 160;

/** A curve with the length of way to each of its points, so that it can be walked at an even pace. */
export interface MeasuredCurve {
  curve: Curve;
  /** Units walked at each of the 160 steps. */
  walked: Float64Array;
  length: number;
}

export function measureCurve(curve: Curve): MeasuredCurve {
  const walked = new Float64Array(STEPS + 1);
  let last = curve.from;
  for (let step = 1; step <= STEPS; step += 1) {
    const point = curvePoint(curve, step / STEPS);
    walked[step] = (walked[step - 1] ?? 0) + distanceBetween(point, last);
    last = point;
  }
  return { curve, walked, length: walked[STEPS] ?? 0 };
}

/** The point after so many units of way. */
export function pointAtLength({ curve, walked, length }: MeasuredCurve, way: number): Point {
  if (way <= 0) return curve.from;
  if (way >= length) return curve.to;
  let low = 0;
  let high = STEPS;
  while (high - low > 1) {
    const middle = (low + high) >> 1;
    if ((walked[middle] ?? 0) <= way) low = middle;
    else high = middle;
  }
  const [before = 0, after = 0] = [walked[low], walked[high]];
  return curvePoint(curve, (low + (after > before ? (way - before) / (after - before) : 0)) / STEPS);
}

export interface Span {
  /** Units walked from the curve's start. */
  start: number;
  end: number;
}

/**
 * The stretch between the two bodies that a connection joins. An inset below 0 begins so many
 * units inside the outline.
 */
export function visibleSpan(
  measured: MeasuredCurve,
  source: GlassBody,
  target: GlassBody,
  insets = { source: -6, target: 0 },
): Span {
  const { length } = measured;
  const leave = (body: GlassBody, inset: number, wayOf: (walked: number) => number) => {
    const isInside = (walked: number) => bodyDistance(pointAtLength(measured, wayOf(walked)), body) < inset;
    let outside = 0;
    for (let step = 1; step <= STEPS && isInside(outside); step += 1) outside = (step * length) / STEPS;
    let inside = Math.max(0, outside - length / STEPS);
    for (let step = 0; step < 12; step += 1) {
      const middle = (inside + outside) / 2;
      if (isInside(middle)) inside = middle;
      else outside = middle;
    }
    return wayOf((inside + outside) / 2);
  };
  const start = leave(source, insets.source, (walked) => walked);
  return {
    start,
    end: Math.max(
      start,
      leave(target, insets.target, (walked) => length - walked),
    ),
  };
}
