import { Text } from '@codemirror/state';
import { expect, test } from 'vitest';
import { changesApart, meet } from './both-sides';
import { changeSetBetween } from './edited-text';

test.each([
  ['other lines', 'One\ntwo words of it\nthree', 'one\ntwo words of it\nthree!', false],
  ['lines next to each other', 'one!\ntwo words of it\nthree', 'one\nTwo words of it\nthree', false],
  ['the same word', 'one\ntwo words of it\nThree', 'one\ntwo words of it\nthree!', true],
  ['words apart in a line', 'one\nTwo words of it\nthree', 'one\ntwo words of it all\nthree', false],
  ['words next to each other', 'one\nTwo words of it\nthree', 'one\ntwo Words of it\nthree', true],
  ['a line that the other side took away', 'one\ntwo words of it!\nthree', 'one\nthree', true],
  ['lines that the other side joined', 'one\nTwo words of it\nthree', 'onetwo words of it\nthree', true],
])('two sides that change %s', (_, mine, theirs, expected) => {
  const before = 'one\ntwo words of it\nthree';
  const [one, other] = [changeSetBetween(before, mine), changeSetBetween(before, theirs)];
  expect([meet(before, one, other), meet(before, other, one)]).toEqual([expected, expected]);
});

test.each<[string, string, string, string, string]>([
  ['words elsewhere', 'one two\nthree\n', 'ONE two\nthree\n', 'one! two\nthree and\n', 'ONE two\nthree and\n'],
  ['a new last line', 'one\n', 'ONE\n', 'one!\n\nnew', 'ONE\n\nnew'],
  ['a last line beside another one', 'one\n', 'one\ntheirs', 'one\nnew\n', 'one\ntheirs\nnew\n'],
  [
    'lines below the same words',
    'one\ntwo three\nlast',
    'one\ntwo 3\nlast',
    'one\ntwo four.\nnew\nlast',
    'one\ntwo 3\nnew\nlast',
  ],
  ['a line above the same words', 'one\ntwo\n', 'one\nTwo\n', 'one\nnew\ntwo\n', 'one\nnew\nTwo\n'],
  ['a paragraph below the same sentence', 'One.\n', 'One, two.\n', 'One, 2.\n\nNew.\n', 'One, two.\n\nNew.\n'],
  ['lines around the same words', 'f(a);\n', 'f(b);\n', 'if (a) {\n  f(c);\n}\n', 'if (a) {\nf(b);\n}\n'],
  ['lines that both have added', 'one\n', 'ONE\nnew\n', 'One\nnew\nmore\n', 'ONE\nnew\nmore\n'],
  [
    'a line moved to where both have changed something',
    'milk\nbread\n',
    'milk\nrye bread\n',
    'eggs\nmilk\n',
    'milk\nrye bread\n',
  ],
  [
    'a paragraph broken anew around the same words',
    'The garden has a long\nwall of red brick.\n',
    'The garden has a long\nstone wall of red brick.\n',
    'The large garden has a\nlong wall of red brick.\n',
    'The large garden has a long\nstone wall of red brick.\n',
  ],
  ['one line anew as several', '<p>one</p>\n', '<p>ONE</p>\n', '<p>\n  two\n</p>\n', '<p>ONE</p>\n'],
])('a text whose words stay takes in what the other side has changed: %s', (_, before, kept, other, expected) => {
  const changes = changesApart(before, kept, other);
  expect(changes.apply(Text.of(kept.split('\n'))).toString()).toBe(expected);
});
