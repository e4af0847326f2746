import { expect, test } from 'vitest';
import { titleFrom } from './title';

test.each([
  ['\n  Mend the cart \nplease', 'Mend the cart'],
  ['a'.repeat(81), `${'a'.repeat(79)}…`],
  [`${'a'.repeat(78)}🙂 and more`, `${'a'.repeat(78)}…`],
  ['  ', 'New session'],
])('%j is named %j', (text, title) => {
  expect(titleFrom(text)).toBe(title);
});
