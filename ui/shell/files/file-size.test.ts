/*
 * Checks the texts for byte counts at the edges where unit or rounding changes.
 */
import { expect, it } from 'vitest';
import { formatBytes } from './file-size';

it.each([
  [0, '0 B'],
  [1023, '1023 B'],
  [1536, '1.5 KB'],
  [10 * 1024, '10 KB'],
  [1024 ** 2 - 1, '1024 KB'],
  [2 * 1024 ** 4, '2048 GB'],
])('writes %d bytes as %s', (bytes, text) => {
  expect(formatBytes(bytes)).toBe(text);
});
