import { ChangeSet } from '@codemirror/state';
import { changedLines } from './added-lines';
import { toChangeSet } from './edited-text';
import { splitWords, type TextChange, textChanges, wordChanges } from './text-changes';

/** Between two changes: a line end, or a whole word. */
const APART = /\n|[^\p{L}\p{M}\p{N}_][\p{L}\p{M}\p{N}_]+[^\p{L}\p{M}\p{N}_]/u;

/** Whether two sides changed the same words of a text, or words next to each other. */
export function meet(text: string, one: ChangeSet, other: ChangeSet): boolean {
  const ranges: { side: 0 | 1; from: number; to: number }[] = [];
  one.iterChangedRanges((from, to) => void ranges.push({ side: 0, from, to }), true);
  other.iterChangedRanges((from, to) => void ranges.push({ side: 1, from, to }), true);
  const ends: [number?, number?] = [];
  return ranges
    .toSorted((a, b) => a.from - b.from)
    .some(({ side, from, to }) => {
      const before = ends[1 - side];
      ends[side] = to;
      return before !== undefined && !APART.test(text.slice(before, from));
    });
}

/**
 * What `other` changed, for the text `kept`, in which words that both have changed stay as they are. Lines that
 * were only added come in wherever they stand.
 */
export function changesApart(before: string, kept: string, other: string): ChangeSet {
  // Where nothing was changed, it isn't known what both began with.
  if (kept === before) return ChangeSet.empty(kept.length);
  const owns = textChanges(before, kept);
  const own = toChangeSet(before, owns);
  const known = new Map(
    changedLines(before, kept).flatMap(({ from, to, insert }) => (from === to ? [[from, insert]] : [])),
  );
  let passed = 0;
  const isApart = (change: TextChange) => {
    while ((owns[passed]?.from ?? Infinity) <= change.from) passed += 1;
    // Only those before and after it can meet it.
    const near = owns.slice(Math.max(0, passed - 1), passed + 1);
    return !meet(before, toChangeSet(before, near), toChangeSet(before, [change]));
  };
  const lines = changedLines(before, other).map((line) => ({ ...line, words: changedWords(before, line) }));
  const taken = withoutMoved(
    before,
    lines.flatMap(({ words }) => words),
    isApart,
  );
  const changes = lines.flatMap(({ from, to, insert, words }): TextChange[] => {
    if (from < to) {
      const apart = words.filter((change) => taken.has(change));
      return apart.map((each) => ({ ...each, from: own.mapPos(each.from), to: own.mapPos(each.to) }));
    }
    const added = withoutKnown(insert, known.get(from) ?? '');
    if (added === '') return [];
    const start = kept.slice(0, own.mapPos(from, 1)).lastIndexOf('\n') + 1;
    return [linesAt(kept, from === before.length ? kept.length : start, added)];
  });
  return toChangeSet(kept, changes);
}

/** Those that are apart, except where the other side moved words to a place that is left out: they would be gone. */
function withoutMoved(text: string, changes: readonly TextChange[], isApart: (change: TextChange) => boolean) {
  const taken = new Set(changes.filter(isApart));
  const [words, repeated] = [new Set<string>(), new Set<string>()];
  for (const word of splitWords(text)) (words.has(word) ? repeated : words).add(word);
  let left = changes.filter((change) => !taken.has(change));
  while (left.length > 0) {
    const elsewhere = new Set(left.flatMap(({ insert }) => splitWords(insert)));
    const isMoved = (word: string) => elsewhere.has(word) && !repeated.has(word);
    left = [...taken].filter(({ from, to }) => splitWords(text.slice(from, to)).some(isMoved));
    for (const change of left) taken.delete(change);
  }
  return taken;
}

/** Of a line, or of several that are more or fewer now: these belong together. Lines that were added have none. */
function changedWords(text: string, { from, to, insert }: TextChange): TextChange[] {
  if (from === to) return [];
  const old = text.slice(from, to);
  if (insert === '' || old.slice(0, -1).includes('\n')) return [{ from, to, insert }];
  const changes = wordChanges(old.replace(/\n$/, ''), insert.replace(/\n$/, ''));
  return changes.map((change) => ({ ...change, from: from + change.from, to: from + change.to }));
}

/** Both sides may have added the same lines, and one of them have gone on below. */
function withoutKnown(lines: string, known: string): string {
  const closed = (text: string) => (text === '' || text.endsWith('\n') ? text : `${text}\n`);
  if (closed(known).startsWith(closed(lines))) return '';
  return closed(lines).startsWith(closed(known)) ? lines.slice(closed(known).length) : lines;
}

/** Whole lines stay whole where others stand around them now. */
function linesAt(text: string, at: number, lines: string): TextChange {
  const start = at > 0 && text[at - 1] !== '\n' ? '\n' : '';
  const end = at < text.length && !lines.endsWith('\n') ? '\n' : '';
  return { from: at, to: at, insert: start + lines + end };
}
