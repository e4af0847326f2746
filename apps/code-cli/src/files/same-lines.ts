import { type Hunk, hunksBetween, splitLines } from '@varnok/desktop/shared/hunks';

/* Tells which lines of two texts are the same line, with other words in it. */

export const wordsOf = (line: string): ReadonlySet<string> => new Set(line.match(/[^ \t\r\n]+/g));

/** Whether a line keeps half of its words at least, or nearly all when somebody has gone on writing in it. */
function isSame(old: ReadonlySet<string>, now: ReadonlySet<string>): boolean {
  const [few, many] = old.size < now.size ? [old, now] : [now, old];
  let kept = 0;
  for (const word of few) if (many.has(word)) kept++;
  return 2 * kept >= many.size || (kept > 0 && 4 * kept >= 3 * few.size);
}
export const isSameLine = (old: string, now: string) => isSame(wordsOf(old), wordsOf(now));

/** In which lines each word stands. */
function placesOf(lines: readonly ReadonlySet<string>[]): Map<string, string> {
  const places = new Map<string, string>();
  for (const [at, line] of lines.entries()) {
    for (const word of line) places.set(word, `${places.get(word) ?? ''} ${at}`);
  }
  return places;
}

/** Whether lines were changed one for one, and none of their words went to another line. */
function areOneForOne(old: readonly ReadonlySet<string>[], now: readonly ReadonlySet<string>[]): boolean {
  if (old.length !== now.length) return false;
  const [places, others] = [placesOf(old), placesOf(now)];
  if ([...places].some(([word, lines]) => (others.get(word) ?? lines) !== lines)) return false;
  return old.every((line, at) => isSame(line, now[at] ?? new Set()));
}

/** With more pairs of lines than this, looking at each takes too long. */
const MAX_PAIRS = 10_000;

/** Which of these old lines is which of the new ones, by their places. Lines that may be several are none. */
function sameLines(old: readonly string[], now: readonly string[]): (readonly [number, number])[] {
  const [before, after] = [old.map(wordsOf), now.map(wordsOf)];
  if (areOneForOne(before, after)) return old.map((_, at) => [at, at]);
  if (old.length * now.length > MAX_PAIRS) return [];
  const all = before.flatMap((line, at) =>
    after.flatMap((next, place) =>
      line.size > 0 && next.size > 0 && isSame(line, next) ? [[at, place] as const] : [],
    ),
  );
  const pairs = all.filter(([at, place]) => all.every((pair) => (pair[0] === at) === (pair[1] === place)));
  // Else some have moved.
  return pairs.every(([, place], at) => place >= (pairs[at - 1]?.[1] ?? 0)) ? pairs : [];
}

/**
 * Where what is new or gone stands as far down as it may, such as a paragraph between empty lines: the
 * same change is then in the same place, whatever else has changed.
 */
function movedDown(old: readonly string[], now: readonly string[], hunks: readonly Hunk[]): Hunk[] {
  let end = old.length;
  const moved = hunks.toReversed().map(({ oldFrom, oldTo, newFrom, newTo }) => {
    let by = 0;
    const [lines, from, to] = oldFrom === oldTo ? [now, newFrom, newTo] : [old, oldFrom, oldTo];
    const isAlone = oldFrom === oldTo || newFrom === newTo;
    while (isAlone && oldTo + by < end && lines[from + by] === lines[to + by]) by++;
    end = oldFrom + by;
    return { oldFrom: oldFrom + by, oldTo: oldTo + by, newFrom: newFrom + by, newTo: newTo + by };
  });
  return moved.reverse();
}

export const compareWords = (old: readonly string[], now: readonly string[]): Hunk[] =>
  movedDown(old, now, hunksBetween(old, now));

/** Like `hunksBetween`, but each line that has only got other words is a change of its own. */
export function compareEachLine(old: readonly string[], now: readonly string[]): Hunk[] {
  const groups: Hunk[][] = [];
  for (const hunk of hunksBetween(old, now)) {
    const last = groups.at(-1);
    // An empty line says nothing of what belongs where.
    if (last && areEmpty(old.slice(last.at(-1)?.oldTo, hunk.oldFrom))) last.push(hunk);
    else groups.push([hunk]);
  }
  const hunks = groups.flatMap((group) => {
    let { oldFrom: x = 0, newFrom: y = 0 } = group[0] ?? {};
    const { oldTo = 0, newTo = 0 } = group.at(-1) ?? {};
    const pairs = sameLines(old.slice(x, oldTo), now.slice(y, newTo)).map(([a, b]) => [x + a, y + b] as const);
    if (pairs.length === 0) return group;
    const parts: Hunk[] = [];
    for (const [a, b] of [...pairs, [oldTo, newTo] as const]) {
      for (const { oldFrom, oldTo: to, newFrom, newTo: end } of hunksBetween(old.slice(x, a), now.slice(y, b))) {
        parts.push({ oldFrom: x + oldFrom, oldTo: x + to, newFrom: y + newFrom, newTo: y + end });
      }
      if (a < oldTo && old[a] !== now[b]) parts.push({ oldFrom: a, oldTo: a + 1, newFrom: b, newTo: b + 1 });
      [x, y] = [a + 1, b + 1];
    }
    return parts;
  });
  return movedDown(old, now, hunks);
}

export const areEmpty = (lines: readonly string[]) => lines.every((line) => /^[ \t\r\n]*$/.test(line));

/** Where lines of one text, counted from 1, stand in another version of it. */
export function linesIn(other: string, text: string, lines: readonly number[]): number[] {
  const hunks = compareEachLine(splitLines(text), splitLines(other));
  return lines.map((line) => {
    const above = hunks.findLast(({ oldFrom }) => oldFrom < line);
    if (!above) return line;
    const { oldTo, newFrom, newTo } = above;
    return oldTo < line ? line - oldTo + newTo : Math.max(1, Math.min(newFrom + 1, newTo));
  });
}
