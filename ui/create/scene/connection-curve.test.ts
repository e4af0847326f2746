/*
 * Checks the geometry of bubbles and connections with plain numbers, without a scene. Expected
 * values come from the formulas or from a second function that must agree, as when outline points
 * are measured with `bodyDistance`. Coinciding bubbles are tried as well, since distances of 0
 * could turn into divisions by 0.
 */
import { expect, test } from 'vitest';
import {
  BUBBLE_RADIUS,
  bodyDistance,
  bubbleBodyMetrics,
  circle,
  landingPoint,
  outlinePoints,
  roundBody,
} from './bubble-shape';
import {
  bendFromDrag,
  connectionCurve,
  curvePoint,
  measureCurve,
  nearestCurveT,
  pointAtLength,
  visibleSpan,
} from './connection-curve';

const from = { x: 0, y: 0 };
const to = { x: 400, y: 100 };

// At 16 / 9 the width is 176 * 16 / 9, about 312.9, and the corner 0.24 * 176 = 42.24. At 1 / 3
// the height would be 528, so everything shrinks by 360 / 528: the half width from 88 to 60.
test.each([
  [1, { halfWidth: 88, halfHeight: 88, cornerRadius: 42.24 }],
  [16 / 9, { halfWidth: 156.44, halfHeight: 88, cornerRadius: 42.24 }],
  [1 / 3, { halfWidth: 60, halfHeight: 180, cornerRadius: 28.8 }],
])('a bubble grows to the shape of a picture of %d', (aspect, { halfWidth, halfHeight, cornerRadius }) => {
  expect(bubbleBodyMetrics(0, aspect)).toEqual(circle(BUBBLE_RADIUS));
  const grown = bubbleBodyMetrics(1, aspect);
  expect(grown.halfWidth).toBeCloseTo(halfWidth, 1);
  expect(grown.halfHeight).toBeCloseTo(halfHeight, 1);
  expect(grown.cornerRadius).toBeCloseTo(cornerRadius, 1);
});

test('the outline of a bulging body lies where its distance says, at every corner', () => {
  const shape = { ...bubbleBodyMetrics(0.5, 16 / 9), angle: 0.7, strength: 20 };
  for (const point of outlinePoints(shape)) {
    // Outline points lie 1.5 units inside the edge by default; the tolerance here is half a unit.
    expect(bodyDistance(point, { x: 0, y: 0, ...shape })).toBeCloseTo(-1.5, 0);
  }
  // Projected onto the bulge's direction, the farthest point must gain most of the 20 units of
  // strength.
  const straight = outlinePoints(shape).map(({ x, y }) => x * Math.cos(0.7) + y * Math.sin(0.7));
  const calm = outlinePoints({ ...shape, strength: 0 }).map(({ x, y }) => x * Math.cos(0.7) + y * Math.sin(0.7));
  expect(Math.max(...straight) - Math.max(...calm)).toBeGreaterThan(15);
});

test('a connection is seen from one outline to the other, and can be walked at an even pace', () => {
  const measured = measureCurve(connectionCurve(from, to));
  const [source, target] = [roundBody(from), roundBody(to)];
  const span = visibleSpan(measured, source, target);
  // Without insets given, a connection starts 6 units inside its source and ends right on the
  // target's outline.
  expect(bodyDistance(pointAtLength(measured, span.start), source)).toBeCloseTo(-6, 1);
  expect(bodyDistance(pointAtLength(measured, span.end), target)).toBeCloseTo(0, 1);
  const steps = Array.from({ length: 10 }, (_, at) => pointAtLength(measured, (measured.length * at) / 9));
  const lengths = steps.slice(1).map(({ x, y }, at) => Math.hypot(x - (steps[at]?.x ?? 0), y - (steps[at]?.y ?? 0)));
  expect(Math.max(...lengths) - Math.min(...lengths)).toBeLessThan(2);

  // Two bubbles on one spot have nothing between them.
  const none = measureCurve(connectionCurve(from, from));
  expect(visibleSpan(none, source, source)).toEqual({ start: 0, end: 0 });
  expect(pointAtLength(none, 5)).toEqual(from);
});

test('a bend brings the grabbed point along, within limits, and the ends of a curve can’t be grabbed', () => {
  const curve = connectionCurve(from, to);
  // The search is confined to 0.04 to 0.96, so even the end points themselves give those limits.
  expect([nearestCurveT(curve, from), nearestCurveT(curve, to)]).toEqual([
    expect.closeTo(0.04, 4),
    expect.closeTo(0.96, 4),
  ]);
  const delta = { x: 0, y: 40 };
  // At 0.5 both control points weigh 0.375, so each moves 53.3 units to shift the curve by 40.
  const bent = connectionCurve(from, to, 1, bendFromDrag(curve, 0.5, delta, 1));
  const [was, is] = [curvePoint(curve, 0.5), curvePoint(bent, 0.5)];
  expect({ x: is.x - was.x, y: is.y - was.y }).toEqual({ x: expect.closeTo(0, 5), y: expect.closeTo(40, 5) });
  // Control points may stray sideways by 0.9 times the distance of the ends, here about 371 units.
  const far = connectionCurve(from, to, 1, bendFromDrag(curve, 0.5, { x: 0, y: 9000 }, 1));
  expect(curvePoint(far, 0.5).y).toBeLessThan(420);
  const nowhere = connectionCurve(from, from);
  expect(Object.values(bendFromDrag(nowhere, 0.5, delta, 1)).every(({ x, y }) => Number.isFinite(x + y))).toBe(true);
});

test('items land side by side, facing where they come from', () => {
  const angles = [0, 1, 2, 3].map((item) => {
    const { dx, dy } = landingPoint(roundBody(from), to, item, 4);
    return Math.atan2(dy, dx) - Math.atan2(to.y, to.x);
  });
  // Four items stand 1.5 / 4 = 0.375 radians apart, centred on the direction they come from: the
  // first at -1.5 * 0.375.
  expect(angles).toEqual([-0.5625, -0.1875, 0.1875, 0.5625].map((angle) => expect.closeTo(angle, 5)));
});
