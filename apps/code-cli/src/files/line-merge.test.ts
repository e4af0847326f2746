import { expect, test } from 'vitest';
import { mergeChange } from './line-merge';

const lines = (words: string) => words.replaceAll(' ', '\n');

test.each([
  ['a change elsewhere stays', 'a b c d e ', 'a b c d E ', 'A1 A2 b c d e ', 'A1 A2 b c d E '],
  ['several changes', '1 2 3 4 5 6 7 ', '1 3 4 5 6 7 8 ', '1 2 3 4 4b 5 6 7 ', '1 3 4 4b 5 6 7 8 '],
  ['the same lines conflict', 'a b c ', 'a X c ', 'a Y c ', undefined],
  ['lines next to each other', 'a b c d ', 'a X c D ', 'a b Y d ', 'a X Y D '],
  ['a line that comes back above a changed one', 'a c ', 'a b c ', 'a C ', 'a b C '],
  ['lines below the last one, which has no line end', 'a B', 'a b', 'a B c d', 'a b c d'],
  ['a line below the last one, which loses its line end', 'a B ', 'a b', 'a B c ', 'a b c '],
  ['two lines in the same place conflict', 'a c ', 'a X c ', 'a Y c ', undefined],
  ['one of them with a change of the next line conflicts, too', 'a c ', 'a X c ', 'a X C ', undefined],
  ['a paragraph above one that goes', 'a  b  c ', 'a  c ', 'a  X  b  c ', 'a  X  c '],
  [
    'a line in an object that goes conflicts where its bracket may be either',
    '{ a } { b } ',
    '{ b } ',
    '{ X a } { b } ',
    undefined,
  ],
  [
    'a line below one that may only have moved conflicts',
    '{ b } { c } { d } ',
    '{ a } { b } { d } ',
    '{ b X } { c } { d } ',
    undefined,
  ],
  ['so does one that the user may have moved', 'a  b ', 'a  X  b ', 'c  a ', undefined],
])('merging: %s', (_, base, theirs, mine, merged) => {
  expect(mergeChange(lines(base), lines(theirs), lines(mine))).toBe(merged && lines(merged));
});
