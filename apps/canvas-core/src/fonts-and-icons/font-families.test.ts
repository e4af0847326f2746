import { expect, test } from 'vitest';
import { box, documentWith, frame, shape, text } from '../testing/documents';
import { extractDocumentFontFamilies, isAllowedFontLicense, parseFontFamilyList } from './font-families';

test.each([
  [' OFL ', true],
  ['SIL OFL 1.1', true],
  ['Open Font License', true],
  ['APACHE2', true],
  ['OFL-1.1', false],
  ['Apache License, Version 2.0', false],
  ['', false],
  [undefined, false],
])('licence %j: %s', (license, allowed) => {
  expect(isAllowedFontLicense(license)).toBe(allowed);
});

test.each([
  [`"Two Words", var(--cv-font-a, Other), sans-serif`, ['Two Words']],
  ['Times, TIMES NEW ROMAN', []],
  ["Inter, 'inter', Inter, ", ['Inter', 'inter']],
  [undefined, []],
])('families of %j', (value, families) => {
  expect(parseFontFamilyList(value)).toEqual(families);
});

test('a document names families in tokens, frames, texts and containers', () => {
  const family = (fontFamily: string) => ({ typography: { fontFamily } });
  const extra = (name: string) => ({ style: { extraCss: { 'font-family': name } } });
  const layers = [box('a', [text('b', family('D')), shape('c', { ...family('No'), ...extra('E') })], family('C'))];
  const pseudoCss = [{ pseudo: '::first-line', decls: { 'font-family': 'No' } }];
  const doc = documentWith(
    [frame('f', layers, { ...family('B'), ...extra('B2') })],
    [text('p', { ...family('F, A'), pseudoCss })],
  );
  const tokens = { ...doc.tokens, fonts: { body: 'A, serif' } };
  expect(extractDocumentFontFamilies({ ...doc, tokens })).toEqual(['A', 'B', 'B2', 'C', 'D', 'E', 'F']);
});
