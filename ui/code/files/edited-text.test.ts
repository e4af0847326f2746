import { ChangeSet, Text } from '@codemirror/state';
import { expect, test } from 'vitest';
import { applyEdits, changeSetBetween, editorText, shareLine, textChanges } from './edited-text';

const change = (from: number, to: number, insert = '') => ({ from, to, insert });

test.each<[string, string, { from: number; to: number; insert: string }, string]>([
  ['one kind of line end', 'a\nb\nc', change(2, 3, 'x\ny'), 'a\nx\ny\nc'],
  ['another kind and a byte order mark', '\ufeffa\r\nb\r\nc', change(2, 3, 'x\ny'), '\ufeffa\r\nx\r\ny\r\nc'],
  ['mixed ones', 'a\nb\r\nc\rd', change(4, 4, '!\n'), 'a\nb\r\n!\r\nc\rd'],
  ['a removed line end', 'a\r\nb\r\nc', change(1, 2), 'ab\r\nc'],
  ['the very end', 'a\r\n', change(2, 2, 'b'), 'a\r\nb'],
  ['line ends that come to meet', 'a\rb\nc', change(2, 3), 'a\n\nc'],
])('edits leave the rest of the file as it is: %s', (_, disk, edit, expected) => {
  const text = applyEdits(disk, ChangeSet.of(edit, editorText(disk).length));
  expect(text).toBe(expected);
  const edited = ChangeSet.of(edit, editorText(disk).length).apply(Text.of(editorText(disk).split('\n')));
  expect(editorText(text)).toBe(edited.toString());
});

test('changes in several places leave what lies between them alone', () => {
  const lines = Array.from({ length: 50 }, (_, at) => `line ${at}\n`);
  const before = lines.join('');
  const after = lines.with(3, 'three\n').with(40, 'forty\n').toSpliced(20, 2, 'new\n').join('');
  const changes = textChanges(before, after);
  expect(changes).toHaveLength(3);
  expect(
    changeSetBetween(before, after)
      .apply(Text.of(before.split('\n')))
      .toString(),
  ).toBe(after);
});

test('any two texts become each other', () => {
  let seed = 7;
  const random = (below: number) => {
    seed = (seed * 48_271) % 2_147_483_647;
    return seed % below;
  };
  const text = () =>
    Array.from({ length: random(12) }, () => ['a\n', 'b\n', 'c', '\n', '😀', '😁\n'][random(6)]).join('');
  for (let round = 0; round < 2000; round += 1) {
    const [before, after] = [text(), text()];
    const made = changeSetBetween(before, after).apply(Text.of(before.split('\n')));
    expect(made.toString()).toBe(after);
  }
});

test.each([
  ['other lines', 'One\ntwo\nthree', 'one\ntwo\nthree!', false],
  ['lines next to each other', 'one!\ntwo\nthree', 'one\ntwo!\nthree', false],
  ['the same line', 'One\ntwo\nthree', 'one!\ntwo\nthree', true],
  ['a line that the other side took away', 'one\ntwo!\nthree', 'one\nthree', true],
  ['lines that the other side joined', 'one\ntwo!\nthree', 'onetwo\nthree', true],
])('two sides that change %s', (_, mine, theirs, expected) => {
  const before = 'one\ntwo\nthree';
  const [one, other] = [changeSetBetween(before, mine), changeSetBetween(before, theirs)];
  expect([shareLine(before, one, other), shareLine(before, other, one)]).toEqual([expected, expected]);
});
