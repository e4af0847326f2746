import { expect, test } from 'vitest';
import {
  currentPage,
  drawnPages,
  matchAt,
  pageTops,
  pdfMatches,
  pdfScale,
  placeAt,
  topOf,
  wheelZoomStep,
} from './pdf-layout';

const sizes = Array.from({ length: 100 }, (_, at) => ({ width: at === 7 ? 600 : 500, height: 1000 }));

test('pages stand in a column as wide as the view, and a new size keeps the place', () => {
  const scale = pdfScale(sizes, 648, 1);
  expect(scale).toBe(1);
  const tops = pageTops(sizes, scale);
  expect(tops.slice(0, 3)).toEqual([4, 1018, 2032]);
  expect([0, 700, 950].map((top) => currentPage(tops, { top, height: 600 }))).toEqual([1, 1, 2]);

  const larger = pageTops(sizes, 2);
  const place = placeAt(tops, sizes, 1, 2532);
  expect(place).toEqual({ page: 2, share: 0.5 });
  expect(topOf(place, larger, sizes, 2)).toBe(4 + 2 * 2014 + 1000);
});

test('drawings stay while the reader is near, and go in the end', () => {
  const tops = pageTops(sizes, 1);
  let drawn = drawnPages(tops, { top: 0, height: 800 }, { first: 0, end: 0 });
  expect(drawn).toEqual({ first: 0, end: 2 });
  drawn = drawnPages(tops, { top: 3000, height: 800 }, drawn);
  expect(drawn).toEqual({ first: 0, end: 5 });
  for (let top = 4000; top <= 20_000; top += 1000) drawn = drawnPages(tops, { top, height: 800 }, drawn);
  expect(drawn.first).toBeGreaterThan(10);
  expect(drawnPages(tops, { top: 90_000, height: 800 }, drawn).first).toBeGreaterThan(85);
});

test('finds count through all pages, and steps go round', () => {
  const matches = pdfMatches(['', 'no', 'aa aa', '', 'aa'], 'aa');
  expect(matches.map(({ page, onPage }) => [page, onPage])).toEqual([
    [3, 0],
    [3, 1],
    [5, 0],
  ]);
  expect([0, 2, 3, -1, -4].map((step) => matchAt(step, 3))).toEqual([0, 2, 0, 2, 2]);
  expect(matchAt(5, 0)).toBe(-1);
  expect(pdfMatches(['aa'], '')).toEqual([]);
});

test('the wheel zooms within limits', () => {
  expect([wheelZoomStep(1, -100), wheelZoomStep(0.25, 100), wheelZoomStep(4, -1)]).toEqual([1.1, 0.25, 4]);
});
