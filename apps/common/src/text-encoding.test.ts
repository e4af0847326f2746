import { expect, test } from 'vitest';
import { decodeText, encodeText } from './text-encoding';

const page = (charset: string, ...words: number[]) =>
  Buffer.concat([Buffer.from(`<html><meta charset="${charset}"><p>`), Buffer.from(words), Buffer.from('</p>')]);

test.each([
  ['iso-8859-1', 'Jü €', [0x4a, 0xfc, 0x20, 0x80]],
  ['iso-8859-2', 'łó', [0xb3, 0xf3]],
  ['windows-1251', 'Да', [0xc4, 0xe0]],
  ['shift_jis', 'こ髙', [0x82, 0xb1, 0xfb, 0xfc]],
  ['big5', '十', [0xa4, 0x51]],
  // What it says is wrong, and every browser shows it so.
  ['utf-8', 'Jü', [0x4a, 0xfc]],
])('a page in %s is read by what it says, and written so', (charset, words, bytes) => {
  const before = page(charset, ...bytes);
  const text = decodeText(before) ?? '';
  expect(text).toContain(`<p>${words}</p>`);
  const inUtf8 = Buffer.from(text.replace(charset, 'utf-8'));
  expect(encodeText(text, before)).toEqual(charset === 'utf-8' ? inUtf8 : before);
  expect(encodeText(text.replace(charset, 'utf-8'), before)).toEqual(inUtf8);
  if (charset !== 'utf-8') expect(() => encodeText(`${text}😀`, before)).toThrow('“😀” doesn’t exist');
});

test.each([
  ['XML', '<?xml version="1.0" encoding="ISO-8859-1"?><a>ü</a>', 'latin1'],
  ['a style sheet', '@charset "iso-8859-1";\n/* ü */', 'latin1'],
  ['a page that says it as old ones do', '<meta http-equiv=x content="text/html; charset=latin1">ü', 'latin1'],
  ['a page in which that is a comment', '<p><!-- <meta charset="latin1"> -->ü', 'utf8'],
  ['a text about pages', 'Write `<meta charset="latin1">` für', 'utf8'],
  ['a text with a mark', '\uFEFF<meta charset="latin1">ü', 'utf8'],
] as const)('a new text is in the encoding that it names: %s', (_, text, encoding) => {
  expect(encodeText(text)).toEqual(Buffer.from(text, encoding));
});

test('a page in UTF-8 that has long said otherwise stays as it is', () => {
  const text = '<meta charset="latin1">ü';
  expect(encodeText(`${text}ß`, Buffer.from(text))).toEqual(Buffer.from(`${text}ß`));
});
