import { expect, test } from 'vitest';
import { fileTitle } from './titles';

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
