/*
 * Checks initials: two words at most, spaces skipped, letters beyond 16 bits whole.
 */
import { expect, test } from 'vitest';
import { userInitials } from './avatar';

test.each([
  ['Ines Maria Falk', 'IM'],
  ['ines@falk.example', 'I'],
  [' 𝒜da  lovelace ', '𝒜L'],
])('%s is shortened to %s', (name, initials) => {
  expect(userInitials(name)).toBe(initials);
});
