/*
 * Checks the curves of the intro as plain functions of time, so no page, clock or animation frame
 * is needed.
 */
import { expect, test } from 'vitest';
import { markAt, partAt } from './logo-intro';

test('the mark leaves the centre of the splash and ends exactly at its place in the page', () => {
  expect(markAt(0, 1, 0.4)).toEqual({ opacity: 0.4, rise: 0, scale: 1 });
  // The travel ends at 1.34 seconds; at a scale of 0.8 the rise is 106.4 pixels.
  const end = markAt(1.34, 0.8, 0.4);
  expect(end.opacity).toBeNull();
  expect(end.rise).toBeCloseTo(133 * 0.8);
  expect(end.scale).toBeCloseTo((76 / 89) * 0.8);
});

test('the words come one after another and are all there before the intro ends', () => {
  const seen = (t: number) => [0, 1, 2, 3].map((index) => partAt(t, index).opacity);
  const [heading = 0, text = 0, button = 0, status = 0] = seen(0.9);
  expect(heading).toBeGreaterThan(text);
  expect(text).toBeGreaterThan(button);
  // The lag stops growing at the third part, so button and status line move together.
  expect(status).toBe(button);
  expect(seen(1.64)).toEqual([1, 1, 1, 1]);
  expect(partAt(1.64, 3).drop).toBe(0);
});
