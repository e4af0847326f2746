import { expect, test } from 'vitest';
import { inPlaceOf, type ReplyPiece } from './broken-reply';
import type { ModelPiece } from './models';

/** What the page shows one after the other while a model goes on letter by letter, or answers anew. */
async function shown(half: string, words: string, goesOn: boolean): Promise<string[]> {
  async function* letters(): AsyncGenerator<ModelPiece> {
    for (const text of words) yield { type: 'text', text };
    const tokens = { input: 0, output: 0, reasoning: 0, cache: { read: 0, write: 0 } };
    yield { type: 'end', tokens };
  }
  const texts = [half];
  for await (const piece of inPlaceOf(half, letters(), goesOn)) {
    if (piece.type === 'text') texts.push((piece.isAnew ? '' : texts.at(-1)) + piece.text);
  }
  return texts;
}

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
])(
  'a text that broke off, whose model %s, has everything once and never gets shorter',
  async (_, half, words, expected) => {
    const texts = await shown(half, words, true);
    for (const text of texts) expect(text.length).toBeGreaterThanOrEqual(half.trimEnd().length);
    expect(texts.at(-1)).toBe(expected);
  },
);

test('a text that is asked for again takes the place of half a one, as soon as it is longer or whole', async () => {
  const changes = async (words: string) => [...new Set(await shown('Half', words, false))];
  expect(await changes('All of')).toEqual(['Half', 'All ', 'All o', 'All of']);
  expect(await changes('All')).toEqual(['Half', 'All']);
});

test('what is said before a tool call takes that place before the call, and what follows has its own', async () => {
  async function* pieces(): AsyncGenerator<ModelPiece> {
    yield { type: 'text', text: 'I look.' };
    yield { type: 'call', index: 0, name: 'read', arguments: '{}' };
    yield { type: 'text', text: 'Found it.' };
  }
  const told: ReplyPiece[] = [];
  for await (const piece of inPlaceOf('I look at the first', pieces(), false)) told.push(piece);
  expect(told.slice(1)).toMatchObject([
    { text: 'I look.', isAnew: true },
    { type: 'call' },
    { type: 'text', text: 'Found it.' },
  ]);
});
