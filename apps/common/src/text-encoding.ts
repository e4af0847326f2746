import { isAscii, isUtf8 } from 'node:buffer';

/*
 * What the bytes of a text say, whatever it is written in, and the way back. Texts that are neither in
 * Unicode nor name their encoding are taken for Windows-1252, in which every byte stands for a character.
 */

const UTF_8 = 'utf-8';
const WINDOWS = 'windows-1252';
/** Its characters from 0x80 to 0x9f. Some versions of Node's own decoder don't know them. */
const WINDOWS_SIGNS = '€\x81‚ƒ„…†‡ˆ‰Š‹Œ\x8dŽ\x8f\x90‘’“”•–—˜™š›œ\x9džŸ';
const MARK = '\uFEFF';
/** Characters at the beginning of a text among which it names its encoding. */
const HEAD = 4096;

interface DecodeOptions {
  /** The mark of the encoding stays, as the first character. */
  keepMark?: boolean;
}

/** A text as its readers see it; undefined for what is no text. */
export function decodeText(bytes: Buffer, options?: DecodeOptions): string | undefined {
  const encoding = encodingOf(bytes);
  return encoding && decodeIn(encoding, bytes, options);
}

/** By the name that `TextDecoder` has for it; undefined for what is no text. */
export function encodingOf(bytes: Buffer): string | undefined {
  const wide = wideDecoder(bytes);
  if (wide) return wide.encoding;
  // Judged by the beginning, as Git does it: no text holds a zero byte.
  const begin = bytes.subarray(0, 8192);
  if (begin.includes(0)) return undefined;
  const encoding = narrowEncoding(bytes);
  // Small binary files may do without a zero, but not without its neighbours.
  const isBinary = encoding !== UTF_8 && /[\x01-\x07\x0e-\x19\x1c-\x1f]/.test(begin.toString('latin1'));
  return isBinary ? undefined : encoding;
}

/** For UTF-16, which is known by its mark alone. */
export function wideDecoder(begin: Buffer): TextDecoder | undefined {
  const mark = begin.toString('hex', 0, 2);
  const encoding = { fffe: 'utf-16le', feff: 'utf-16be' }[mark];
  return encoding ? new TextDecoder(encoding) : undefined;
}

/** For all other texts, and pieces of them. */
export const decodeNarrow = (bytes: Buffer) => decodeIn(narrowEncoding(bytes), bytes);

function narrowEncoding(bytes: Buffer): string {
  if (isInUtf8(bytes)) return UTF_8;
  const named = namedEncoding(bytes.toString('latin1', 0, HEAD));
  return named && named !== UTF_8 ? named : WINDOWS;
}

/** A log may hold a broken character here and there, and is in UTF-8 all the same. */
function isInUtf8(bytes: Buffer): boolean {
  if (isUtf8(bytes)) return true;
  const signs = bytes.toString('utf8').match(/[^\0-\x7f]/gu) ?? [];
  return signs.filter((sign) => sign !== '\uFFFD').length > signs.length / 2;
}

function decodeIn(encoding: string, bytes: Buffer, { keepMark = false }: DecodeOptions = {}): string {
  if (encoding !== WINDOWS) return new TextDecoder(encoding, { ignoreBOM: keepMark }).decode(bytes);
  return bytes.toString('latin1').replace(/[\x80-\x9f]/g, (sign) => WINDOWS_SIGNS[sign.charCodeAt(0) - 0x80] ?? sign);
}

/** Some of the bytes stand for no character, or for one that has others too, and would be lost on the way back. */
export function isBroken(bytes: Buffer): boolean {
  if (isUtf8(bytes)) return false;
  const encoding = encodingOf(bytes);
  if (encoding === undefined) return false;
  try {
    return !encodeIn(encoding, decodeIn(encoding, bytes, { keepMark: true })).equals(bytes);
  } catch {
    return true;
  }
}

/** What web pages, XML and style sheets say themselves about their encoding. */
function namedEncoding(text: string): string | undefined {
  const head = text.slice(0, HEAD).replace(MARK, '');
  const [, name] =
    (/^\s*</.test(head) &&
      /<meta\b[^>]*?\bcharset\s*=\s*["']?\s*([\w.:-]+)/i.exec(head.replace(/<!--[^]*?-->/g, ''))) ||
    /^<\?xml\b[^>]*?\bencoding\s*=\s*["']([\w.:-]+)/i.exec(head) ||
    /^@charset "([\w.:-]+)"/i.exec(head) ||
    [];
  try {
    const { encoding } = new TextDecoder(name);
    // Without its mark that is a mistake, and with it nothing new.
    return name === undefined || encoding.startsWith('utf-16') ? undefined : encoding;
  } catch {
    return undefined;
  }
}

/**
 * The bytes of a text that takes the place of another one, if there is any. It keeps the encoding, unless the
 * text names another: a page is shown by what it says. Fails for a character that the encoding doesn't have.
 * `last` is the encoding that the file had when it still held more than plain letters.
 */
export function encodeText(text: string, before?: Buffer, last?: string): Buffer {
  return encodeIn(nextEncoding(text, before, last), text);
}

function encodeIn(encoding: string, text: string): Buffer {
  if (encoding === UTF_8) return Buffer.from(text);
  if (encoding.startsWith('utf-16')) {
    const bytes = Buffer.from(text, 'utf16le');
    return encoding === 'utf-16le' ? bytes : bytes.swap16();
  }
  const known = bytesIn(encoding);
  const narrow = text.replace(/[^\0-\x7f]/gu, (sign) => {
    const bytes = known.get(sign);
    if (bytes !== undefined) return bytes;
    const way = namedEncoding(text) ? 'declare UTF-8 in the text' : 'convert the file to UTF-8 first';
    throw new Error(
      `The file is not in Unicode: “${sign}” doesn’t exist in its encoding, ${encoding}. Use another character, or ${way}.`,
    );
  });
  return Buffer.from(narrow, 'latin1');
}

function nextEncoding(text: string, before?: Buffer, last?: string): string {
  // Plain letters are the same in all of them.
  const own = before && !isAscii(before) ? encodingOf(before) : last;
  const named = namedEncoding(text);
  if (!named || (text.startsWith(MARK) && named !== UTF_8)) return own ?? UTF_8;
  // Named wrongly all along, it may be shown by something else, a server's word for example.
  if (before && own?.startsWith('utf-') && named === namedEncoding(decodeIn(own, before))) return own;
  return named;
}

/** Bytes of characters for which programs write others. */
const UNUSUAL: Readonly<Record<string, RegExp>> = { shift_jis: /^[\xed\xee]/, big5: /^\xa2[\xcc\xce]/ };

const tables = new Map<string, Map<string, string>>();

/** For each character beyond ASCII the one or two bytes that stand for it, as characters of Latin-1. */
function bytesIn(encoding: string): Map<string, string> {
  const table = tables.get(encoding) ?? new Map<string, string>();
  if (tables.has(encoding)) return table;
  tables.set(encoding, table);
  const note = (...bytes: number[]) => {
    const sign = decodeIn(encoding, Buffer.from(bytes));
    const code = String.fromCharCode(...bytes);
    if (/^[^\0-\x7f\uFFFD]$/u.test(sign) && !table.has(sign) && !UNUSUAL[encoding]?.test(code)) table.set(sign, code);
  };
  const hasPairs = /^(?:gb|big5|euc|shift)/.test(encoding);
  for (let first = 0x80; first <= 0xff; first++) {
    note(first);
    for (let second = 0x40; hasPairs && second <= 0xfe; second++) note(first, second);
  }
  return table;
}
