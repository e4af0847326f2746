import { type Hunk, hunksBetween, splitLines } from '@varnok/desktop/shared/hunks';
import { areSameLines, mergeWords } from './word-merge';

/* Takes back a change of a text, while what someone else wrote into the same file since stays. */

/** What one side made of the lines that both began with. */
interface Side {
  lines: readonly string[];
  hunks: readonly Hunk[];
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
    lines,
    hunks: hunksBetween(old, lines).flatMap((hunk) =>
      areSameLines(goneIn(hunk), comeIn(hunk)) ? lineByLine(hunk) : [hunk],
    ),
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

const lineByLine = ({ oldFrom, oldTo, newFrom }: Hunk): Hunk[] =>
  Array.from({ length: oldTo - oldFrom }, (_, at) => ({
    oldFrom: oldFrom + at,
    oldTo: oldFrom + at + 1,
    newFrom: newFrom + at,
    newTo: newFrom + at + 1,
  }));

const growth = ({ oldFrom, oldTo, newFrom, newTo }: Hunk) => newTo - newFrom - (oldTo - oldFrom);

/**
 * The text `mine` with the change from `base` to `theirs` made in it. When both changed the same words, or
 * nobody can tell what belongs where, there is none: then `line` is where in `mine` that is, from 1.
 */
export function mergeChange(
  base: string,
  theirs: string,
  mine: string,
): { text: string; line?: undefined } | { text?: undefined; line: number } {
  const lineEnd = [base, theirs, mine].some((text) => text.includes('\r\n')) ? '\r\n' : '\n';
  // Otherwise whoever adds a line below the last one would change that too.
  const closedLines = (text: string) => splitLines(isOpen(text) ? text + lineEnd : text);
  const old = closedLines(base);
  const [there, here] = [sideOf(old, closedLines(theirs)), sideOf(old, closedLines(mine))];
  /** For changes that touch; `way` leads from the first to the other. */
  const isClear = (hunk: Hunk, own: Hunk, way: 'up' | 'down') =>
    // Both may have put lines into the very same place.
    !(growth(hunk) > 0 && growth(own) > 0) &&
    !there.hasMoved(hunk) &&
    !here.hasMoved(own) &&
    there.leeway(hunk, way) <= here.leeway(own, way);
  // Below the last line there may be nothing left.
  const conflict = (own: Hunk) => ({ line: Math.min(own.newFrom + 1, here.lines.length) });
  const mergeLine = (hunk: Hunk, own: Hunk) => {
    const isOne = ({ oldFrom, oldTo, newFrom, newTo }: Hunk) => oldTo - oldFrom === 1 && newTo - newFrom === 1;
    if (hunk.oldFrom !== own.oldFrom || !isOne(hunk) || !isOne(own)) return undefined;
    return mergeWords(old[hunk.oldFrom] ?? '', there.lines[hunk.newFrom] ?? '', here.lines[own.newFrom] ?? '');
  };
  const parts: (readonly string[])[] = [];
  let place = 0;
  let shift = 0;
  let next = 0;
  for (const hunk of there.hunks) {
    for (let own = here.hunks[next]; own && own.oldTo <= hunk.oldFrom; own = here.hunks[++next]) {
      if (own.oldTo === hunk.oldFrom && !isClear(hunk, own, 'up')) return conflict(own);
      shift += growth(own);
    }
    const own = here.hunks[next];
    let lines = there.lines.slice(hunk.newFrom, hunk.newTo);
    if (own && own.oldFrom < hunk.oldTo) {
      const line = mergeLine(hunk, own);
      if (line === undefined) return conflict(own);
      lines = [line];
    } else if (own?.oldFrom === hunk.oldTo && !isClear(hunk, own, 'down')) return conflict(own);
    parts.push(here.lines.slice(place, hunk.oldFrom + shift), lines);
    place = hunk.oldTo + shift;
  }
  const merged = [...parts, here.lines.slice(place)].flat().join('');
  const isEndMine = isOpen(mine) !== isOpen(base) || here.lines.at(-1) !== old.at(-1);
  return { text: isOpen(isEndMine ? mine : theirs) ? merged.replace(/\r?\n$/, '') : merged };
}

/** Whether a text ends within a line. */
const isOpen = (text: string) => /[^\n]$/.test(text);
