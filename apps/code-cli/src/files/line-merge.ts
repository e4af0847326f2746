import { type Hunk, splitLines } from '@varnok/desktop/shared/hunks';
import { areEmpty, compareEachLine, wordsOf } from './same-lines';
import { mergeWords } from './word-merge';

/* Takes back a change of a text, while what someone else wrote into the same file since stays. */

/** What one side made of the lines that both began with. */
interface Side {
  hunks: readonly Hunk[];
  /** The lines that a change brings. */
  comeIn: (hunk: Hunk) => readonly string[];
  /** Whether lines were replaced by others, and one of them stands elsewhere in the other text: it may have moved. */
  hasMoved: (hunk: Hunk) => boolean;
  /**
   * How many lines further up or down the same change could as well stand, since lines repeat there: whether
   * a new object in a list begins with its own bracket or with that of the next one, nobody can tell.
   */
  leeway: (hunk: Hunk, way: 'up' | 'down') => number;
}

function sideOf(old: readonly string[], lines: readonly string[]): Side {
  const [before, after] = [new Set(old), new Set(lines)];
  const goneIn = ({ oldFrom, oldTo }: Hunk) => old.slice(oldFrom, oldTo);
  const comeIn = ({ newFrom, newTo }: Hunk) => lines.slice(newFrom, newTo);
  const replaces = ({ oldFrom, oldTo, newFrom, newTo }: Hunk) => oldFrom < oldTo && newFrom < newTo;
  return {
    hunks: compareEachLine(old, lines),
    comeIn,
    hasMoved: (hunk) =>
      replaces(hunk) && (goneIn(hunk).some((line) => after.has(line)) || comeIn(hunk).some((line) => before.has(line))),
    leeway(hunk, way) {
      if (replaces(hunk)) return 0;
      const moving = [...goneIn(hunk), ...comeIn(hunk)];
      let count = 0;
      if (way === 'up') while (old[hunk.oldFrom - 1 - count] === moving.at(-1 - (count % moving.length))) count++;
      else while (old[hunk.oldTo + count] === moving[count % moving.length]) count++;
      return count;
    },
  };
}

const growth = ({ oldFrom, oldTo, newFrom, newTo }: Hunk) => newTo - newFrom - (oldTo - oldFrom);

/** Changes of both sides that lie in each other's way. */
interface Place {
  theirs: Hunk[];
  mine: Hunk[];
}

/** All changes from top to bottom, each alone or with those it clashes with. */
function inPlaces(old: readonly string[], there: Side, here: Side): Place[] {
  /** For changes that touch; `way` leads from the first to the other. */
  const isClear = (hunk: Hunk, own: Hunk, way: 'up' | 'down') =>
    // Both may have put lines into the very same place.
    !(growth(hunk) > 0 && growth(own) > 0) &&
    !there.hasMoved(hunk) &&
    !here.hasMoved(own) &&
    there.leeway(hunk, way) <= here.leeway(own, way);
  /** Whether both bring a line, such as a paragraph that one had removed and the other has kept. */
  const bringSame = (hunk: Hunk, own: Hunk) => {
    const lines = here.comeIn(own);
    return there.comeIn(hunk).some((line) => /\S[ \t]+\S/.test(line) && lines.includes(asSeen(line)));
  };
  const clash = (hunk: Hunk | undefined, own: Hunk | undefined) => {
    if (!hunk || !own) return false;
    const isAbove = own.oldTo <= hunk.oldFrom;
    const [from, to] = isAbove ? [own.oldTo, hunk.oldFrom] : [hunk.oldTo, own.oldFrom];
    if (from > to || (from === to && !isClear(hunk, own, isAbove ? 'up' : 'down'))) return true;
    return areEmpty(old.slice(from, to)) && bringSame(hunk, own);
  };
  const places: Place[] = [];
  const all = [...there.hunks.map((theirs) => ({ theirs })), ...here.hunks.map((mine) => ({ mine }))];
  const hunkOf = (change: (typeof all)[number]) => ('theirs' in change ? change.theirs : change.mine);
  all.sort((a, b) => hunkOf(a).oldFrom - hunkOf(b).oldFrom || hunkOf(a).oldTo - hunkOf(b).oldTo);
  for (const change of all) {
    let last = places.at(-1);
    const isApart =
      'theirs' in change ? !clash(change.theirs, last?.mine.at(-1)) : !clash(last?.theirs.at(-1), change.mine);
    if (!last || isApart) places.push((last = { theirs: [], mine: [] }));
    if ('theirs' in change) last.theirs.push(change.theirs);
    else last.mine.push(change.mine);
  }
  return places;
}

/** Nobody sees them, and most are left by chance. */
const BLANKS_AT_END = /(?<![ \t])[ \t]+(?=\r?\n$)/;
const blanksOf = (line = '') => BLANKS_AT_END.exec(line)?.[0] ?? '';
const asSeen = (line: string) => line.replace(BLANKS_AT_END, '');

/** Whether lines have all words that come with a change, and none that go with it. */
function hasChange(lines: string, before: string, after: string): boolean {
  const [old, next, words] = [wordsOf(before), wordsOf(after), wordsOf(lines)];
  const come = [...next].filter((word) => !old.has(word));
  const gone = [...old].filter((word) => !next.has(word));
  if (gone.some((word) => words.has(word)) || !come.every((word) => words.has(word))) return false;
  // Words that stand there several times tell nothing, and may be all that would be missing.
  return come.length > 0 || (gone.length > 0 && after.length < before.length);
}

/** What both sides made of some lines, as one; undefined when nobody can tell what belongs where. */
function mergeLines(old: readonly string[], theirs: readonly string[], mine: readonly string[]) {
  if (mine.join('') === old.join('')) return theirs;
  const [before = '', next = '', now = ''] = [old, theirs, mine].map((lines) => lines.map(asSeen).join(''));
  if (now === next) return mine;
  const isOne = [old, theirs, mine].every((lines) => lines.length === 1);
  const line = isOne ? mergeWords(before, next, now) : undefined;
  if (line === undefined) return now === before ? theirs : hasChange(now, before, next) ? mine : undefined;
  const [blanks, mineNow] = [blanksOf(theirs[0]), blanksOf(mine[0])];
  return [line.replace(/(?=\r?\n$)/, mineNow === blanksOf(old[0]) ? blanks : mineNow)];
}

/**
 * The text `mine` with the change from `base` to `theirs` made in it. Where both changed the same words, or nobody
 * can tell what belongs where, it stays as it is: `unclear` has these lines of `mine`, from 1.
 */
export function mergeChange(base: string, theirs: string, mine: string): { text: string; unclear: number[] } {
  const lineEnd = [base, theirs, mine].some((text) => text.includes('\r\n')) ? '\r\n' : '\n';
  const closedLines = (text: string) => splitLines(closed(text, lineEnd));
  const [old, next, lines] = [closedLines(base), closedLines(theirs), closedLines(mine)];
  const places = inPlaces(old, sideOf(old, next), sideOf(old.map(asSeen), lines.map(asSeen)));
  const parts: (readonly string[])[] = [];
  const unclear: number[] = [];
  let place = 0;
  /** How much further down the same lines stand in `mine`. */
  let shift = 0;
  for (const { theirs: hunks, mine: own } of places) {
    const above = shift;
    for (const hunk of own) shift += growth(hunk);
    const [first, last] = [hunks[0], hunks.at(-1)];
    if (!first || !last) continue;
    const from = Math.min(first.oldFrom, own[0]?.oldFrom ?? first.oldFrom);
    const to = Math.max(last.oldTo, own.at(-1)?.oldTo ?? last.oldTo);
    const start = from + above;
    const here = lines.slice(start, to + shift);
    const there = next.slice(first.newFrom - first.oldFrom + from, last.newTo - last.oldTo + to);
    const merged = mergeLines(old.slice(from, to), there, here);
    // Below the last line there may be nothing left.
    if (!merged) unclear.push(Math.min((own[0]?.newFrom ?? 0) + 1, lines.length));
    parts.push(lines.slice(place, start), merged ?? here);
    place = to + shift;
  }
  const merged = [...parts, lines.slice(place)].flat().join('');
  const isEndMine = isOpen(mine) !== isOpen(base) || lines.at(-1) !== old.at(-1);
  return { text: isOpen(isEndMine ? mine : theirs) ? merged.replace(/\r?\n$/, '') : merged, unclear };
}

/** Whether a text ends within a line. */
const isOpen = (text: string) => /[^\n]$/.test(text);

/** With an end to its last line: otherwise whoever adds one below would change that too. */
export const closed = (text: string, lineEnd = '\n') => (isOpen(text) ? text + lineEnd : text);
