import { sameEnds, splitLines } from '@varnok/desktop/shared/hunks';
import { lineChanges, type TextChange } from './text-changes';

/** Pairs of lines, for a text that is nearly all new. */
const MOST_COMPARED = 1_000_000;

/** The lines that differ, each with what it is now, and those that were added between them. */
export function changedLines(before: string, after: string): TextChange[] {
  return lineChanges(before, after).flatMap((change) => {
    const [olds, nows] = [splitLines(before.slice(change.from, change.to)), splitLines(change.insert)];
    const places = placesOf(olds, nows);
    if (!places) return [change];
    const lines: TextChange[] = [];
    const added: TextChange[] = [];
    let [from, done] = [change.from, 0];
    const addUpTo = (place: number) => {
      if (place > done) added.push({ from, to: from, insert: nows.slice(done, place).join('') });
    };
    for (const [at, old] of olds.entries()) {
      const place = places[at] ?? 0;
      addUpTo(place);
      lines.push({ from, to: from + old.length, insert: nows[place] ?? '' });
      from += old.length;
      done = place + 1;
    }
    addUpTo(nows.length);
    const isApart = canStandAlone(added.map(({ insert }) => insert).join(''), olds);
    return isApart ? [...lines, ...added].toSorted((a, b) => a.from - b.from || a.to - b.to) : [change];
  });
}

/** Where the old lines stand now, changed but most like themselves; undefined when some are gone. */
function placesOf(olds: readonly string[], nows: readonly string[]): number[] | undefined {
  if (olds.length === nows.length) return [...olds.keys()];
  if (olds.length === 0 || olds.length > nows.length || olds.length * nows.length > MOST_COMPARED) return undefined;
  const [one, other] = [olds, nows].map((lines) => lines.map((line) => `${line.trim()}\n`));
  const sums = [new Uint32Array(nows.length + 1)];
  const sum = (old: number, now: number) => sums[old]?.[now] ?? 0;
  for (const [at, line] of (one ?? []).entries()) {
    const row = new Uint32Array(nows.length + 1);
    sums.push(row);
    for (let now = at; now < nows.length; now++) {
      const next = other?.[now] ?? '';
      const { start, end } = sameEnds(line, next);
      const likeness = start + end + (line === next ? 1 : 0);
      row[now + 1] = Math.max(now > at ? (row[now] ?? 0) : 0, sum(at, now) + likeness);
    }
  }
  const places: number[] = [];
  for (let [old, now] = [olds.length, nows.length]; old > 0; now--) {
    if (now > old && sum(old, now) === sum(old, now - 1)) continue;
    places.unshift(now - 1);
    old--;
  }
  return places;
}

const PAIRS = [
  [/\(/, /\)/],
  [/\[/, /\]/],
  [/\{/, /\}/],
  [/<\w/, /<\/|\/>/],
] as const;

/** Lines that only end what the old ones begin belong to these, and so do the pieces of a line that was broken. */
function canStandAlone(lines: string, olds: readonly string[]): boolean {
  const isPiece = (line: string) => olds.some((old) => old.includes(line.trim()));
  if (lines.trim() !== '' && lines.split('\n').every(isPiece)) return false;
  return PAIRS.every(([open, close]) => lines.split(open).length === lines.split(close).length);
}
