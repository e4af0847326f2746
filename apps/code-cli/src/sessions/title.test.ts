import { expect, test } from 'vitest';
import type { Session } from './session';
import { nameSession, titleFrom, titleOf, titleOfFork } from './title';

test.each([
  ['\n  Mend the cart \nplease', 'Mend the cart'],
  ['a'.repeat(81), `${'a'.repeat(79)}…`],
  [`${'a'.repeat(78)}🙂 and more`, `${'a'.repeat(78)}…`],
  [`Make ${'one '.repeat(18)}threefold`, `Make ${'one '.repeat(18).trim()}…`],
  ['  ', 'New session'],
])('%j is named %j', (text, title) => {
  expect(titleFrom(text)).toBe(title);
});

const picture = (name: string, start: number) => ({
  name,
  mime: 'image/png',
  data: '',
  mention: { start, end: start + name.length, text: name },
});

test.each([
  ['Make [@Plan](varnok://canvas/c1?layers=l1) wider', {}, 'Make @Plan wider'],
  [
    '$Release notes for $PATH',
    { skills: [{ id: 's', mention: { start: 0, end: 14, text: '$Release notes' } }] },
    'Release notes for $PATH',
  ],
  [
    'Work until this objective is met',
    { metadata: { source: 'goal', title: 'Widen [@Plan](varnok://canvas/c1?layers=l1)' } },
    'Widen @Plan',
  ],
  ['p0.png p1.png', { files: [picture('p0.png', 0), picture('p1.png', 7)] }, 'New session'],
  [
    '[@Untitled canvas](varnok://canvas/c1), p0.png\nMake it like p0.png',
    { files: [picture('p0.png', 40)] },
    'Make it like p0.png',
  ],
])('a message “%s” names its session', (text, more, title) => {
  expect(titleOf({ type: 'user', id: 'm', text, time: { created: 0 }, ...more })).toBe(title);
});

test.each([
  ['Text', ['Text'], 'Fork of Text'],
  ['Fork of Text', ['Text', 'Fork of Text'], 'Fork 2 of Text'],
  ['Text', ['Text', 'Fork of Text', 'Fork 2 of Text'], 'Fork 3 of Text'],
  ['New session', ['New session'], 'New session'],
])('a fork of “%s” beside %j is called “%s”', (title, others, name) => {
  expect(
    titleOfFork(
      title,
      others.map((each) => ({ title: each })),
    ),
  ).toBe(name);
});

test('a copy is named after its own messages, also once it went back into those it took over', () => {
  const request = (text: string, created: number) => ({ type: 'user', id: text, text, time: { created } });
  const messages = [request('Build a shop', 1), request('Make it blue', 2), request('Make it red', 11)];
  const titleWith = (visible: number) => {
    const records = { title: 'Make it red', forkTitle: 'Make it green', created: 10 };
    const keepIfPossible = ({ set }: { set: object }) => Object.assign(records, set);
    const session = { records, messages, visible: () => messages.slice(0, visible), keepIfPossible };
    nameSession(session as unknown as Session);
    return records.title;
  };
  expect([3, 2, 1].map(titleWith)).toEqual(['Make it red', 'Make it green', 'Make it green']);
});
