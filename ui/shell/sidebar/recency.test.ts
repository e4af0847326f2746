/*
 * Sets the clock to 09:30 on 8 May 2030, local time, and checks the groups at their edges: exactly
 * at midnight and one minute before.
 */
import { expect, test } from 'vitest';
import { groupByRecency } from './recency';

test('entries stand under the day they were last used on, in the order in which they come', () => {
  const now = new Date(2030, 4, 8, 9, 30).getTime();
  const at = (day: number, hour = 0, minute = 0) => new Date(2030, 4, day, hour, minute).toISOString();
  // Day 0 of May is 30 April. The word at the end parses to NaN, which fails each comparison and
  // so ends in Older.
  const times = [at(8), at(7, 23, 59), at(7), at(6, 23, 59), at(2), at(1), at(0), 'soon'];
  const entries = times.map((updated_at, id) => ({ id: `${id}`, title: '', updated_at }));
  expect(groupByRecency(entries, now).map(({ name, entries: group }) => [name, ...group.map(({ id }) => id)])).toEqual([
    ['Today', '0'],
    ['Yesterday', '1', '2'],
    ['Previous 7 days', '3', '4', '5'],
    ['Older', '6', '7'],
  ]);
  expect(groupByRecency(entries.toReversed(), now)[0]?.name).toBe('Older');
});
