import { expect, test } from 'vitest';
import { SHEET_ROW_HEIGHT, sheetWindow } from './sheet-window';

test('only rows near the view are drawn, and the others keep their room', () => {
  expect(sheetWindow(5, { top: 0, height: 600 })).toEqual({ first: 0, end: 5, above: 0, below: 0 });
  const { first, end, above, below } = sheetWindow(1000, { top: 2600, height: 260 });
  expect([first, end]).toEqual([90, 120]);
  expect(above + below + 30 * SHEET_ROW_HEIGHT).toBe(1000 * SHEET_ROW_HEIGHT);
});

test('the last row of millions can be reached', () => {
  const rows = 4_000_000;
  const tallest = sheetWindow(rows, { top: 0, height: 600 });
  const height = tallest.below + tallest.above + (tallest.end - tallest.first) * SHEET_ROW_HEIGHT;
  const last = sheetWindow(rows, { top: height - 600, height: 600 });
  expect(last.end).toBe(rows);
  // It stands at the lower edge of the view.
  expect(last.above + (last.end - last.first) * SHEET_ROW_HEIGHT).toBeCloseTo(height);
});
