/*
 * Checks how shapes are read into points, edited and written back as path data, first with the
 * outline functions alone and then through `PathEditor` with its history. Most expectations
 * compare the written text, or measure how far a place lies from the edited course.
 */
import type { PathPrimitive } from '@varnok/canvas-core/interface';
import { expect, test } from 'vitest';
import { PathEditor } from './path-editor';
import {
  addPoint,
  applied,
  bendSegment,
  dataOf,
  inverted,
  matrixOf,
  moveHandle,
  nearestOn,
  type Outline,
  outlineOf,
  removePoints,
} from './path-points';

const shape = (tag: PathPrimitive['tag'], d?: string, attrs: Record<string, string> = {}): PathPrimitive => ({
  tag,
  ...(d && { d }),
  attrs,
});
const read = (one: PathPrimitive) => outlineOf(one) as Outline;
const distance = (a: { x: number; y: number }, b: { x: number; y: number }) => Math.hypot(a.x - b.x, a.y - b.y);

// The quadratic curve shows the conversion: its control point 3,6 becomes two handles, each two
// thirds of the way there from its own end, so 2,4 from 0,0 and 4,4 from 6,0.
test.each([
  ['lines that go on from the last point', shape('path', 'm2 2h8v8l-8 0z'), 'M2 2L10 2L10 10L2 10Z'],
  ['an end that is written twice', shape('path', 'M0 0C2 0 4 2 4 4S2 8 0 0Z'), 'M0 0C2 0 4 2 4 4C4 6 2 8 0 0Z'],
  ['a contour that begins where the last one ended', shape('path', 'M1 1L5 1L5 5ZL9 9'), 'M1 1L5 1L5 5ZM1 1L9 9'],
  ['a petal', shape('path', 'M5 5C0 0 10 0 5 5Z'), 'M5 5C0 0 10 0 5 5Z'],
  ['a quadratic curve', shape('path', 'M0 0Q3 6 6 0'), 'M0 0C2 4 4 4 6 0'],
  ['a rectangle', shape('rect', undefined, { x: '1', y: '2', width: '3', height: '4' }), 'M1 2L4 2L4 6L1 6Z'],
  ['a polygon', shape('polygon', undefined, { points: '0,0 4,0 4 4' }), 'M0 0L4 0L4 4Z'],
  ['a line', shape('line', undefined, { x2: '5' }), 'M0 0L5 0'],
])('%s become points', (_name, one, data) => {
  expect(dataOf(read(one), 3)).toBe(data);
});

test('a round shape keeps its course as points', () => {
  const circle = read(shape('circle', undefined, { cx: '12', cy: '12', r: '9' }));
  // Two half arcs become four curves with five points, and closing the contour merges the last
  // point into the first.
  expect(circle.contours).toEqual([{ start: 0, end: 4, closed: true }]);
  const nearest = nearestOn(circle, { x: 100, y: 100 }, distance);
  expect(distance(nearest?.point ?? { x: 0, y: 0 }, { x: 12, y: 12 })).toBeCloseTo(9, 2);
});

test.each([['M 1 nonsense'], [`M0 0${'L1 1'.repeat(60_000)}`], ['']])(
  'what is no path, or endless, has no points',
  (d) => {
    // The repeated text has 240,004 characters, above the limit of 200,000, so it is turned down
    // before it is parsed.
    expect(outlineOf(shape('path', d))).toBeUndefined();
  },
);

test('a new point leaves the course as it is, and a removed contour takes its points along', () => {
  const curve = read(shape('path', 'M0 0C0 8 8 8 8 0ZM5 5C0 0 10 0 5 5Z'));
  const { outline, index } = addPoint(curve, { from: 0, to: 1 }, 0.5);
  expect(outline.points[index]).toMatchObject({ x: 4, y: 6 });
  for (const share of [0.1, 0.3, 0.8]) {
    // The height is the curve's own at this share, but x is simplified to an even pace and up to
    // 0.77 off here, which the limit of 1.5 allows for.
    const point = { x: 8 * share, y: 24 * share * (1 - share) };
    expect(nearestOn(outline, point, distance)?.distance).toBeLessThan(1.5);
  }
  // The new point took index 1, so the first contour has three points and keeps one, too few to
  // stay. The petal had a single point from the start and survives.
  expect(dataOf(removePoints(outline, new Set([0, 1])), 3)).toBe('M5 5C0 0 10 0 5 5Z');
});

test('a segment follows the pointer, and a smooth point stays smooth', () => {
  const line = read(shape('path', 'M0 0L9 0'));
  // Both handles weigh 0.375 at the middle, so each rises by 4 to lift the course by 3.
  const bent = bendSegment(line, { from: 0, to: 1 }, 0.5, { x: 0, y: 3 });
  expect(nearestOn(bent, { x: 4.5, y: 3 }, distance)?.distance).toBeCloseTo(0, 3);
  const wave = read(shape('path', 'M0 0C0 4 4 4 4 0C4 -4 8 -4 8 0'));
  // The handle before was 4 long and keeps that length, turning from 4,4 to 0,0, opposite the
  // moved one.
  expect(moveHandle(wave, 1, 'after', { x: 8, y: 0 }, true).points[1]).toMatchObject({ before: { x: 0, y: 0 } });
});

test('a turned shape is moved the way the pointer goes', () => {
  const matrix = matrixOf('translate(3 4) rotate(90) scale(2)');
  // The last transform acts first: 1,0 is scaled to 2,0, turned to 0,2 and shifted to 3,6.
  expect(applied(matrix, { x: 1, y: 0 })).toMatchObject({ x: expect.closeTo(3), y: expect.closeTo(6) });
  const there = applied(inverted(matrix), { x: 3, y: 6 });
  expect([there.x, there.y]).toEqual([expect.closeTo(1), expect.closeTo(0)]);
});

test('only a shape whose points were touched is written anew, and undo gives the old one back', () => {
  const shapes = [
    shape('circle', undefined, { cx: '5', cy: '5', r: '2', fill: 'red' }),
    shape('path', 'm0,0  h8', { transform: 'scale(2)', stroke: 'blue' }),
  ];
  const editor = new PathEditor({ primitives: shapes, viewBox: '0 0 24 24' });
  expect(editor.result).toBeUndefined();
  editor.selectShape(1);
  editor.choose([1]);
  // The distance is in the drawing's units; scaled by 2, the shape's own point moves from 8,0 to
  // 8,2.
  editor.move({ x: 0, y: 4 });
  expect(editor.result?.[0]).toBe(shapes[0]);
  expect(editor.result?.[1]).toEqual(shape('path', 'M0 0L8 2', { transform: 'scale(2)', stroke: 'blue' }));
  editor.undo();
  expect(editor.result).toBeUndefined();
  editor.redo();
  // Redo empties the choice, so the points have to be chosen again. Removing both takes the whole
  // shape out of the list.
  editor.choose([0, 1]);
  editor.remove();
  expect(editor.result).toEqual([shapes[0]]);
});
