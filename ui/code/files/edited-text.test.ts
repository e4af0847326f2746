import { ChangeSet, EditorState, Text } from '@codemirror/state';
import { expect, test } from 'vitest';
import { applyEdits, changeSetBetween, editorText, takeIn } from './edited-text';
import { textChanges } from './text-changes';

const change = (from: number, to: number, insert = '') => ({ from, to, insert });

test.each<[string, string, { from: number; to: number; insert: string }, string]>([
  ['one kind of line end', 'a\nb\nc', change(2, 3, 'x\ny'), 'a\nx\ny\nc'],
  ['another kind and a byte order mark', '\ufeffa\r\nb\r\nc', change(2, 3, 'x\ny'), '\ufeffa\r\nx\r\ny\r\nc'],
  ['mixed ones', 'a\nb\r\nc\rd', change(4, 4, '!\n'), 'a\nb\r\n!\r\nc\rd'],
  ['a removed line end', 'a\r\nb\r\nc', change(1, 2), 'ab\r\nc'],
  ['the very end', 'a\r\n', change(2, 2, 'b'), 'a\r\nb'],
  ['a pasted byte order mark', 'a', change(0, 0, '\ufeff'), '\ufeff\ufeffa'],
  ['line ends that come to meet', 'a\r\rb\nc', change(3, 4), 'a\r\r\n\nc'],
])('edits leave the rest of the file as it is: %s', (_, disk, edit, expected) => {
  const text = applyEdits(disk, ChangeSet.of(edit, editorText(disk).length));
  expect(text).toBe(expected);
  const edited = ChangeSet.of(edit, editorText(disk).length).apply(Text.of(editorText(disk).split('\n')));
  expect(editorText(text)).toBe(edited.toString());
});

test.each([0, 50_000])(
  'changes in several places leave what lies between them alone, also in long lines: %s',
  (length) => {
    const lines = Array.from({ length: 50 }, (_, at) => `line ${at}${'.'.repeat(length)}\n`);
    const before = lines.join('');
    const after = lines.with(3, 'three\n').with(40, 'forty\n').toSpliced(20, 1, 'new\n').join('');
    const changes = textChanges(before, after);
    expect(changes).toHaveLength(3);
    expect(
      changeSetBetween(before, after)
        .apply(Text.of(before.split('\n')))
        .toString(),
    ).toBe(after);
  },
);

const CONCERTS = `<li>6 March, 18:00 St. Anna church, free entry</li>
<li>12 June, 19:30 Town hall, free entry</li>
<li>5 December, 18:00 St. Anna church^, free entry</li>
`;
const REPEATED = '- free entry\n'.repeat(3);

test.each<[string, string, string]>([
  ['lines around it', CONCERTS, CONCERTS.replaceAll('free entry', 'admission free')],
  [
    'lines around it, one more and one less',
    CONCERTS,
    `<li>1 May, 18:00 St. Anna church, free</li>
<li>6 March, 18:00 St. Anna church, free</li>
<li>5 December, 18:00 St. Anna church^, free</li>
`,
  ],
  [
    'two places in its line',
    CONCERTS,
    CONCERTS.replace('5 December, 18:00', '6 December, 18:30').replace(/entry(?=.*\n$)/, ''),
  ],
  [
    'lines that are all the same',
    `${REPEATED}- free^ entry\n${REPEATED}`,
    `${REPEATED}- free^ of charge\n${REPEATED}`.replaceAll('entry', 'of charge'),
  ],
  ['its own words', 'one\nbefore a wo^rd after\nlast', 'One\nbefore a ^thing after it\nLast'],
  ['a line like it, put before it', 'a\n- ^b\n', 'a\n- new\n- ^b\n'],
  ['the next line, and put one like its own before it', '- ^b\n- c\n', '- new\n- ^b\n- d\n'],
  ['its own line, and put one like it after that', '- a^, free\n', '- a^, 3 €\n- a, 3 €\n'],
  ['a line put before the one that it begins', 'a\n^b\n', 'a\nnew\n^b\n'],
  ['where lines end', '<ul><li>one</li><li>t^wo</li></ul>', '<ul>\n  <li>one</li>\n  <li>t^wo</li>\n</ul>'],
  [
    'its paragraph, and make two of it',
    'The garden has a long wall. Roses gro^w there in June.\n',
    'The garden has a wall.\n\nRed roses gro^w there in June.\n',
  ],
  ['what is around selected words', 'One ^two three^ four\n', 'one, ^two three^, 4\n'],
  ['what is selected', 'one t^w^o three\n', 'one ^new three\n'],
])('who writes goes on at the same words when others change %s', (_, before, after) => {
  const [doc, next] = [before.replaceAll('^', ''), after.replaceAll('^', '')];
  const anchor = before.indexOf('^');
  const state = EditorState.create({ doc, selection: { anchor, head: Math.max(anchor, before.lastIndexOf('^') - 1) } });
  const { main } = state.update(takeIn(state, changeSetBetween(doc, next))).state.selection;
  const marked = main.empty ? next : `${next.slice(0, main.to)}^${next.slice(main.to)}`;
  expect(`${marked.slice(0, main.from)}^${marked.slice(main.from)}`).toBe(after);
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
