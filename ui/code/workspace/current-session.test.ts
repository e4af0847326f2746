import type { ConversationEntry } from '@varnok/desktop/shared/code-records';
import { expect, test } from 'vitest';
import { type ActiveConversation, currentPlace } from './current-session';
import { placeToReopen } from './reopen-at-start';

const rows: ConversationEntry[] = [
  { id: 'a', directory: '/shop' },
  { id: 'w', directory: '/worktrees/run-1', project: '/shop' },
  { id: 'l', directory: '/conversations/session-1', standalone: true },
];
const facts = { draftFolder: '/draft', folders: ['/shop'], conversations: rows };

test.each<[string, ActiveConversation, Partial<ReturnType<typeof currentPlace>>]>([
  [
    'a new one without a project',
    { folder: null, session: null },
    { folder: '/draft', isLoose: true, project: undefined, key: 'draft:/draft', draftKey: '/draft' },
  ],
  [
    'a new one that took a draft along',
    { folder: '/shop', session: null, draftFrom: '/menu' },
    { folder: '/shop', isLoose: false, project: '/shop', key: 'draft:/shop', draftKey: '/menu' },
  ],
  [
    'one in a worktree',
    { folder: '/worktrees/run-1', session: 'w', project: '/shop' },
    { folder: '/worktrees/run-1', project: '/shop', key: 'w', draftKey: 'w' },
  ],
  [
    'one without a project',
    { folder: '/conversations/session-1', session: 'l', standalone: true },
    { folder: '/conversations/session-1', isLoose: false, project: undefined, key: 'l' },
  ],
  ['one whose folder nobody knows', { folder: '/gone', session: 'g' }, { folder: undefined, key: '' }],
])('the place of %s', (_, active, place) => {
  expect(currentPlace({ ...facts, active })).toMatchObject(place);
});

const nothing = { folder: null, session: null };
test.each<[string, ActiveConversation, ConversationEntry[] | undefined, ActiveConversation]>([
  ['a session goes on', { folder: '/shop', session: 'a' }, rows, { folder: '/shop', session: 'a' }],
  [
    'what a notice leaves out is filled in',
    { folder: '/conversations/session-1', session: 'l' },
    rows,
    { folder: '/conversations/session-1', session: 'l', standalone: true },
  ],
  [
    'a session that moved into a worktree is found there',
    { folder: '/shop', session: 'w' },
    rows,
    { folder: '/worktrees/run-1', session: 'w', project: '/shop' },
  ],
  ['a deleted session leaves its project', { folder: '/shop', session: 'x' }, rows, { folder: '/shop', session: null }],
  ['a folder that is gone leaves nothing', { folder: '/gone', session: 'x' }, rows, nothing],
  ['without the list the place stays', { folder: '/gone', session: 'x' }, undefined, { folder: '/gone', session: 'x' }],
])('at the start %s', (_, stored, listed, reopened) => {
  expect(placeToReopen(stored, ['/shop'], listed)).toEqual(reopened);
});
