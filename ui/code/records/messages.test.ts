import type { SessionView } from '@varnok/desktop/shared/session-records';
import { expect, it } from 'vitest';
import { goalObjective, keptMessages, latestVarnokModel, readInbox, readMentionRange, skillsUsed } from './messages';

it.each([
  [{ start: 3, end: 3, text: '' }, false],
  [{ start: -1, end: 3, text: 'abc' }, false],
  [{ start: 0.5, end: 3, text: 'abc' }, false],
  [{ start: 0, end: 3, text: 'abc' }, true],
])('takes the mention %j: %s', (mention, taken) => {
  expect(readMentionRange(mention) !== undefined).toBe(taken);
});

it('keeps a queued message whose file has no place in its text, without that file', () => {
  const mention = { start: 0, end: 2, text: '@a' };
  const files = [
    { uri: 'file:///a', name: 'a' },
    { uri: 'file:///a', name: 'a', mention },
  ];
  const inbox = [
    { type: 'user', id: 'q1', payload: { text: '@a', files } },
    { type: 'user', id: 'q2', payload: { text: 5 } },
    { type: 'other', id: 'q3', payload: { text: 'x' } },
  ];
  expect(readInbox(inbox)).toEqual([
    { id: 'q1', text: '@a', skills: [], files: [{ uri: 'file:///a', name: 'a', mention }] },
  ]);
});

it('hides a rewound message and everything newer', () => {
  const messages = [{ id: 'c' }, 'noise', { id: 'b' }, { id: 'a' }];
  expect(keptMessages(messages, 'b')).toEqual([{ id: 'a' }]);
  expect(keptMessages(messages, 'gone')).toBe(messages);
  expect(keptMessages(messages, undefined)).toBe(messages);
});

it('finds the model that answered last among those of the account', () => {
  const answered = (model: unknown) => ({ type: 'assistant', model });
  const messages = [
    { type: 'user' },
    answered({ providerID: 'other', id: 'x' }),
    answered({ providerID: 'varnok', id: '' }),
    answered({ providerID: 'varnok', id: 'glm-4.6', variant: 'default' }),
    answered({ providerID: 'varnok', id: 'qwen3', variant: 'high' }),
  ];
  expect(latestVarnokModel(messages)).toEqual({ id: 'glm-4.6' });
  expect(latestVarnokModel(messages.slice(4))).toEqual({ id: 'qwen3', effort: 'high' });
  expect(latestVarnokModel([])).toBeUndefined();
});

it('turns the objective of a goal back into the words of the user', () => {
  const text = 'Work on it.\n<untrusted_objective>\na &amp;&lt;b&gt; &amp;lt;\nsecond\n</untrusted_objective>\nEnd';
  expect(goalObjective(text)).toBe('a &<b> &lt;\nsecond');
  expect(goalObjective('<untrusted_objective>x</untrusted_objective>')).toBeUndefined();
});

it('names each used skill once, the newest first', () => {
  const messages = [
    { type: 'user', skills: [{ id: 'b', name: 'Beta' }, { id: 'a' }] },
    { type: 'user', skills: [{ id: 'a' }, { id: 'c' }] },
  ];
  expect(skillsUsed({ messages } as unknown as SessionView)).toEqual(['Beta', 'a', 'c']);
});
