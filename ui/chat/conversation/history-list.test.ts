import type { ChatConversation } from '@varnok/desktop/shared/service-records';
import { expect, test } from 'vitest';
import { withFirstPage, withNextPage } from './history-list';

/** Newest first, one a minute. */
const rows = (from: number, to: number): ChatConversation[] =>
  Array.from({ length: from - to + 1 }, (_, index) => ({
    id: String(from - index),
    title: '',
    title_state: 'done',
    temporary: false,
    expires_at: null,
    updated_at: new Date(60_000 * (from - index)).toISOString(),
  }));
const empty = { list: [], more: false };

test('a reload brings what is new and keeps what was read beyond the first page', () => {
  const first = withFirstPage(empty, rows(80, 51));
  const all = withNextPage(withNextPage(first, rows(50, 21)), rows(20, 1));
  expect([first.more, all.more, all.list.length]).toEqual([true, false, 80]);

  // 81 is new, 70 was deleted elsewhere, 10 was used again.
  const again = { ...rows(10, 10)[0], updated_at: new Date(60_000 * 90).toISOString() } as ChatConversation;
  const page = [again, ...rows(81, 52).filter(({ id }) => id !== '70')];
  const reloaded = withFirstPage(all, page);
  expect(reloaded.list.map(({ id }) => id)).toEqual([
    ...page.map(({ id }) => id),
    ...rows(51, 1).flatMap(({ id }) => (id === '10' ? [] : [id])),
  ]);
  expect(reloaded.more).toBe(false);
  expect(withFirstPage(all, rows(3, 1))).toEqual({ list: rows(3, 1), more: false });
});

test('a page that overlaps the one before repeats nothing', () => {
  const { list } = withNextPage(withFirstPage(empty, rows(60, 31)), rows(31, 2));
  expect(list).toEqual(rows(60, 2));
});
