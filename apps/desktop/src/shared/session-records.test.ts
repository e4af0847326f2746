import { expect, it } from 'vitest';
import { applyViewPart, type CodeViewEvent, type Message } from './session-records';

const said = (id: string, text: string): Message => ({ type: 'user', id, text, time: { created: 1 } });
const event = (messages: Message[]) => ({ directory: '/work', view: { messages } }) as CodeViewEvent;

it('puts new messages first and keeps unchanged ones as the same objects', () => {
  const last = event([said('b', 'two'), said('a', 'one')]);
  const next = applyViewPart(last, event([said('c', 'three'), said('b', 'two, changed')]));
  expect(next.view.messages.map((message) => message.id)).toEqual(['c', 'b', 'a']);
  expect(next.view.messages[1]).toMatchObject({ text: 'two, changed' });
  expect(next.view.messages[2]).toBe(last.view.messages[1]);
});
