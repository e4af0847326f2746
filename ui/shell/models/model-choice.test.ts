/*
 * Compares what is read from stored values, broken ones included, with the choice expected.
 */
import { expect, test } from 'vitest';
import { readModelChoice } from './model-choice';

// Plain objects inherit "constructor", so a profile looked up as a property would accept it.
// Unknown keys such as `more` are dropped.
test.each([
  [undefined, { kind: 'auto', profile: 'balanced' }],
  [
    { kind: 'auto', profile: 'constructor' },
    { kind: 'auto', profile: 'balanced' },
  ],
  [
    { kind: 'auto', profile: 'power' },
    { kind: 'auto', profile: 'power' },
  ],
  [
    { kind: 'manual', id: 5 },
    { kind: 'auto', profile: 'balanced' },
  ],
  [
    { kind: 'manual', id: 'qwen3', effort: 'high', profile: 'savings', more: 1 },
    { kind: 'manual', id: 'qwen3', effort: 'high', profile: 'savings' },
  ],
])('%o', (stored, choice) => {
  expect(readModelChoice(stored)).toEqual(choice);
});
