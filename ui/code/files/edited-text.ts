import { ChangeSet, Text } from '@codemirror/state';

/** In the offsets of the text before all changes. */
export interface TextChange {
  from: number;
  to: number;
  insert: string;
}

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
    const last = pieces.at(-1);
    // Two line ends that meet would count as one.
    if (piece.startsWith('\n') && last?.endsWith('\r')) pieces[pieces.length - 1] = `${last.slice(0, -1)}\n`;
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
  return pieces.join('');
}

/** Beyond this the lines of what differs are no longer compared one by one. */
const MOST_COMPARED = 2_000_000;

/** Few and small changes that make one text of the other, so that places in what stays are kept. */
export function textChanges(before: string, after: string): TextChange[] {
  const changes: TextChange[] = [];
  compare(before, after, 0, changes);
  return changes;
}

function compare(before: string, after: string, offset: number, changes: TextChange[]) {
  const most = Math.min(before.length, after.length);
  let start = 0;
  while (start < most && before.charCodeAt(start) === after.charCodeAt(start)) start += 1;
  let end = 0;
  while (
    end < most - start &&
    before.charCodeAt(before.length - 1 - end) === after.charCodeAt(after.length - 1 - end)
  ) {
    end += 1;
  }
  if (start === before.length && start === after.length) return;
  // Whole characters only: half of one can't be shown.
  if (start > 0 && isHighSurrogate(before.charCodeAt(start - 1))) start -= 1;
  if (end > 0 && isLowSurrogate(before.charCodeAt(before.length - end))) end -= 1;
  const [old, next] = [before.slice(start, before.length - end), after.slice(start, after.length - end)];
  const shared = old.length + next.length > MOST_COMPARED ? [] : sharedLines(old, next);
  if (shared.length === 0) {
    changes.push({ from: offset + start, to: offset + start + old.length, insert: next });
    return;
  }
  let [oldFrom, nextFrom] = [0, 0];
  for (const { inOld, inNext, length } of [...shared, { inOld: old.length, inNext: next.length, length: 0 }]) {
    compare(old.slice(oldFrom, inOld), next.slice(nextFrom, inNext), offset + start + oldFrom, changes);
    [oldFrom, nextFrom] = [inOld + length, inNext + length];
  }
}

const isHighSurrogate = (code: number) => code >= 0xd800 && code < 0xdc00;
const isLowSurrogate = (code: number) => code >= 0xdc00 && code < 0xe000;

interface SharedLine {
  inOld: number;
  inNext: number;
  length: number;
}

/** Lines that stand exactly once in both texts, in the same order: what surely stayed. */
function sharedLines(old: string, next: string): SharedLine[] {
  const [inOld, inNext] = [singleLines(old), singleLines(next)];
  const both: SharedLine[] = [];
  for (const [line, at] of inNext) {
    const older = inOld.get(line);
    if (at >= 0 && older !== undefined && older >= 0) both.push({ inOld: older, inNext: at, length: line.length });
  }
  return longestRise(both);
}

/** Where each whole line begins; -1 for one that comes again. The cut ends of the text don't count. */
function singleLines(text: string): Map<string, number> {
  const lines = new Map<string, number>();
  let from = text.indexOf('\n') + 1;
  while (from > 0 && from < text.length) {
    const end = text.indexOf('\n', from) + 1;
    if (end === 0) break;
    const line = text.slice(from, end);
    lines.set(line, lines.has(line) ? -1 : from);
    from = end;
  }
  return lines;
}

/** The most lines that follow each other in both texts. */
function longestRise(lines: readonly SharedLine[]): SharedLine[] {
  const ends: number[] = [];
  const previous: number[] = [];
  const oldAt = (at: number | undefined) => lines[at ?? -1]?.inOld ?? -1;
  lines.forEach(({ inOld }, at) => {
    let [low, high] = [0, ends.length];
    while (low < high) {
      const middle = (low + high) >> 1;
      if (oldAt(ends[middle]) < inOld) low = middle + 1;
      else high = middle;
    }
    previous[at] = ends[low - 1] ?? -1;
    ends[low] = at;
  });
  const rise: SharedLine[] = [];
  for (let at = ends.at(-1) ?? -1; at >= 0; at = previous[at] ?? -1) {
    const line = lines[at];
    if (line) rise.push(line);
  }
  return rise.reverse();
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

/** The same, but for the lines that `own` changes too. */
export function changesApart(before: string, after: string, own: ChangeSet): ChangeSet {
  const changes = textChanges(before, after);
  return toChangeSet(
    before,
    changes.filter((change) => !shareLine(before, own, toChangeSet(before, [change]))),
  );
}

function toChangeSet(text: string, changes: readonly TextChange[]): ChangeSet {
  const parts = changes.map(({ from, to, insert }) => ({ from, to, insert: Text.of(insert.split('\n')) }));
  return ChangeSet.of(parts, text.length);
}

/** Whether two sides changed the same line of a text, or took away the line end between theirs. */
export function shareLine(text: string, one: ChangeSet, other: ChangeSet): boolean {
  const ranges: { side: 0 | 1; from: number; to: number }[] = [];
  one.iterChangedRanges((from, to) => void ranges.push({ side: 0, from, to }), true);
  other.iterChangedRanges((from, to) => void ranges.push({ side: 1, from, to }), true);
  const ends: [number?, number?] = [];
  return ranges
    .toSorted((a, b) => a.from - b.from)
    .some(({ side, from, to }) => {
      const before = ends[1 - side];
      ends[side] = to;
      return before !== undefined && !text.slice(before, from).includes('\n');
    });
}
