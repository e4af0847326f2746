import { compareWords, isSameLine } from './same-lines';

/* Merges what two sides did to the same line. Like the texts, it comes byte by byte (`latin1`). */

/** Words with all that clings to them, and the blanks between: a number or code without blanks stays whole. */
const piecesOf = (line: string): string[] => line.match(/[ \t\r\n]+|[^ \t\r\n]+/g) ?? [];

/** As people see it; bytes of another encoding than UTF-8 become U+FFFD, and are letters most of the time. */
const asRead = (bytes: string) => Buffer.from(bytes, 'latin1').toString('utf8');
const hasLetters = (piece: string) => /[\p{L}\uFFFD]/u.test(asRead(piece));

/** What stays the same when words take the place of words: numbers and signs. */
const withoutWords = (text: string) =>
  asRead(text)
    .replace(/[\p{L}\p{M}\p{N}_\uFFFD]+/gu, (word) => (/^\p{N}/u.test(word) ? word : 'a'))
    .replace(/a(?:[ \t]+a)+/g, 'a');

/** One side's change of a line, by the pieces of the line that both began with. */
interface Change {
  oldFrom: number;
  oldTo: number;
  text: string;
  isReworded: boolean;
}

function changesOf(old: readonly string[], pieces: readonly string[]): Change[] {
  return compareWords(old, pieces).map(({ oldFrom, oldTo, newFrom, newTo }) => {
    const text = pieces.slice(newFrom, newTo).join('');
    const isReworded = withoutWords(text) === withoutWords(old.slice(oldFrom, oldTo).join(''));
    return { oldFrom, oldTo, text, isReworded };
  });
}

/**
 * The line `mine` with the change from `base` to `theirs` made in it. Undefined unless it is clear what belongs
 * where: between the changes of both stands a word that the line has only once, or they all put words in place of words.
 */
export function mergeWords(base: string, theirs: string, mine: string): string | undefined {
  if (![theirs, mine].every((line) => isSameLine(base, line))) return undefined;
  const old = piecesOf(base);
  const sides = [theirs, mine].map(piecesOf);
  const repeated = new Set([old, ...sides].flatMap(repeatedIn));
  const [there = [], here = []] = sides.map((pieces) => changesOf(old, pieces));
  const isIn = (changes: Change[], { oldFrom, oldTo, text }: Change) =>
    changes.some((each) => each.oldFrom === oldFrom && each.oldTo === oldTo && each.text === text);
  const changes = [
    // What is there already needn't be done again, and is in nobody's way.
    ...there.filter((change) => !isIn(here, change)).map((change) => ({ ...change, side: 'theirs' })),
    ...here.map((change) => ({ ...change, side: isIn(there, change) ? undefined : 'mine' })),
  ];
  const parts: string[] = [];
  let place = 0;
  /** The changes since the last word that tells what belongs where. */
  let near = { sides: new Set<string>(), areReworded: true };
  for (const { oldFrom, oldTo, side, text, isReworded } of changes.sort((a, b) => a.oldFrom - b.oldFrom)) {
    if (oldFrom < place) return undefined;
    const between = old.slice(place, oldFrom);
    // What was written on at the end of the line stays there.
    const isAtEnd = oldFrom === old.length - 1;
    const isApart = isAtEnd || between.some((piece) => hasLetters(piece) && !repeated.has(piece));
    if (isApart) near = { sides: new Set(), areReworded: true };
    if (side) {
      near.sides.add(side);
      near.areReworded &&= isReworded;
    }
    if (near.sides.size > 1 && !near.areReworded) return undefined;
    parts.push(between.join(''), text);
    place = oldTo;
  }
  return [...parts, ...old.slice(place)].join('');
}

function repeatedIn(pieces: readonly string[]): string[] {
  const known = new Set<string>();
  return pieces.filter((piece) => known.has(piece) || !known.add(piece));
}
