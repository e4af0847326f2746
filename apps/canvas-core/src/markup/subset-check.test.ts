import { expect, test } from 'vitest';
import { validateHtmlCssSubset } from './subset-check';

const HANDLER = 'Disallowed event handler or javascript: URI in HTML.';
const NETWORK = 'External network URLs and @import are disallowed in Canvas subset.';
const FIXED = 'position: fixed is disallowed inside Canvas frames.';
const ANIMATION = 'CSS animations (@keyframes / animation) are disallowed inside Canvas frames.';
const SVG_TEXT = '<text> inside <svg> is disallowed; use real text layers.';

test.each<[html: string, css: string, errors: string[]]>([
  ['   ', 'p { position: fixed }', ['HTML content is empty.', FIXED]],
  ['<p>x</p>< IFrame><script>', '', ['Disallowed HTML tag <IFrame> in Canvas subset.']],
  ['<formula><link-x>', '', ['Disallowed HTML tag <link> in Canvas subset.']],
  ['<formula>', '', []],
  ['<p>one = two</p>', '', [HANDLER]],
  ['<a href="JavaScript :x">', '', [HANDLER]],
  ['<p>', 'a { b: url( "https://x") }', [NETWORK]],
  ['<p>', 'a { b: url(data:x) } @imported', []],
  ['<p style="position:fixed">', '', [FIXED]],
  ['<p>', 'p { transition: 1s; -webkit-animation: x; animation-duration: 1s }', []],
  ['<p style="animation: x">', '', [ANIMATION]],
  ['<p>@keyframes</p>', '@keyframes x {}', [ANIMATION]],
  ['<svg><textPath/></svg>', '', []],
  ['<svg></svg><text><svg></svg>', '', [SVG_TEXT]],
  ['<svg><text></svg>', '', [SVG_TEXT]],
  ['<text></text><svg></svg>', '', []],
])('%s with %s', (html, css, errors) => {
  expect(validateHtmlCssSubset(html, css)).toMatchObject({ valid: errors.length === 0, errors });
});

test('effects are named in a fixed order and are no errors', () => {
  const css = 'a { mix-blend-mode: x; filter: y } b { -webkit-mask-image: z }';
  const { valid, effectFeatures, warnings } = validateHtmlCssSubset('<p style="backdrop-filter: x">', css);
  expect([valid, effectFeatures]).toEqual([true, ['backdrop-filter', 'mask-image', 'filter', 'mix-blend-mode']]);
  expect(warnings[2]).toBe('CSS effect "filter" has no direct native primitive and will be stored as a layer effect.');
});

// Work that grows with the square of the text would run into the test's time limit.
test.each(['<svg ', '<svg><text>', 'url(   ', 'on', '< ', ' '])('a text full of "%s" is read in one go', (part) => {
  expect(validateHtmlCssSubset(`${part.repeat(300_000)}<script>`).valid).toBe(false);
});
