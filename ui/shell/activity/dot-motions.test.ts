import { expect, it } from 'vitest';
import { createBlend } from './dot-blend';
import { type Dots, dotMotions, type Situation } from './dot-motions';

const situations = Object.keys(dotMotions) as Situation[];
const times = Array.from({ length: 600 }, (_, at) => at / 60);

it.each(situations)('keeps the dots of "%s" inside the mark and on a steady path', (situation) => {
  const path = times.map(dotMotions[situation]);
  expect(Math.max(...path.flat().map(([x, y]) => Math.hypot(x, y)))).toBeLessThanOrEqual(1.01);
  expect(largestStep(path)).toBeLessThan(0.35);
});

it('never jumps, however quickly the situation changes', () => {
  const blend = createBlend('working');
  const path: Dots[] = [];
  for (let frame = 0; frame < 400; frame += 1) {
    const time = 5000 + frame * 16;
    if (frame % 7 === 0 && frame < 200) blend.change(situations[(frame / 7) % situations.length] ?? 'working', time);
    path.push(blend.dotsAt(time, false));
  }
  expect(largestStep(path)).toBeLessThan(0.35);
});

it('stands still under reduced motion, already in the new situation', () => {
  const blend = createBlend('working');
  blend.change('waiting', 100);
  expect(blend.dotsAt(101, true)).toEqual(dotMotions.waiting(0.8));
  expect(blend.dotsAt(900, true)).toEqual(dotMotions.waiting(0.8));
});

function largestStep(path: readonly Dots[]): number {
  const steps = path.slice(1).flatMap((dots, at) =>
    dots.map(([x, y], dot) => {
      const [lastX, lastY] = path[at]?.[dot] ?? [x, y];
      return Math.hypot(x - lastX, y - lastY);
    }),
  );
  return Math.max(...steps);
}
