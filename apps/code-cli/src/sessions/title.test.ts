import { expect, test } from 'vitest';
import { titleFrom, titleOf } from './title';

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
  ['p0.png p1.png', { files: [picture('p0.png', 0), picture('p1.png', 7)] }, 'New session'],
])('a message “%s” names its session', (text, more, title) => {
  expect(titleOf({ type: 'user', id: 'm', text, time: { created: 0 }, ...more })).toBe(title);
});
