import { type Hunk, hunksBetween, sameEnds, splitLines } from '@varnok/desktop/shared/hunks';

/** In the offsets of the text before all changes. */
export interface TextChange {
  from: number;
  to: number;
  insert: string;
}

/** A part of the text before, and what stands there now. */
interface Part {
  from: number;
  old: string;
  now: string;
}

/** Characters of a part, old and new, beyond which its words are not compared. */
const MOST_COMPARED = 2_000_000;

/** Small changes that make one text of the other, so that every place stays at its words, or else in its line. */
export function textChanges(before: string, after: string): TextChange[] {
  return wordParts(before, after)
    .map((part) => narrowed(part, isHalf))
    .map((part, at, all) => fromLineStart(part, before, all[at - 1]))
    .map(toChange);
}

/** The same in whole words. */
export const wordChanges = (before: string, after: string): TextChange[] => wordParts(before, after).map(toChange);

const wordParts = (before: string, after: string): Part[] =>
  [narrowed({ from: 0, old: before, now: after }, isInLine)]
    .flatMap((part) => differing(part, splitLines, withoutStrays))
    .map((part) => narrowed(part, isInWord))
    .flatMap((part) => (part.old.length + part.now.length > MOST_COMPARED ? [part] : differing(part, splitWords)));

const toChange = ({ from, old, now }: Part): TextChange => ({ from, to: from + old.length, insert: now });

/** The same in whole lines. */
export const lineChanges = (before: string, after: string): TextChange[] =>
  differing({ from: 0, old: before, now: after }, splitLines, withoutStrays).map(toChange);

/** With all that stands between them. Letters of scripts that have no blanks between words stand alone. */
export const splitWords = (text: string): string[] =>
  text.match(/\p{Lo}\p{M}*|[\p{L}\p{M}\p{N}_]+|[^\S\n]+|[^]/gu) ?? [];

const isInLine = (character: string) => character !== '\n';
/** Half of a character can't be shown. */
const isHalf = (character: string) => /\p{Cs}/u.test(character);
const isInWord = (character: string) => /[\p{L}\p{M}\p{N}_]/u.test(character) || isHalf(character);

/** Without the same beginning and end, as far as these can be cut off: not where a character belongs to the next. */
function narrowed({ from, old, now }: Part, isInside: (character: string) => boolean): Part {
  let { start, end } = sameEnds(old, now);
  while (start > 0 && isInside(old[start - 1] ?? '')) start--;
  while (end > 0 && isInside(old[old.length - end] ?? '')) end--;
  return { from: from + start, old: old.slice(start, old.length - end), now: now.slice(start, now.length - end) };
}

/** The pieces of a part that differ. */
function differing(part: Part, split: (text: string) => string[], choose = (hunks: Hunk[]) => hunks): Part[] {
  const [olds, nows] = [split(part.old), split(part.now)];
  let [place, done] = [part.from, 0];
  return choose(hunksBetween(olds, nows)).map(({ oldFrom, oldTo, newFrom, newTo }) => {
    const from = olds.slice(done, oldFrom).reduce((sum, piece) => sum + piece.length, place);
    const old = olds.slice(oldFrom, oldTo).join('');
    [place, done] = [from + old.length, oldTo];
    return { from, old, now: nows.slice(newFrom, newTo).join('') };
  });
}

/** Few equal lines between many that differ, such as brackets and blank ones, may have come from elsewhere. */
function withoutStrays(hunks: Hunk[]): Hunk[] {
  const sizeOf = ({ oldFrom, oldTo, newFrom, newTo }: Hunk) => Math.max(oldTo - oldFrom, newTo - newFrom);
  const joined: Hunk[] = [];
  for (const hunk of hunks) {
    const last = joined.at(-1);
    if (last && hunk.oldFrom - last.oldTo <= Math.min(sizeOf(last), sizeOf(hunk))) {
      [last.oldTo, last.newTo] = [hunk.oldTo, hunk.newTo];
    } else joined.push({ ...hunk });
  }
  return joined;
}

/**
 * A line that comes or goes often begins as the next one does. The words alone would have it come or go between
 * the two beginnings, and who stands there would end up in the other line.
 */
function fromLineStart(part: Part, text: string, last?: Part): Part {
  const { from, old, now } = part;
  const moving = old || now;
  const done = last ? last.from + last.old.length : 0;
  const above = text.slice(Math.max(done, from - moving.length - 1), from);
  const start = above.slice(above.lastIndexOf('\n') + 1);
  if ((old && now) || !moving.endsWith(start)) return part;
  const move = (lines: string) => lines && start + lines.slice(0, lines.length - start.length);
  return { from: from - start.length, old: move(old), now: move(now) };
}
