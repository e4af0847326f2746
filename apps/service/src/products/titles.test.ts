import type { ChatPiece } from '@varnok/common/model-client';
import { expect, test } from 'vitest';
import { fileTitle, ownFileTitle, writeTitle } from './titles';

const family = '👩‍👩‍👧';

test.each([
  ['A red fox in the snow at night', 'A red fox in the snow'],
  ['A fox.', 'A fox'],
  ['..\\../logo for A/B\t: "tests"', 'logo for A B tests'],
  [family.repeat(70), family.repeat(60)],
  ['…', 'Picture'],
])('a picture of “%s” is called “%s”', (words, name) => {
  expect(fileTitle(words, 'Picture')).toBe(name);
});

test('pictures of similar words have names that tell them apart', () => {
  const character = 'A card character: the same red pointed hat, ';
  const taken = new Set<string>();
  for (const who of ['a tired nurse', 'a young thief', 'a young thief']) {
    taken.add(ownFileTitle(character + who, 'Picture', taken));
  }
  expect([...taken]).toEqual([
    'A card character … a tired nurse',
    'A card character … a young thief',
    'A card character … a young thief 2',
  ]);
});

test('a title that broke off in the middle of a word gives way to the first words', async () => {
  async function* reply(): AsyncGenerator<ChatPiece> {
    yield { type: 'text', text: 'Boats in the har' };
    throw new Error('The connection was closed.');
  }
  const models = { list: async () => [], reply };
  expect(await writeTitle(models, 'm', 'When do they leave?', new AbortController().signal)).toBe(
    'When do they leave?',
  );
});
