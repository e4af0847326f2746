import type { Message } from '@varnok/desktop/shared/session-records';
import { expect, test, vi } from 'vitest';
import type { Session } from '../sessions/session';
import { goalReminder } from './goals';

const said = (created: number): Message => ({ type: 'assistant', id: `r${created}`, content: [], time: { created } });

test('a goal that is taken up again has as many replies as a new one', () => {
  const keep = vi.fn();
  const messages: Message[] = [
    { type: 'user', id: 'u', text: 'Go', metadata: { source: 'goal' }, time: { created: 0 } },
    said(1),
    said(2),
    said(3),
  ];
  const goal = (since?: number) => {
    const records = { goal: { objective: 'Go', status: 'active', since }, queue: [] };
    return goalReminder({ records, visible: () => messages, keep } as unknown as Session);
  };
  expect(goal(4)).toMatchObject({ type: 'synthetic' });
  messages.push(said(4), said(5), said(6));
  expect(goal(4)).toBeUndefined();
  expect(keep).toHaveBeenCalledOnce();
});
