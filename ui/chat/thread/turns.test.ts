/*
 * Checks that nextTurns pairs questions with answers, flags where a model first appears and keeps
 * the object of a turn that did not change. The messages form a chain by parent id, and the second
 * case feeds the turns of one call into the next.
 */
import type { ChatMessage } from '@varnok/desktop/shared/service-records';
import { expect, test } from 'vitest';
import { nextTurns } from './turns';

const message = (id: string, parent_id: string | null, more: Partial<ChatMessage> = {}): ChatMessage => ({
  id,
  parent_id,
  role: id.startsWith('q') ? 'user' : 'assistant',
  state: 'completed',
  text: id,
  attachments: [],
  sources: [],
  ...more,
});

test('a model is named where it first has something to show', () => {
  const messages = [
    message('q1', null),
    message('a1', 'q1', { model: 'one', text: ' ' }),
    message('q2', 'a1'),
    message('a2', 'q2', { model: 'one' }),
    message('q3', 'a2'),
    message('a3', 'q3', { model: 'two', text: '', generated: { id: 'g', width: 1, height: 1 } }),
    message('q4', 'a3'),
    message('a4', 'q4', { model: 'one' }),
  ];
  // The blank text of a1 does not count, so a2 introduces model one. The picture of a3 counts
  // without text, and a4 brings nothing new.
  expect(nextTurns([], messages).map(({ introduces }) => introduces)).toEqual([false, true, true, false]);
});

test('only the turn with news is another one, also when it gets a second answer', () => {
  const asked = message('q2', 'a1');
  const settled = [message('q1', null), message('a1', 'q1'), asked];
  const before = nextTurns([], [...settled, message('a2', 'q2')]);
  const grown = nextTurns(before, [...settled, message('a2', 'q2', { text: 'a2 and more' })]);
  // The longer a2 is a new message object, while q1 and a1 are the same ones as before.
  expect(grown.map((turn, at) => turn === before[at])).toEqual([true, false]);
  const retried = nextTurns(before, [...settled, before[1]?.answer ?? asked, message('a3', 'q2')]);
  expect(retried[1]).toMatchObject({ answer: { id: 'a3' }, versions: { at: 1, ids: ['a2', 'a3'] } });
  expect(retried[0]).toBe(before[0]);
});
