import type { CounterValues } from './counters';

/** A string, `counter(name, style)`, `counters(name, "separator", style)` or a quotation mark. */
const PART =
  /\s*(?:"((?:[^"\\]|\\.)*)"|counters?\(\s*([^\s,)]+)(?:\s*,\s*"((?:[^"\\]|\\.)*)")?(?:\s*,\s*([\w-]+))?\s*\)|(open|close)-quote)\s*/y;

/** The text that a `content` comes to; nothing where it can't be told, as with pictures. */
export function generatedText(content: string, counters: CounterValues, quotes: string): string | undefined {
  let text = '';
  PART.lastIndex = 0;
  // What follows a slash is only spoken.
  while (PART.lastIndex < content.length && content[PART.lastIndex] !== '/') {
    const part = PART.exec(content);
    if (!part) return undefined;
    const [, words, name, separator, style = 'decimal', quote] = part;
    if (words !== undefined) text += unescaped(words);
    else if (quote) text += quotationMark(quote, quotes);
    else {
      const values = counters.get(name ?? '') ?? [0];
      const numerals = (separator === undefined ? values.slice(-1) : values).map(
        (value) => SIGNS.get(style) ?? numeral(value, style),
      );
      if (numerals.includes(undefined)) return undefined;
      text += numerals.join(unescaped(separator ?? ''));
    }
  }
  return text;
}

function unescaped(text: string): string {
  return text.replace(/\\(?:([\da-f]{1,6}) ?|(.))/gi, (_, code?: string, character = '') =>
    code ? String.fromCodePoint(Number.parseInt(code, 16)) : character,
  );
}

function quotationMark(side: string, quotes: string): string {
  const [open = '“', close = '”'] = [...quotes.matchAll(/"((?:[^"\\]|\\.)*)"/g)].map(([, mark = '']) =>
    unescaped(mark),
  );
  return side === 'open' ? open : close;
}

/** Styles that are the same for every number. */
const SIGNS = new Map([
  ['none', ''],
  ['disc', '•'],
  ['circle', '◦'],
  ['square', '▪'],
]);
const ROMAN = [
  [1000, 'm'],
  [900, 'cm'],
  [500, 'd'],
  [400, 'cd'],
  [100, 'c'],
  [90, 'xc'],
  [50, 'l'],
  [40, 'xl'],
  [10, 'x'],
  [9, 'ix'],
  [5, 'v'],
  [4, 'iv'],
  [1, 'i'],
] as const;

/** A number as lists and counters write it; nothing for signs and the less common alphabets. */
export function numeral(value: number, style: string): string | undefined {
  if (style === 'decimal-leading-zero') return `${value < 0 ? '-' : ''}${`${Math.abs(value)}`.padStart(2, '0')}`;
  const [, size, kind] = /^(lower|upper)-(alpha|latin|roman)$/.exec(style) ?? [];
  if (!kind) return style === 'decimal' ? `${value}` : undefined;
  // There are no such letters for these.
  if (value < 1 || value > 3999) return `${value}`;
  const letters = kind === 'roman' ? romanOf(value) : lettersOf(value);
  return size === 'upper' ? letters.toUpperCase() : letters;
}

function romanOf(value: number): string {
  let [left, text] = [value, ''];
  for (const [worth, letters] of ROMAN) {
    text += letters.repeat(Math.floor(left / worth));
    left %= worth;
  }
  return text;
}

function lettersOf(value: number): string {
  const rest = Math.floor((value - 1) / 26);
  return (rest > 0 ? lettersOf(rest) : '') + String.fromCharCode(97 + ((value - 1) % 26));
}
