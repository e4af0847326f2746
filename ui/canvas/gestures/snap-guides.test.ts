import { expect, test } from 'vitest';
import { snapToGuides } from './snap-guides';

const rect = (left: number, top: number, width = 100, height = 50) => ({ left, top, width, height });

test('edges and centres find each other within five pixels', () => {
  const still = rect(200, 200);
  expect(snapToGuides(rect(205, 0), [still])).toMatchObject({ dx: -5, dy: 0 });
  expect(snapToGuides(rect(205.01, 0), [still])).toMatchObject({ dx: 0, lines: [] });
  // The centres of boxes of different widths.
  expect(snapToGuides(rect(228, 0, 40), [still]).dx).toBe(2);
  expect(snapToGuides(rect(0, 0), [rect(-104, 300), rect(104, 300)]).dx).toBe(-4);
});

test('a line that needs no rounding wins over a nearer one', () => {
  // The middle of a frame, and the edge of what stands in it.
  const candidates = [rect(0, 0, 375), rect(136, 300, 80)];
  const isWhole = (_axis: 'x' | 'y', delta: number) => Number.isInteger(137 + delta);
  expect(snapToGuides(rect(137, 100), candidates, { isWhole }).dx).toBe(-1);
  expect(snapToGuides(rect(137, 100), candidates.slice(0, 1), { isWhole }).dx).toBe(0.5);
});

test('a guide spans both boxes, the moving one where it ends up', () => {
  const { lines } = snapToGuides(rect(3, 102), [rect(0, 200), rect(300, 100)]);
  expect(lines).toEqual([
    { orientation: 'vertical', pos: 0, start: 100, end: 250 },
    { orientation: 'horizontal', pos: 100, start: 0, end: 400 },
  ]);
});

test('a handle aligns its own edges only', () => {
  const still = rect(200, 0, 100, 400);
  expect(snapToGuides(rect(0, 3, 247), [still], { handle: 'r' })).toMatchObject({ dx: 3, dy: 0 });
  expect(snapToGuides(rect(0, 3, 247), [still], { handle: 't' })).toMatchObject({ dx: 0, dy: -3 });
});
