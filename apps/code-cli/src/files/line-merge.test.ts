import { expect, test } from 'vitest';
import { mergeChange } from './line-merge';

const lines = (words: string) => words.replaceAll(' ', '\n');

test.each([
  ['a change elsewhere stays', 'a b c d e ', 'a b c d E ', 'A1 A2 b c d e ', 'A1 A2 b c d E '],
  ['several changes', '1 2 3 4 5 6 7 ', '1 3 4 5 6 7 8 ', '1 2 3 4 4b 5 6 7 ', '1 3 4 4b 5 6 7 8 '],
  ['what is there already', '1 2 3 4 5 ', '1 3 4 4b 5 ', '1 3 4 4b 5 6 ', '1 3 4 4b 5 6 '],
  ['the same lines conflict', 'a b c ', 'a X c ', 'a Y c ', undefined],
  ['lines next to each other', 'a b c d ', 'a X c D ', 'a b Y d ', 'a X Y D '],
  ['a line that comes back above a changed one', 'a c ', 'a b c ', 'a C ', 'a b C '],
  ['lines below the last one, which has no line end', 'a B', 'a b', 'a B c d', 'a b c d'],
  ['a line below the last one, which loses its line end', 'a B ', 'a b', 'a B c ', 'a b c '],
  ['two lines in the same place conflict', 'a c ', 'a X c ', 'a Y c ', undefined],
  ['the same line, and a change of the next one', 'a c ', 'a X c ', 'a X C ', 'a X C '],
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
  const { text, unclear } = mergeChange(lines(base), lines(theirs), lines(mine));
  expect(unclear.length > 0 ? undefined : text).toBe(merged && lines(merged));
});

/** All that isn't ASCII comes as several characters, one a byte. */
test.each([
  ['a word beside', '{anzahl} Besucher', '{count} Besucher', '{anzahl} GÃ¤ste', '{count} GÃ¤ste'],
  ['several words', 'it has 12 red doors', 'it has 10 big doors', 'now it has 12 red doors', 'now it has 10 big doors'],
  ['one of many lines', 'a {n} cat|b {n} dog', 'a {m} cat|b {m} dog', 'a {n} cat|b {n} pet', 'a {m} cat|b {m} pet'],
  [
    'a line that may have moved',
    'b is {n} old|c is {n} old',
    'a is {m} old|b is {m} old',
    'b is {n} big|c is {n} old',
    undefined,
  ],
  ['the same word', 'the limit is 12', 'the limit is 10', 'the limit is 11', undefined],
  ['the very same change', 'the limit is 12', 'the limit is 10', 'the limit is 10', 'the limit is 10'],
  [
    'a line written on',
    'old Quill took a',
    'old Quil took a',
    'old Quil took a bow and went off|So',
    'old Quil took a bow and went off|So',
  ],
  [
    'a paragraph that one side has kept, and changed all around',
    'one two three||five six seven',
    'one two three||four and more||five six seven',
    'one two nine||four and more||five six eight',
    'one two nine||four and more||five six eight',
  ],
  ['a blank at its end', 'the limit is 12', 'the limit is 10', 'the limit is 12 ', 'the limit is 10 '],
  ['a blank in lines that go', 'old|new|newer', 'old', 'old|new |newer', 'old'],
  ['parts of a number', 'it costs 12 500 in all', 'it costs 10 500 in all', 'it costs 12 900 in all', undefined],
  ['code without blanks', 'return area(12,height);', 'return area(10,height);', 'return area(12,width);', undefined],
  ['an operand and its sign', 'x = a - b', 'x = a + b', 'x = a - c', undefined],
  ['a word among repeated ones', 'f( a , a , a )', 'f( a , a )', 'f( b , a , a )', undefined],
  ['most of a line', 'look at the cat', 'burn the house', 'look at a cat', undefined],
])('merging within lines: %s', (_, base, theirs, mine, merged) => {
  const text = (line: string) => `first\n${line.replaceAll('|', '\n')}\nlast\n`;
  const unclear = merged ? [] : [2];
  expect(mergeChange(text(base), text(theirs), text(mine))).toEqual({ text: text(merged ?? mine), unclear });
});

test('a line may be as long as those of minified files', () => {
  const code = Array.from({ length: 100_000 }, (_, at) => `a${at}=b; `).join('');
  expect(mergeChange(`${code}agent()`, code, `/*mine*/ ${code}agent()`)).toEqual({
    text: `/*mine*/ ${code}`,
    unclear: [],
  });
});

test('where nobody can tell what belongs there, a text stays as it is, and only there', () => {
  const [base, theirs, mine] = ['A b C d E ', 'a b c d e ', 'Z A b X d E '].map(lines);
  expect(mergeChange(base ?? '', theirs ?? '', mine ?? '')).toEqual({ text: lines('Z a b X d e '), unclear: [4] });
});

test('of an agent’s change that is taken back nothing is left, and of the user’s since then nothing is lost', () => {
  let [seed, made] = [11, 0];
  const random = (below: number) => {
    seed = (seed * 48_271) % 2_147_483_647;
    return seed % below;
  };
  const line = (who = 'old') =>
    Array.from({ length: random(12) }, () => (random(3) ? 'a the and fox'.split(' ')[random(4)] : `${who}${made++}`));
  const edit = (text: readonly (string | undefined)[][], who: string) => {
    const edited = text.map((words) => [...words]);
    for (let count = random(3); count >= 0; count--) {
      const [at, fresh] = [random(edited.length), `${who}${made++}`];
      if (random(3) === 0) edited.splice(at, 1, ...[[fresh, ...line(who)], edited[at] ?? []].slice(random(2)));
      else edited[at]?.splice(random(12), random(2), fresh);
    }
    return edited;
  };
  const wordsIn = (text: string) => (text.match(/\w+\d+/g) ?? []).sort();
  for (let round = 0; round < 3000; round++) {
    const old = Array.from({ length: 3 + random(9) }, () => line());
    const byAgent = edit(old, 'agent');
    const [before, after, now] = [old, byAgent, edit(byAgent, 'user')].map((text) =>
      text.map((words) => `${words.join(' ')}\n`).join(''),
    ) as [string, string, string];
    const { text, unclear } = mergeChange(after, before, now);
    const isGone = (word: string) => after.includes(word) && !now.includes(word);
    const expected = [...wordsIn(before), ...(now.match(/user\d+/g) ?? [])].filter((word) => !isGone(word));
    if (unclear.length === 0) expect(wordsIn(text)).toEqual(expected.sort());
    else expect(text.match(/user\d+/g) ?? []).toEqual(now.match(/user\d+/g) ?? []);
  }
});
