import { expect, test } from 'vitest';
import { drawBox, lineGeometry, lockAxis, resolveResize, scaleInUnion, snapAngle45 } from './resize-box';

const box = { x: 10, y: 0, width: 100, height: 100 };
const wide = { x: 0, y: 0, width: 200, height: 100 };
const plain = { shift: false, alt: false, positioned: true };

test.each([
  ['the right edge stays', { ...plain, handle: 'l', box, dx: 90, dy: 0, least: 40 }, [70, 0, 40, 100]],
  ['the centre stays', { ...plain, alt: true, handle: 'l', box, dx: 45, dy: 0, least: 40 }, [40, 0, 40, 100]],
  ['it turns over', { ...plain, alt: true, handle: 'l', box, dx: 90, dy: 0, least: 40 }, [20, 0, 80, 100]],
  ['proportions', { ...plain, shift: true, handle: 'br', box: wide, dx: 100, dy: 0, least: 8 }, [0, 0, 300, 150]],
  ['taller', { ...plain, shift: true, handle: 'br', box: wide, dx: 20, dy: 60, least: 8 }, [0, 0, 320, 160]],
  ['at a corner', { ...plain, shift: true, handle: 'tl', box: wide, dx: 100, dy: 0, least: 8 }, [0, 0, 200, 100]],
  ['one side only', { ...plain, shift: true, handle: 'r', box: wide, dx: 50, dy: 9, least: 8 }, [0, 0, 250, 100]],
  ['in flow', { ...plain, positioned: false, handle: 'l', box, dx: -20, dy: 0, least: 8 }, [10, 0, 120, 100]],
] as const)('resizing: %s', (_name, input, [x, y, width, height]) => {
  expect(resolveResize(input)).toEqual({ x, y, width, height });
});

test('drawn boxes are square with Shift and grow about their first point with Alt', () => {
  const from = { x: 100, y: 100 };
  expect(drawBox(from, { x: 70, y: 110 }, false, false)).toEqual({ x: 70, y: 100, width: 30, height: 10 });
  expect(drawBox(from, { x: 70, y: 110 }, true, false)).toEqual({ x: 70, y: 100, width: 30, height: 30 });
  expect(drawBox(from, { x: 70, y: 110 }, true, true)).toEqual({ x: 70, y: 70, width: 60, height: 60 });
});

test('lines have a box that can be taken hold of', () => {
  const level = lineGeometry({ x: 50, y: 20 }, { x: 170, y: 20 });
  expect(level).toEqual({ x: 50, y: 14, width: 120, height: 12, line: { x1: 0, y1: 0.5, x2: 1, y2: 0.5 } });
  expect(lineGeometry({ x: 40, y: 30 }, { x: 0, y: 0 }).line).toEqual({ x1: 1, y1: 1, x2: 0, y2: 0 });
  const end = snapAngle45({ x: 0, y: 0 }, { x: 30, y: 40 }, true);
  expect([end.x, end.y].map(Math.round)).toEqual([35, 35]);
  expect(lockAxis({ x: -9, y: 9 }, true)).toEqual({ x: -9, y: 0 });
});

test('items scale with the box around them', () => {
  const to = { x: 0, y: 100, width: 200, height: 50 };
  const scaled = scaleInUnion({ x: 50, y: 20, width: 10, height: 20 }, { x: 0, y: 0, width: 100, height: 100 }, to);
  expect(scaled).toEqual({ x: 100, y: 110, width: 20, height: 10 });
});
