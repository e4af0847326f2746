import { hunksBetween } from '@varnok/desktop/shared/hunks';

/* Merges what two sides did to the same line. Like the texts, it comes byte by byte (`latin1`). */

/** Words with all that clings to them, and the blanks between: a number or code without blanks stays whole. */
const piecesOf = (line: string): string[] => line.match(/[ \t\r\n]+|[^ \t\r\n]+/g) ?? [];
const wordsOf = (line: string) => new Set(line.match(/[^ \t\r\n]+/g));

/** As people see it; bytes of another encoding than UTF-8 become U+FFFD, and are letters most of the time. */
const asRead = (bytes: string) => Buffer.from(bytes, 'latin1').toString('utf8');
const hasLetters = (piece: string) => /[\p{L}\uFFFD]/u.test(asRead(piece));

/** What stays the same when words take the place of words: numbers and signs. */
const withoutWords = (text: string) =>
  asRead(text)
    .replace(/[\p{L}\p{M}\p{N}_\uFFFD]+/gu, (word) => (/^\p{N}/u.test(word) ? word : 'a'))
    .replace(/a(?:[ \t]+a)+/g, 'a');

/** Whether lines were changed one for one: each keeps half of its words at least, and none went to another line. */
export function areSameLines(old: readonly string[], now: readonly string[]): boolean {
  if (old.length !== now.length) return false;
  const [before, after] = [old.map(wordsOf), now.map(wordsOf)];
  const [places, others] = [placesOf(before), placesOf(after)];
  if ([...places].some(([word, lines]) => (others.get(word) ?? lines) !== lines)) return false;
  return before.every((words, at) => {
    const next = after[at] ?? new Set();
    return 2 * [...words].filter((word) => next.has(word)).length >= Math.max(words.size, next.size);
  });
}

/** In which lines each word stands. */
function placesOf(lines: readonly ReadonlySet<string>[]): Map<string, string> {
  const places = new Map<string, string>();
  for (const [at, words] of lines.entries()) {
    for (const word of words) places.set(word, `${places.get(word) ?? ''} ${at}`);
  }
  return places;
}

/**
 * The line `mine` with the change from `base` to `theirs` made in it. Undefined unless it is clear what belongs
 * where: between the changes of both stands a word that the line has only once, or they all put words in place of words.
 */
export function mergeWords(base: string, theirs: string, mine: string): string | undefined {
  if (![theirs, mine].every((line) => areSameLines([base], [line]))) return undefined;
  const old = piecesOf(base);
  const sides = [theirs, mine].map(piecesOf);
  const repeated = new Set([old, ...sides].flatMap(repeatedIn));
  const changes = sides.flatMap((pieces, side) =>
    hunksBetween(old, pieces).map(({ oldFrom, oldTo, newFrom, newTo }) => {
      const text = pieces.slice(newFrom, newTo).join('');
      const isReworded = withoutWords(text) === withoutWords(old.slice(oldFrom, oldTo).join(''));
      return { oldFrom, oldTo, side, text, isReworded };
    }),
  );
  const parts: string[] = [];
  let place = 0;
  /** The changes since the last word that tells what belongs where. */
  let near = { sides: new Set<number>(), areReworded: true };
  for (const { oldFrom, oldTo, side, text, isReworded } of changes.sort((a, b) => a.oldFrom - b.oldFrom)) {
    if (oldFrom < place) return undefined;
    const between = old.slice(place, oldFrom);
    const isApart = between.some((piece) => hasLetters(piece) && !repeated.has(piece));
    if (isApart) near = { sides: new Set(), areReworded: true };
    near.sides.add(side);
    near.areReworded &&= isReworded;
    if (near.sides.size > 1 && !near.areReworded) return undefined;
    parts.push(...between, text);
    place = oldTo;
  }
  return [...parts, ...old.slice(place)].join('');
}

function repeatedIn(pieces: readonly string[]): string[] {
  const known = new Set<string>();
  return pieces.filter((piece) => known.has(piece) || !known.add(piece));
}
