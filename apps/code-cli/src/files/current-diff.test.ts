import { expect, test } from 'vitest';
import { currentDiff } from './current-diff';

const lines = (words: string) => words.replaceAll('|', '\n');

test.each([
  ['beside the change', ['a|the|b|', 'A|the|b|'], 'A|the easy way|b|', ['-a', '+A', ' the easy way', ' b']],
  [
    'in the changed line',
    ['One big house, and the|', 'One small house, and the|'],
    'One small house, and the garden.|',
    ['-One big house, and the garden.', '+One small house, and the garden.'],
  ],
  ['in the changed words', ['a|b|the|', 'A|b|the|'], 'mine|b|the easy way|', ['-a', '+A', ' b', ' the easy way']],
  [
    'in an added line',
    ['a|the|b|', 'a|the|b|c|d|'],
    'a|the easy way|b|C|d|',
    [' a', ' the easy way', ' b', '+c', '+d'],
  ],
  [
    'above lines that were added to a half line',
    ['a|the', 'a|the|b|'],
    'a|the easy way|b|',
    [' a', ' the easy way', '+b'],
  ],
  ['in a new file of that name', ['a|', ''], 'new|', ['-a']],
  ['all over the change', ['a|', 'A|'], 'a|', ['-a', '+A']],
])('a change is shown amid what others have written since: %s', (_, [before = '', after = ''], now, expected) => {
  const { patch } = currentDiff([{ before: lines(before), after: lines(after) }], lines(now));
  expect(patch.trimEnd().split('\n').slice(1)).toEqual(expected);
});
