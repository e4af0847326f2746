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

test('a long text that others have changed in many places holds up the host for hardly longer than in one', () => {
  const lines = Array.from({ length: 4000 }, (_, at) => `${at} is the number of this line\n`);
  const anew = lines.map((line, at) => (at % 4 ? line : line.replace('is', 'was')));
  const step = { before: lines.join(''), after: anew.join('') };
  const timeWith = (changed: number) => {
    const now = anew.map((line, at) => (at % (lines.length / changed) === 8 ? 'mine\n' : line)).join('');
    const start = performance.now();
    currentDiff([step], now);
    return performance.now() - start;
  };
  timeWith(1);
  expect(timeWith(200)).toBeLessThan(5 * Math.max(timeWith(1), 50));
});
