import { expect, test } from 'vitest';
import { fileTitle, ownFileTitle } from './titles';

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
