/*
 * Checks the arithmetic of zooming, scrolling, typed page numbers and stepping through matches on
 * plain numbers, without a browser.
 */
import { expect, test } from 'vitest';
import { fitScale, readingPosition, scrollTopOf, stepScale, typedPage } from './pdf-position';
import { besideMatch } from './pdf-search';

/**
 * At scale 1 a page and the 12 pixels after it take 1000, so page 6 begins at 5000.
 */
const sizes = Array.from({ length: 30 }, () => ({ width: 500, height: 988 }));

test('zooming goes by quarters, and below the first one to the least scale', () => {
  const steps = [
    [0.25, -1],
    [0.1, 1],
    [3.9, 1],
    [3.9, -1],
    [0.6, 1],
    [0.6, -1],
    [4, 1],
  ] as const;
  expect(steps.map(([scale, direction]) => stepScale(scale, direction))).toEqual([0.1, 0.25, 4, 3.75, 0.75, 0.5, 4]);
  // Less 16 on every side, 500 by 494 remain; the height decides with 494 / 988.
  expect(fitScale(sizes, { width: 532, height: 526 }, 16)).toBe(0.5);
});

test('the page in the middle is the current one, except at the ends', () => {
  const at = (top: number) => readingPosition(sizes, 1, { top, height: 600, scrollHeight: 30_020 });
  expect(at(0)).toEqual({ page: 1, first: 1, last: 1, fraction: 0 });
  expect(at(5000)).toMatchObject({ page: 6, first: 5, last: 6, fraction: 0 });
  expect(at(29_420).page).toBe(30);
  const place = at(5494);
  expect(place.fraction).toBe(0.5);
  // Half of page 6 is 988 pixels at scale 2. The gaps don't grow, so each page before it takes
  // 1976 + 12.
  expect(scrollTopOf(sizes, 2, place)).toBe(5 * 1988 + 988);
});

test('a typed page number stays within the document', () => {
  expect(['45', '0', ' 7 ', 'abc', '2.5', ''].map((text) => typedPage(text, 30))).toEqual([
    30,
    1,
    7,
    undefined,
    undefined,
    undefined,
  ]);
});

test('matches go round', () => {
  expect([besideMatch([2, 7], 7, 1), besideMatch([2, 7], 7, -1)]).toEqual([2, 2]);
  expect([besideMatch([2, 7], 4, 1), besideMatch([2, 7], 4, -1), besideMatch([], 4, 1)]).toEqual([7, 2, undefined]);
});
