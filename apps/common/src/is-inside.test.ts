import { expect, test } from 'vitest';
import { isInside } from './is-inside';

test.each([
  ['/a/b', true],
  ['/a/b/c/d', true],
  ['/a/b/..notes.md', true],
  ['/a/b/../b/c', true],
  ['/a/bc', false],
  ['/a', false],
  ['/a/b/../c', false],
])('%s lies in /a/b: %s', (path, inside) => {
  expect(isInside('/a/b', path)).toBe(inside);
});
