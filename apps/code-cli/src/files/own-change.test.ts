import { expect, test } from 'vitest';
import { ownChange } from './own-change';

const lines = (words: string) => words.replaceAll(' ', '\n');

test.each([
  ['lines elsewhere', ['a b c ', 'A b c '], ['A X b c ', 'A X b C '], 'a X b c ', 'A X b C '],
  ['lines among new ones', ['', 'a b '], ['a X b ', 'a X b c '], 'X ', 'a X b c '],
  ['a line that is changed again', ['a b c ', 'A b c '], ['X b c ', 'X b C '], 'a X b c ', 'X b C '],
  ['the line above, which is then changed', ['a b c ', 'a B c '], ['X B c ', 'A B c '], 'X b c ', 'A B c '],
  ['a new line above', ['a b c ', 'a B c '], ['a X B c ', 'a X B C '], 'a X b c ', 'a X B C '],
  ['all lines around', ['a b c d ', 'a c d '], ['X Y Z ', 'X Y z '], 'X b Y Z ', 'X Y z '],
  ['a line that is back', ['a b c ', 'b C '], ['a b C X ', 'a B C X '], 'a b c X ', 'a B C X '],
  ['a line below the last one, which had no line end', ['a b', 'A b'], ['A b X', 'A B X'], 'a b X ', 'A B X '],
])('what others wrote in between is no part of a change: %s', (_, first, second, without, now) => {
  const steps = [first, second].map(([before = '', after = '']) => ({ before: lines(before), after: lines(after) }));
  expect(ownChange(steps)).toEqual({ before: lines(without), after: lines(now) });
});
