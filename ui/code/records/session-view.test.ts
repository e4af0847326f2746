import { expect, it } from 'vitest';
import { normalizeMessage, readSessionView } from './session-view';

it.each([null, 'text', [{ type: 'user' }], { type: 7 }, {}])('reads %j as no message', (raw) => {
  expect(normalizeMessage(raw)).toBeUndefined();
});

it('leaves out members of the wrong type and keeps the rest', () => {
  const message = normalizeMessage({
    type: 'user',
    id: 4,
    text: 'Hello',
    skills: [{ id: '' }, { id: 'testing', name: 5, mention: { start: 0, end: 4, text: '$tes' } }],
    files: 'none',
    metadata: { source: 'goal' },
    content: [{ type: 'text', text: 1 }, 'x', { type: 'tool', name: 'read', state: [] }],
  });
  const skill = { id: 'testing', mention: { start: 0, end: 4, text: '$tes' } };
  expect(message).toEqual({
    type: 'user',
    text: 'Hello',
    skill,
    skills: [skill],
    goal: true,
    content: [{ type: 'text' }, { type: 'tool', name: 'read' }],
  });
  expect(normalizeMessage({ type: 'user', skills: [{ id: '' }] })?.skills).toBeUndefined();
});

it('fills in what a view leaves out', () => {
  const view = readSessionView({ status: 'odd', session: { title: 'no id' }, messages: {}, liveText: [] });
  expect(view).toMatchObject({ status: 'connecting', session: null, messages: [], liveText: {}, forms: [] });
  expect(readSessionView([])).toBeUndefined();
});
