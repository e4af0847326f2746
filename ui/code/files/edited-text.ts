import { ChangeSet, EditorSelection, type EditorState, Text, type TransactionSpec } from '@codemirror/state';
import { type TextChange, textChanges } from './text-changes';

const BYTE_ORDER_MARK = '\ufeff';
const LINE_END = /\r\n?|\n/;

/** A file's text as an editor has it: one kind of line end, no byte order mark. */
export function editorText(disk: string): string {
  const text = disk.startsWith(BYTE_ORDER_MARK) ? disk.slice(1) : disk;
  return text.includes('\r') ? text.replace(/\r\n?/g, '\n') : text;
}

/**
 * The file's text with an editor's changes. The editor knows one kind of line end and no
 * byte order mark, so its own text would change the whole file: what nobody edited stays as it is.
 */
export function applyEdits(disk: string, changes: ChangeSet): string {
  const start = disk.startsWith(BYTE_ORDER_MARK) ? 1 : 0;
  const hasReturns = disk.includes('\r');
  const pieces: string[] = [disk.slice(0, start)];
  /** The same place in both texts, up to which the way was walked. */
  let place = { disk: start, editor: 0 };
  let lineEnd = LINE_END.exec(disk)?.[0] ?? '\n';
  const walkTo = (editor: number): number => {
    if (!hasReturns) return start + editor;
    let { disk: at, editor: passed } = place;
    while (passed < editor) {
      const next = disk.indexOf('\r', at);
      const step = Math.min(editor - passed, next < 0 ? Infinity : next - at);
      at += step;
      passed += step;
      if (passed === editor) break;
      // Two characters of the file are one line end of the editor.
      lineEnd = disk[at + 1] === '\n' ? '\r\n' : '\r';
      at += lineEnd.length;
      passed += 1;
    }
    place = { disk: at, editor: passed };
    return at;
  };
  const add = (piece: string) => {
    // Two line ends that meet would count as one.
    if (piece.startsWith('\n') && pieces.at(-1)?.endsWith('\r')) pieces.push('\n');
    if (piece !== '') pieces.push(piece);
  };
  let done = start;
  changes.iterChanges((fromA, toA, _fromB, _toB, inserted) => {
    const from = walkTo(fromA);
    add(disk.slice(done, from));
    add(inserted.toString().replaceAll('\n', lineEnd));
    done = walkTo(toA);
  }, true);
  add(disk.slice(done));
  const text = pieces.join('');
  // A mark that was pasted is one of the editor's characters, and would else be taken for the file's.
  return start === 0 && text.startsWith(BYTE_ORDER_MARK) ? BYTE_ORDER_MARK + text : text;
}

export function applyChanges(text: string, changes: readonly TextChange[]): string {
  const starts = [0, ...changes.map(({ to }) => to)];
  const pieces = changes.map(({ from, insert }, at) => text.slice(starts[at], from) + insert);
  return pieces.join('') + text.slice(starts.at(-1));
}

/** The changes between two texts as an editor takes them. */
export function changeSetBetween(before: string, after: string): ChangeSet {
  return toChangeSet(before, textChanges(before, after));
}

/** What others changed, for an editor whose user goes on at the same words. */
export function takeIn({ doc, selection }: EditorState, changes: ChangeSet): TransactionSpec {
  const ranges = selection.ranges.map((range) => {
    // When a line is put before this one, the cursor would stand in that.
    const isAtStart = doc.length > 0 && doc.lineAt(range.head).from === range.head;
    const now = range.map(changes, isAtStart ? 1 : -1);
    // Of a selection whose words are gone the ends come out the wrong way round.
    return now.from <= now.to ? now : EditorSelection.cursor(now.to);
  });
  const now = EditorSelection.create(ranges, selection.mainIndex);
  // A selection that is set closes the list of suggestions.
  return now.eq(selection.map(changes)) ? { changes } : { changes, selection: now };
}

export function toChangeSet(text: string, changes: readonly TextChange[]): ChangeSet {
  const parts = changes.map(({ from, to, insert }) => ({ from, to, insert: Text.of(insert.split('\n')) }));
  return ChangeSet.of(parts, text.length);
}
