/*
 * Checks the grid's edge cases: moves that stop at its borders, the least bar height, dates free
 * of the local zone and reports with a day missing or malformed.
 */
import type { ActivityDay } from '@varnok/desktop/shared/service-records';
import { expect, test } from 'vitest';
import { barHeight, cellAfterKey, longLabel, partTotal, readActivityReport, weekday } from './activity-grid';

test.each([
  ['down from the last part of today', { column: 6, row: 3 }, 'ArrowDown', { column: 6, row: 3 }],
  ['right from an evening to today, which has none yet', { column: 5, row: 4 }, 'ArrowRight', { column: 6, row: 3 }],
  ['right from today', { column: 6, row: 0 }, 'ArrowRight', { column: 6, row: 0 }],
  ['up from a bar', { column: 2, row: 0 }, 'ArrowUp', { column: 2, row: 0 }],
  ['left', { column: 2, row: 4 }, 'ArrowLeft', { column: 1, row: 4 }],
  ['by another key', { column: 2, row: 4 }, 'Enter', undefined],
])('%s', (_, cell, key, next) => {
  // Hour 13 lies in the third part, floor(13 / 6) + 1 = 3, so today's column ends at row 3.
  expect(cellAfterKey(cell, key, 13)).toEqual(next);
});

test('one request in a busy week can still be seen', () => {
  // One of 1000 would be 0.1 percent; the floor lifts it to 4.
  expect([0, 1, 500, 1000].map((total) => barHeight(total, 1000))).toEqual([0, 4, 50, 100]);
});

/**
 * Each hour's count is its own index, so a sum shows which hours were taken.
 */
const day: ActivityDay = { date: '2027-01-05', code: 3, chat: 1, hours: Array.from({ length: 24 }, (_, hour) => hour) };

test('a day is named as the service dated it, whatever the zone', () => {
  expect(weekday(day)).toBe('Tue');
  expect(longLabel(day, 2)).toBe('Tue, Jan 5');
  expect(partTotal(day, 2)).toBe(6 + 7 + 8 + 9 + 10 + 11);
});

test.each([
  [Array(7).fill(day), true],
  [Array(6).fill(day), false],
  [[...Array(6).fill(day), { ...day, hours: null }], false],
])('a report is read only when it is whole', (days, whole) => {
  // The day with null hours is filtered out, which leaves six and fails the count.
  expect(readActivityReport({ days, todayHour: 1 }) !== undefined).toBe(whole);
});
