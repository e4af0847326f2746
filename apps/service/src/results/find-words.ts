/** What may stand between two words, or in its place another of these: blanks, hyphens, quotes, signs of markup. */
const BETWEEN = String.raw`\s\-‐‑‒–—―−'’‘‚‛′"“”„‟″«»‹›*~|`;
const APART = String.raw`(?:[${BETWEEN}]|\[Page \d+\]\n)+`;
/** Within a word: where it may be divided, where a line divides it, and markup of a part of it. */
const UNSEEN = String.raw`\u00ad\u200b-\u200d\u2060`;
/** Only the last blanks may hold line ends: thousands of empty lines would else be shared out in every possible way. */
const WITHIN = String.raw`(?:[${UNSEEN}*~]|[\-‐][^\S\n]*\n\s*)*`;

/** Finds words as people see them, whatever lines, hyphens and quotes a document has there. */
export function patternOf(wanted: string): RegExp {
  const words = wanted
    .normalize('NFC')
    .replace(new RegExp(`[${UNSEEN}]`, 'gu'), '')
    .split(new RegExp(`[${BETWEEN}]+`, 'u'))
    .filter(Boolean);
  const source = words.map((word) => Array.from(word, signOf).join(WITHIN)).join(APART);
  return new RegExp(source || escaped(wanted), 'giu');
}

/** In some documents a letter and its accent are two signs. */
function signOf(letter: string): string {
  const apart = letter.normalize('NFD');
  return apart === letter ? escaped(letter) : `(?:${letter}|${apart})`;
}

const escaped = (text: string) => text.replace(/[\\^$.*+?()[\]{}|/]/g, String.raw`\$&`);
