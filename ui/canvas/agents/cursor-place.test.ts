/*
 * Checks the colours, pointing places and glide times of agents' pointers against worked numbers.
 */
import { expect, test } from 'vitest';
import { agentColor, glideTime, tipOf } from './cursor-place';

test('each agent has a colour of its own', () => {
  const colors = Array.from({ length: 40 }, (_, index) => agentColor(index));
  expect(new Set(colors).size).toBe(40);
  // The first index behind the six fixed colours: 6 × 137.508 = 825.048, less two turns of 360 is
  // 105.048.
  expect(colors[6]).toBe('hsl(105.048 75% 50%)');
});

test('agents point into things, also into small ones', () => {
  expect(tipOf({ x: 10, y: 20, width: 400, height: 300 }, true)).toEqual({ x: 38, y: 22 });
  expect(tipOf({ x: 10, y: 20, width: 400, height: 300 }, false)).toEqual({ x: 38, y: 318 });
  // Here the box limits both: 10 + 0.75 × 8 = 16, and 20 + 2 - 1 = 21.
  expect(tipOf({ x: 10, y: 20, width: 8, height: 2 }, false)).toEqual({ x: 16, y: 21 });
  // Below one pixel there is no glide; 150 + 35 = 185; the long way is capped at 450.
  expect([0.5, 100, 5000].map(glideTime)).toEqual([0, 185, 450]);
});
