/*
 * Pins down how token counts are shortened, which plan item is put forward, and in which order
 * sources are listed.
 */
import { expect, it } from 'vitest';
import { compactTokens, planHighlight, sessionSources, sourceTitle } from './summary-data';

// 1000 keeps its zero as `1.0k` while 2,000,000 becomes `2M`, since the two ranges are rounded in
// different ways.
it.each([
  [999, '999'],
  [1000, '1.0k'],
  [15_234, '15.2k'],
  [150_000, '150k'],
  [1_500_000, '1.5M'],
  [2_000_000, '2M'],
])('writes %d tokens as %s', (count, text) => {
  expect(compactTokens(count)).toBe(text);
});

// The number is the place of the expected item. With two cancelled items before a completed one it
// is 1, the last that wasn't completed.
it.each([
  ['completed in_progress pending', 'In progress', 1],
  ['completed pending pending', 'Up next', 1],
  ['completed completed', 'Completed', 1],
  ['completed cancelled', 'Cancelled', 1],
  ['cancelled cancelled completed', 'Cancelled', 1],
])('shows of a plan that is %s: %s', (statuses, label, at) => {
  const plan = statuses.split(' ').map((status, number) => ({ content: String(number), status }));
  expect(planHighlight(plan)).toEqual({ item: plan[at], label });
});

// The order is reversed inside a turn as well: the nameless second picture comes before
// `plan.png`.
it('lists appshots and pictures, the newest first', () => {
  const picture = { mime: 'image/png', data: 'aaaa' };
  const turn = { parts: [], text: '', files: [], documents: [], blocks: [] };
  const shot = { app: 'Mail', title: 'Inbox', text: 'Hello', complete: true };
  const sources = sessionSources([
    { ...turn, id: 'a', pictures: [{ ...picture, name: 'plan.png' }, picture] },
    { ...turn, id: 'b', pictures: [], appshots: [shot] },
  ]);
  expect(sources.map(sourceTitle)).toEqual(['Mail — Inbox', 'Image 2', 'plan.png']);
});
