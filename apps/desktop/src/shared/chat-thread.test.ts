import { expect, test } from 'vitest';
import { buildThread, responseVersions, withSourceAddresses } from './chat-thread';
import type { ChatMessage } from './service-records';

/** Ids of answers begin with "a". */
const message = (id: string, parent_id: string | null, selected_response_id?: string): ChatMessage => ({
  id,
  role: id.startsWith('a') ? 'assistant' : 'user',
  parent_id,
  selected_response_id,
  state: 'completed',
  text: id,
  attachments: [],
  sources: [],
});
const answers = [message('a1', 'u1'), message('a2', 'u1'), message('a3', 'u1')];
const further = [message('u2', 'a2'), message('u3', 'a2'), message('u4', 'a3'), message('a4', 'u3')];

test.each<[string, ChatMessage[], string]>([
  ['the chosen answer and its last question', [message('u1', null, 'a2'), ...answers, ...further], 'u1 a2 u3 a4'],
  ['the last answer without a choice', [message('u1', null), ...answers, ...further], 'u1 a3 u4'],
  ['the last answer for a choice that is gone', [message('u1', null, 'a9'), ...answers], 'u1 a3'],
  ['nothing without a first message', [message('u1', 'a9'), ...answers], ''],
])('the thread shows %s', (_, messages, expected) => {
  expect(
    buildThread(messages)
      .map(({ id }) => id)
      .join(' '),
  ).toBe(expected);
});

test('versions of an answer are those to the same message', () => {
  expect(responseVersions([message('u1', null), ...answers, ...further]).get('u1')).toEqual(['a1', 'a2', 'a3']);
});

test('elsewhere an answer names the addresses of its sources', () => {
  const text = 'At noon [1](#source-1) [2](#source-2), see [#source-1](https://c.example/).';
  const sources = [{ url: 'https://a.example/tides', title: 'Tides', highlight: '' }];
  expect(withSourceAddresses({ text, sources })).toBe(
    'At noon [1](https://a.example/tides) [2](#source-2), see [#source-1](https://c.example/).',
  );
});
