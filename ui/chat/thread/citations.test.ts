import { expect, test } from 'vitest';
import { withSourceAddresses } from './citations';

test('a copied answer names the addresses of its sources', () => {
  const text = 'At noon [1](#source-1) [2](#source-2), see [#source-1](https://c.example/).';
  expect(withSourceAddresses(text, ['https://a.example/tides'])).toBe(
    'At noon [1](https://a.example/tides) [2](#source-2), see [#source-1](https://c.example/).',
  );
});
