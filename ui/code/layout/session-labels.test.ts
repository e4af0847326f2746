/*
 * Checks the labels and lists of sessions with tables of cases and one longer scenario. Small
 * builders fill in the fields that a case doesn't care about, and ages are measured from a fixed
 * UTC instant, so no result depends on the clock.
 */
import type { ConversationEntry } from '@varnok/desktop/shared/code-records';
import { expect, test } from 'vitest';
import type { SessionMark } from '../workspace/live-views';
import {
  displayTitle,
  relativeAge,
  searchConversations,
  sessionStatus,
  sessionsByProject,
  uniqueConversations,
} from './session-labels';

const mark = (change: Partial<SessionMark>): SessionMark => ({ title: '', working: false, waits: false, ...change });
const waiting = (state: string) => [{ id: 'q', session: 's', text: '', state }];

interface Told {
  mark?: SessionMark;
  queued?: ReturnType<typeof waiting>;
  unread?: string[];
}

// The rows follow the order of precedence. The first three set two facts at once, so they show
// which one wins; the last has unread news of another session only.
test.each<[string | undefined, Told]>([
  ['Needs your input', { mark: mark({ waits: true, working: true }) }],
  ['Working', { mark: mark({ working: true }), queued: waiting('failed') }],
  ['Message needs attention', { queued: waiting('failed'), unread: ['s'] }],
  ['Queued', { queued: waiting('waiting') }],
  ['Unread', { mark: mark({}), unread: ['s'] }],
  [undefined, { unread: ['other'] }],
])('what a session wants of the user: %s', (status, { mark: own, queued = [], unread = [] }) => {
  // Without a mark of its own the Map is built from undefined, which gives an empty one.
  expect(sessionStatus('s', { marks: new Map(own && [['s', own]]), queued, unread })).toBe(status);
});

test.each([
  ['  ', undefined],
  ['[@Computer](varnok://computer) open the mail', '@Computer open the mail'],
  ['Ask [@Linear](varnok://app/linear) for bugs', 'Ask @Linear for bugs'],
  ['Ask [@Line…', 'Ask @Line…'],
  ['Ask [@Linear](varnok://ap…', 'Ask @Linear…'],
])('the title %j reads %j', (title, shown) => {
  expect(displayTitle(title)).toBe(shown);
});

// Rounding decides the edges: 29,999 ms rounds to 0 minutes, 90 minutes are 1.5 hours and read 2h,
// and 1439 minutes are still below a day, so they read 24h and not 1d.
test.each([
  [undefined, ''],
  [30_000 - 1, 'now'],
  [59 * 60_000, '59m'],
  [90 * 60_000, '2h'],
  [1439 * 60_000, '24h'],
  [7 * 24 * 3_600_000, '1w'],
])('an activity %s ms ago', (ago, age) => {
  const now = Date.UTC(2030, 0, 1);
  expect(relativeAge(ago && now - ago, now)).toBe(age);
});

test('sessions stand under their project, also those in worktrees, and once in the list', () => {
  const rows: ConversationEntry[] = [
    { id: 'a', directory: '/worktrees/run-1', project: '/shop', title: 'Old name' },
    { id: 'b', directory: '/conversations/session-1', standalone: true, title: 'Photos' },
    { id: 'c', directory: '/shop' },
    { id: 'a', directory: '/worktrees/run-1', project: '/shop', title: 'Newest name' },
  ];
  // Session a comes twice: it keeps its first place but takes its last title.
  const listed = uniqueConversations(rows);
  expect(listed.map(({ id, title }) => [id, title])).toEqual([
    ['a', 'Newest name'],
    ['b', 'Photos'],
    ['c', undefined],
  ]);
  // b is standalone and left out; c has no project, so its own directory puts it beside a.
  expect([...sessionsByProject(listed)].map(([folder, own]) => [folder, own.map(({ id }) => id)])).toEqual([
    ['/shop', ['a', 'c']],
  ]);
  // The live title counts, as it is what the row shows.
  const marks = new Map([['c', mark({ title: 'Photo upload' })]]);
  expect(searchConversations(listed, ' PHOTO ', marks).map(({ id }) => id)).toEqual(['b', 'c']);
});
