import { expect, test } from 'vitest';
import { box, documentWith, frame, shape, text } from '../testing/documents';
import { buildFontFaceCss, type FontFaceRule } from './font-face-css';
import { extractDocumentFontFamilies, isAllowedFontLicense, parseFontFamilyList } from './font-families';

// Whole names are compared, without regard to case or outer spaces: "APACHE2" passes, "OFL-1.1"
// doesn't.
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

// `var()` goes together with its fallback, system names go in any case, and "Inter" and "inter"
// count as two.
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
  // The families called "No" must not be found: typography on a shape and declarations of a
  // pseudo-element don't count, though the shape's `extraCss` does.
  const layers = [box('a', [text('b', family('D')), shape('c', { ...family('No'), ...extra('E') })], family('C'))];
  const pseudoCss = [{ pseudo: '::first-line', decls: { 'font-family': 'No' } }];
  const doc = documentWith(
    [frame('f', layers, { ...family('B'), ...extra('B2') })],
    [text('p', { ...family('F, A'), pseudoCss })],
  );
  const tokens = { ...doc.tokens, fonts: { body: 'A, serif' } };
  // "A" is named by a token and by a text, yet comes once; `serif` is left out.
  expect(extractDocumentFontFamilies({ ...doc, tokens })).toEqual(['A', 'B', 'B2', 'C', 'D', 'E', 'F']);
});

test('font-face rules end where they should', () => {
  const face: FontFaceRule = {
    family: 'A "b"\\\n</style>',
    weight: 400,
    format: 'woff2',
    srcUrl: 'data:font/woff2;base64,AA',
  };
  // Each part spoils one value of a good face.
  const odd: Partial<FontFaceRule>[] = [
    { weight: '400; } body { display: none' },
    { style: 'normal; x: y' },
    { unicodeRange: 'U+0-FF; x: y' },
    { format: 'x") ' as never },
  ];
  // Five faces go in and one rule comes out: an odd value drops its whole face, while an odd
  // family name is escaped. The line break becomes `\a` and `<` becomes `\3c`, so the name can't
  // close a style element.
  expect(buildFontFaceCss([face, ...odd.map((part) => ({ ...face, ...part }))])).toBe(`@font-face {
  font-family: "A \\"b\\"\\\\\\a \\3c /style>";
  font-style: normal;
  font-weight: 400;
  font-display: block;
  src: url("data:font/woff2;base64,AA") format("woff2");
}`);
  const more = buildFontFaceCss([
    { ...face, weight: '100 900', style: 'italic', unicodeRange: 'U+0000-00FF, U+0131, U+4??' },
  ]);
  expect(more).toContain('  unicode-range: U+0000-00FF, U+0131, U+4??;\n}');
});
