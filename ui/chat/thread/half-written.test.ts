import { expect, test } from 'vitest';
import { withoutHalfWritten } from './half-written';

test.each([
  ['a number of a source', 'At noon [1](#source-1), or [2](#source-2) so.', /\[|\]|#/, /\[\d\]\(#source-\d\)/g],
  ['a bold text', '- **Noon:** high\n- **Six:** low, **very** low', /\*/, /\*\*[^*]+\*\*/g],
])('%s shows once it is whole, and nothing is taken back', (_, text, signs, whole) => {
  let last = '';
  let written = '';
  for (const piece of text.match(/\*\*|[^]/g) ?? []) {
    written += piece;
    const shown = withoutHalfWritten(written);
    expect(shown.startsWith(last)).toBe(true);
    expect(shown.replace(whole, '')).not.toMatch(signs);
    last = shown;
  }
  expect(last).toBe(text);
});

test.each(['list[2] and', 'x = 2 ** 8', `a **sign without an end ${'and on '.repeat(5)}`])('%s shows', (text) => {
  expect(withoutHalfWritten(text)).toBe(text);
});
