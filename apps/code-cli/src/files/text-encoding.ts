import { isUtf8 } from 'node:buffer';
import { isText } from './paths';

/*
 * What the bytes of a text say, whatever it is written in, and the way back. Texts that aren't in
 * Unicode are taken for Windows-1252, in which every byte stands for a character.
 */

/** The characters from 0x80 to 0x9f. Some versions of Node's own decoder don't know them. */
const WINDOWS = '€\x81‚ƒ„…†‡ˆ‰Š‹Œ\x8dŽ\x8f\x90‘’“”•–—˜™š›œ\x9džŸ';

interface DecodeOptions {
  /** The mark of the encoding stays, as the first character. */
  keepMark?: boolean;
}

/** A text as its readers see it; undefined for what is no text. */
export function decodeText(bytes: Buffer, options?: DecodeOptions): string | undefined {
  const wide = wideDecoder(bytes, options);
  if (wide) return wide.decode(bytes);
  return isText(bytes) ? decodeNarrow(bytes, options) : undefined;
}

/** For UTF-16, which is known by its mark alone. */
export function wideDecoder(begin: Buffer, { keepMark = false }: DecodeOptions = {}): TextDecoder | undefined {
  const mark = begin.toString('hex', 0, 2);
  const encoding = { fffe: 'utf-16le', feff: 'utf-16be' }[mark];
  return encoding ? new TextDecoder(encoding, { ignoreBOM: keepMark }) : undefined;
}

/** For all other texts, and pieces of them. */
export function decodeNarrow(bytes: Buffer, { keepMark = false }: DecodeOptions = {}): string {
  if (isInUtf8(bytes)) return new TextDecoder('utf-8', { ignoreBOM: keepMark }).decode(bytes);
  return bytes.toString('latin1').replace(/[\x80-\x9f]/g, (sign) => WINDOWS[sign.charCodeAt(0) - 0x80] ?? sign);
}

/** A log may hold a broken character here and there, and is in UTF-8 all the same. */
function isInUtf8(bytes: Buffer): boolean {
  if (isUtf8(bytes)) return true;
  const signs = bytes.toString('utf8').match(/[^\0-\x7f]/gu) ?? [];
  return signs.filter((sign) => sign !== '\uFFFD').length > signs.length / 2;
}

/** The bytes of a text in the encoding of another; undefined when that one doesn't have all its characters. */
export function encodeLike(other: Buffer, text: string): Buffer | undefined {
  const wide = wideDecoder(other);
  if (wide) {
    const bytes = Buffer.from(text, 'utf16le');
    return wide.encoding === 'utf-16le' ? bytes : bytes.swap16();
  }
  if (isInUtf8(other)) return Buffer.from(text);
  const narrow = text.replace(/[^\0-\x7f\xa0-\xff]/gu, (sign) => {
    const place = WINDOWS.indexOf(sign);
    return place < 0 ? sign : String.fromCharCode(0x80 + place);
  });
  return /[^\0-\xff]/.test(narrow) ? undefined : Buffer.from(narrow, 'latin1');
}
