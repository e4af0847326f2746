import { expect, test } from 'vitest';
import { createNextText } from './broken-reply';

const HALF = 'The harbour opens at six in the morning, and the boats leave with the ti';
const OTHER = HALF.replace('boats', 'ships');

test.each([
  ['repeats its last words', HALF, 'boats leave with the tide.', `${HALF}de.`],
  ['repeats whole words', 'It opens at six in', 'opens at six in the morning.', 'It opens at six in the morning.'],
  [
    'forgets a paragraph',
    'Boats:\n\nIt opens at six.\n\n',
    'It opens at six. Then',
    'Boats:\n\nIt opens at six.\n\nThen',
  ],
  ['repeats nothing', HALF, 'de. At noon they return.', `${HALF}de. At noon they return.`],
  ['begins anew', HALF, `\n${OTHER}de.`, `${OTHER}de.`],
  ['has nothing to add', HALF, 'boats leave with the ti', HALF],
])('a text that broke off, whose model %s, has everything once and never gets shorter', (_, half, words, expected) => {
  const next = createNextText(half, true);
  for (const letter of words) expect(next(letter).length).toBeGreaterThanOrEqual(half.trimEnd().length);
  expect(next('', true)).toBe(expected);
});

test('a text that is asked for again takes the place of half a one, as soon as it is longer or whole', () => {
  const next = createNextText('Half', false);
  expect([next('All'), next(' of it'), next('', true)]).toEqual(['Half', 'All of it', 'All of it']);
  const short = createNextText('Half', false);
  expect([short('All'), short('', true)]).toEqual(['Half', 'All']);
});
