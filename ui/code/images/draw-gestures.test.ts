import { expect, test } from 'vitest';
import {
  extendStroke,
  handleAt,
  hasRoomFor,
  moveShape,
  newMark,
  pullShape,
  shapeAt,
  strokeRoom,
} from './draw-gestures';
import { DEFAULT_DRAW_SETTINGS, fillReferenceOf, turnStrokeWidth, withColor } from './draw-settings';
import type { MarkItem, MarkPoint } from './marks-record';
import { addedZone, extendLasso, zoneLabelAnchor } from './zone-drawing';

const size = { width: 1000, height: 500 };
const shape = (kind: MarkItem['kind'], ...points: MarkPoint[]): MarkItem => ({ kind, points });

test('with Shift a line keeps its length and a box becomes square, in the pixels of the picture', () => {
  const from: MarkPoint = [1000, 4000];
  // 100 pixels to the right and 40 down.
  expect(pullShape(shape('arrow', from, from), [2000, 4800], true, size).points).toEqual([from, [2077, 4000]]);
  // 30 pixels to the right and 80 up.
  expect(pullShape(shape('box', from, from), [1300, 2400], true, size).points).toEqual([from, [1800, 2400]]);
  expect(pullShape(shape('box', from, from), [1300, 2400], false, size).points).toEqual([from, [1300, 2400]]);
});

test('a shape is found by its edges and ends, and moves as far as the picture goes', () => {
  const line = shape('line', [8000, 1000], [9500, 2000]);
  const items = [line, shape('ink', [8500, 1500]), shape('ellipse', [0, 0], [100, 100])];
  expect(shapeAt(items, [9560, 2000], size)).toBe(0);
  expect(shapeAt(items, [9600, 2000], size)).toBeUndefined();
  expect(handleAt(line, [9600, 2000], size)).toBe(1);
  expect(moveShape(line, [9000, 1500], [9900, 1000]).points).toEqual([
    [8500, 500],
    [10000, 1500],
  ]);
});

test('strokes and marks end at their limits', () => {
  const long = Array.from({ length: 16_000 / 4 }, (_, at): MarkPoint => [at, 0]);
  const items = Array.from({ length: 4 }, () => shape('ink', ...long));
  expect(strokeRoom(items)).toBe(384);
  const stroke = newMark({ ...DEFAULT_DRAW_SETTINGS, opacity: 0.5 }, { point: [0, 0], pressure: 0.5 });
  if (!stroke) throw new Error('No stroke');
  const samples = Array.from({ length: 400 }, (_, at) => ({ point: [at, at] as MarkPoint, pressure: 0.25 }));
  expect(extendStroke(stroke, samples, 384)).toBe(false);
  expect([stroke.points.length, stroke.pressure?.length, stroke.style?.opacity]).toEqual([384, 384, 0.5]);
  expect(newMark({ ...DEFAULT_DRAW_SETTINGS, tool: 'erase', opacity: 0.5 }, { point: [0, 0] })?.style?.opacity).toBe(1);
  expect(
    hasRoomFor(
      Array.from({ length: 128 }, () => stroke),
      stroke,
    ),
  ).toBe(false);
});

test('zones take the first free letter; a lasso never grows beyond its limit', () => {
  const box = shape('rectangle', [0, 0], [100, 100]);
  const zones = (...numbers: number[]): MarkItem[] => numbers.map((zone) => ({ ...box, zone }));
  expect(addedZone(box, zones(0, 1, 3))).toEqual({ ...box, zone: 2 });
  expect(addedZone(box, zones(0, 1, 3, 7))).toBe('You can mark up to four zones per image.');
  expect(addedZone(shape('rectangle', [0, 0], [9, 100]), [])).toBe('Select a larger area.');

  let lasso: MarkPoint[] = [[0, 0]];
  for (let at = 1; at < 2000; at += 1) {
    lasso = extendLasso(lasso, [(at * 40) % 10_000, at * 5], false);
    expect(lasso.length).toBeLessThanOrEqual(256);
  }
  expect(lasso[0]).toEqual([0, 0]);
  expect(zoneLabelAnchor(shape('lasso', [0, 50], [400, 20], [900, 20], [1000, 80]))).toEqual([400, 20]);
});

test('settings follow the wheel, the last colours and the zones that are left', () => {
  expect(turnStrokeWidth(8, 100)).toEqual({ width: 9, rest: 20 });
  expect(turnStrokeWidth(1, -100)).toEqual({ width: 1, rest: -20 });
  const settings = ['#000001', '#000002', '#000003', '#000004', '#000005', '#000003'].reduce(
    (now, color) => ({ ...now, ...withColor(now, color) }),
    DEFAULT_DRAW_SETTINGS,
  );
  expect(settings.recent).toEqual(['#000003', '#000005', '#000004', '#000002']);
  expect(withColor(settings, '#000006', '#000003').recent).toEqual(['#000006', '#000005', '#000004', '#000002']);
  const zone = { ...shape('rectangle', [0, 0], [1, 1]), zone: 2 };
  expect([fillReferenceOf('zone:2', [zone]), fillReferenceOf('zone:2', [])]).toEqual(['zone:2', 'drawing']);
});
