/** In the offsets of the text before all changes. */
export interface TextChange {
  from: number;
  to: number;
  insert: string;
}

/**
 * Small changes that make one text of the other, so that every place stays at its words. Where those are gone it
 * stays in their line: lines are matched first, and then the words of each.
 */
export function textChanges(before: string, after: string, offset = 0): TextChange[] {
  const same = sameEnds(before, after);
  if (same.start === before.length && same.start === after.length) return [];
  // Whole lines only: a new line often begins as the next one does, and would be put into it.
  const start = before.slice(0, same.start).lastIndexOf('\n') + 1;
  const rest = before.indexOf('\n', before.length - same.end) + 1;
  const end = rest > 0 ? before.length - rest : 0;
  const [old, next] = [before.slice(start, before.length - end), after.slice(start, after.length - end)];
  const place = offset + start;
  const length = old.length + next.length;
  if (length > MOST_TEXT) return changesInHalves(old, next, place);
  const isRewrapped = length <= MOST_IN_LINE && withoutBlanks(old) === withoutBlanks(next);
  // Then words go to other lines, and places go with them.
  return isRewrapped ? changesInLine(old, next, place) : changesBetween(linesOf(old), linesOf(next), LINES, place);
}

/** Parts large texts at lines from the middle of one, if the other has them too, and only once. */
function changesInHalves(old: string, next: string, offset: number): TextChange[] {
  const middle = old.indexOf('\n', old.length / 2);
  const lines = old.slice(middle, middle + 1000);
  const at = next.indexOf(lines);
  if (middle < 0 || at < 0 || next.includes(lines, at + 1)) return [smallestChange(old, next, offset)];
  return [
    ...textChanges(old.slice(0, middle), next.slice(0, at), offset),
    ...textChanges(old.slice(middle), next.slice(at), offset + middle),
  ];
}

/** Characters of both texts together, beyond which they are not compared line by line, or a line word by word. */
const MOST_TEXT = 2_000_000;
const MOST_IN_LINE = 200_000;

const withoutBlanks = (text: string) => text.replace(/\s+/g, '');
const linesOf = (text: string): string[] => text.match(/[^\n]*\n|[^\n]+$/g) ?? [];

/** How many characters two texts share at the beginning, and of the rest at the end. */
const sameEnds = (old: string, next: string) =>
  sameAround(old.length, next.length, (a, b) => old.charCodeAt(a) === next.charCodeAt(b));

function sameAround(old: number, next: number, isSame: (oldAt: number, nextAt: number) => boolean) {
  const most = Math.min(old, next);
  let start = 0;
  while (start < most && isSame(start, start)) start += 1;
  let end = 0;
  while (end < most - start && isSame(old - 1 - end, next - 1 - end)) end += 1;
  return { start, end };
}

/** What texts are compared by: their lines, or the words of a line. */
interface Kind {
  /** How much the one at `oldAt` has in common with the other; 0 when they don't belong together. */
  likeness: (old: readonly string[], next: readonly string[]) => (oldAt: number, nextAt: number) => number;
  /** By what one can be known among many. */
  marks: readonly ((piece: string) => readonly string[])[];
}

/** Halves of characters too. */
const IN_WORD = /[\p{L}\p{M}\p{N}\p{Cs}_]/u;
const isWord = (piece: string) => /[\p{L}\p{N}]/u.test(piece);
/** With all that stands between them. Letters of scripts that have no blanks between words stand alone. */
const piecesOf = (line: string): string[] => line.match(/\p{Lo}\p{M}*|[\p{L}\p{M}\p{N}_]+|\s+|[^]/gu) ?? [];
/** How a line begins tells enough of one that is a whole file. */
const wordsOf = (line: string) => piecesOf(line.slice(0, 500)).filter(isWord);

const LINES: Kind = {
  likeness(old, next) {
    const [olds, nexts] = [old, next].map((lines) => lines.map((line) => new Set(wordsOf(line))));
    return (oldAt, nextAt) => {
      // Also a line without a word of the old one may have taken its place.
      let shared = 1;
      if (old[oldAt] === next[nextAt]) return shared + (old[oldAt]?.length ?? 0);
      const words = nexts?.[nextAt];
      for (const word of olds?.[oldAt] ?? []) if (words?.has(word)) shared += word.length;
      return shared;
    };
  },
  marks: [(line) => [line], wordsOf],
};

const WORDS: Kind = {
  // Blanks and signs are everywhere: they stay where a word beside them does.
  likeness: (old, next) => (oldAt, nextAt) => {
    const word = old[oldAt] ?? '';
    return word === next[nextAt] && isWord(word) ? word.length : 0;
  },
  marks: [(piece) => (isWord(piece) ? [piece] : [])],
};

function changesBetween(old: readonly string[], next: readonly string[], kind: Kind, offset: number): TextChange[] {
  let [oldFrom, nextFrom, place] = [0, 0, offset];
  return [...pairUp(old, next, kind), [old.length, next.length] as const].flatMap(([oldAt, nextAt]) => {
    const changes: TextChange[] = [];
    if (oldFrom < oldAt || nextFrom < nextAt) {
      const gone = old.slice(oldFrom, oldAt).join('');
      const come = next.slice(nextFrom, nextAt).join('');
      if (gone !== come) changes.push(smallestChange(gone, come, place));
      place += gone.length;
    }
    const [piece = '', now = ''] = [old[oldAt], next[nextAt]];
    const within = piece === now ? [] : changesInLine(piece, now, place);
    place += piece.length;
    [oldFrom, nextFrom] = [oldAt + 1, nextAt + 1];
    return [...changes, ...within];
  });
}

/** Of a line that may be a whole file, only what lies between the first and the last change is taken apart. */
function changesInLine(line: string, now: string, offset: number): TextChange[] {
  let { start, end } = sameEnds(line, now);
  while (IN_WORD.test(line[start - 1] ?? '')) start -= 1;
  while (IN_WORD.test(line[line.length - end] ?? '')) end -= 1;
  const [old, next] = [line.slice(start, line.length - end), now.slice(start, now.length - end)];
  if (old.length + next.length > MOST_IN_LINE) return [smallestChange(old, next, offset + start)];
  return changesBetween(piecesOf(old), piecesOf(next), WORDS, offset + start);
}

function smallestChange(gone: string, come: string, offset: number): TextChange {
  let { start, end } = sameEnds(gone, come);
  // Whole characters only: half of one can't be shown.
  if (start > 0 && isHighSurrogate(gone.charCodeAt(start - 1))) start -= 1;
  if (end > 0 && isLowSurrogate(gone.charCodeAt(gone.length - end))) end -= 1;
  return { from: offset + start, to: offset + gone.length - end, insert: come.slice(start, come.length - end) };
}

const isHighSurrogate = (code: number) => code >= 0xd800 && code < 0xdc00;
const isLowSurrogate = (code: number) => code >= 0xdc00 && code < 0xe000;

/** Places of two pieces that belong together. */
type Pair = readonly [old: number, next: number];

/** More are not compared each with each. */
const MOST_COMPARED = 40_000;

function pairUp(old: readonly string[], next: readonly string[], kind: Kind): Pair[] {
  const { start, end } = sameAround(old.length, next.length, (a, b) => old[a] === next[b]);
  const [olds, nexts] = [old.slice(start, old.length - end), next.slice(start, next.length - end)];
  const pairs =
    olds.length * nexts.length > MOST_COMPARED ? surePairs(olds, nexts, kind) : bestPairs(olds, nexts, kind);
  return [
    ...Array.from({ length: start }, (_, at) => [at, at] as const),
    ...pairs.map(([a, b]) => [start + a, start + b] as const),
    ...Array.from({ length: end }, (_, at) => [old.length - end + at, next.length - end + at] as const),
  ];
}

/** Those that have the most in common altogether. */
function bestPairs(old: readonly string[], next: readonly string[], kind: Kind): Pair[] {
  const likeness = kind.likeness(old, next);
  const width = next.length + 1;
  /** What all from here on have in common at best. */
  const best = new Uint32Array((old.length + 1) * width);
  const bestAt = (a: number, b: number) => best[a * width + b] ?? 0;
  for (let a = old.length - 1; a >= 0; a -= 1) {
    for (let b = next.length - 1; b >= 0; b -= 1) {
      const paired = likeness(a, b) + bestAt(a + 1, b + 1);
      best[a * width + b] = Math.max(paired, bestAt(a + 1, b), bestAt(a, b + 1));
    }
  }
  const pairs: Pair[] = [];
  for (let [a, b] = [0, 0]; a < old.length && b < next.length; ) {
    const shared = likeness(a, b);
    if (shared > 0 && bestAt(a, b) === shared + bestAt(a + 1, b + 1)) pairs.push([a++, b++]);
    else if (bestAt(a, b) === bestAt(a + 1, b)) a += 1;
    else b += 1;
  }
  return pairs;
}

/** Those that are known by something that both texts have exactly once, and what lies between them. */
function surePairs(old: readonly string[], next: readonly string[], kind: Kind): Pair[] {
  for (const marks of kind.marks) {
    const [olds, nexts] = [singleMarks(old, marks), singleMarks(next, marks)];
    const both = [...nexts].flatMap(([mark, b]): Pair[] => {
      const a = olds.get(mark) ?? -1;
      return a >= 0 && b >= 0 ? [[a, b]] : [];
    });
    const sure = longestRise(both.sort((one, other) => one[1] - other[1] || other[0] - one[0]));
    if (sure.length === 0) continue;
    let [oldFrom, nextFrom] = [0, 0];
    return [...sure, [old.length, next.length] as const].flatMap(([a, b], at) => {
      const [fromA, fromB] = [oldFrom, nextFrom];
      [oldFrom, nextFrom] = [a + 1, b + 1];
      const known: Pair[] = at < sure.length ? [[a, b]] : [];
      if (a === fromA || b === fromB) return known;
      const between = pairUp(old.slice(fromA, a), next.slice(fromB, b), kind);
      return [...between.map(([x, y]) => [fromA + x, fromB + y] as const), ...known];
    });
  }
  const likeness = kind.likeness(old, next);
  return old.slice(0, next.length).flatMap((_, at) => (likeness(at, at) > 0 ? [[at, at] as const] : []));
}

/** Where each mark stands; -1 for one that comes again. */
function singleMarks(pieces: readonly string[], marks: (piece: string) => readonly string[]): Map<string, number> {
  const places = new Map<string, number>();
  for (const [at, piece] of pieces.entries()) {
    for (const mark of marks(piece)) places.set(mark, places.has(mark) ? -1 : at);
  }
  return places;
}

/** The most pairs that follow each other in both texts. They come in the order of the second. */
function longestRise(pairs: readonly Pair[]): Pair[] {
  const ends: number[] = [];
  const previous: number[] = [];
  const oldAt = (at: number | undefined) => pairs[at ?? -1]?.[0] ?? -1;
  for (const [at, [old]] of pairs.entries()) {
    let [low, high] = [0, ends.length];
    while (low < high) {
      const middle = (low + high) >> 1;
      if (oldAt(ends[middle]) < old) low = middle + 1;
      else high = middle;
    }
    previous[at] = ends[low - 1] ?? -1;
    ends[low] = at;
  }
  const rise: Pair[] = [];
  for (let at = ends.at(-1) ?? -1; at >= 0; at = previous[at] ?? -1) {
    const pair = pairs[at];
    if (pair) rise.push(pair);
  }
  return rise.reverse();
}
