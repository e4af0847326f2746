import { expect, test } from 'vitest';
import { buildFontFaceCss, type FontFaceRule } from './font-face-css';

test('font-face rules end where they should', () => {
  const face: FontFaceRule = {
    family: 'A "b"\\\n</style>',
    weight: 400,
    format: 'woff2',
    srcUrl: 'data:font/woff2;base64,AA',
  };
  const odd: Partial<FontFaceRule>[] = [
    { weight: '400; } body { display: none' },
    { style: 'normal; x: y' },
    { unicodeRange: 'U+0-FF; x: y' },
    { format: 'x") ' as never },
  ];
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
