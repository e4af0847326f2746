/*
 * Checks how icon tags are found in HTML text, how they turn into spans, and how style rules
 * written for them follow. The tables pair an input with its exact output, so the order of
 * attributes and the spacing of the written markup are part of what is fixed here.
 */
import { expect, test } from 'vitest';
import { extractIconsFromHtml, prepareIconsInHtml } from './icon-tags';
import { sectionStyles } from './section-styles';

// The catalogue word is case-sensitive while icon names are lowered. Of "a:b:c" the second piece
// counts; "x:" has an empty one, so the whole name is kept. An unquoted or empty name yields no
// icon.
test.each([
  ['<icon name="varnok:Nib">', [{ catalog: 'varnok', iconName: 'nib' }]],
  ['<icon name="Varnok:nib">', [{ catalog: 'lucide', iconName: 'nib' }]],
  ['<ICON data-layer-name="x" name = \' star \'/></icon>', [{ catalog: 'lucide', iconName: 'star' }]],
  [
    '<icon name="a:b:c"><icon name="x:">',
    [
      { catalog: 'lucide', iconName: 'b' },
      { catalog: 'lucide', iconName: 'x:' },
    ],
  ],
  ['<icon name=star><icon name=""><icons name="x">', []],
])('icons of %s', (html, icons) => {
  expect(extractIconsFromHtml(html)).toEqual(icons);
});

// Each open tag would make the pattern scan to the end of the text again, which grows with the
// square of 300,000; only text up to the last ">" is searched.
test('a section of tags that never end takes no longer than another', () => {
  const open = '<icon '.repeat(300_000);
  expect(extractIconsFromHtml(open)).toEqual([]);
  expect(prepareIconsInHtml(`<icon name="a">${open}`).endsWith(`</span>${open}`)).toBe(true);
});

test.each([
  ['/* @a */ icon, .a > icon.b:hover { color: red }', '/* @a */ SPAN, .a > SPAN.b:hover { color: red }'],
  [
    '.icon, #icon, icon-bar, [name="icon"] { grid-area: icon }',
    '.icon, #icon, icon-bar, [name="icon"] { grid-area: icon }',
  ],
  [
    '@media print { b {} icon { top: 0 } } @container icon (width > 9px) {}',
    '@media print { b {} SPAN { top: 0 } } @container icon (width > 9px) {}',
  ],
])('rules that mean icons reach the spans: %s', (css, expected) => {
  // The :where() part adds no specificity, so the span selector weighs as much as the bare tag
  // name did.
  const reached = expected.replaceAll('SPAN', 'span:where([data-canvas-icon])');
  expect(prepareIconsInHtml(`<style>${css}</style>`)).toBe(`<style>${reached}</style>`);
  expect(sectionStyles([{ id: 'a', css }])).toEqual([reached]);
});

test('icon tags become spans that remember what was asked for', () => {
  const box16 =
    'display: inline-flex; align-items: center; justify-content: center; flex-shrink: 0; width: 16px; height: 16px';
  // "-3" doesn't start with a digit, so the default of 16 applies.
  expect(prepareIconsInHtml('<b><icon name="star" size="-3" data-layer-name="A &amp; B"></b><icon>')).toBe(
    `<b><span data-canvas-icon="lucide:star" data-icon-size="16" data-layer-name="A &amp; B" style="${box16}"></span></b><icon>`,
  );
  // Sizes may be unquoted, unlike names. The title is dropped, and the tag's own style comes
  // before the box and the colour.
  const all = `<icon name='a' size=20.5 stroke-width="1" color="red" style='font: "x"' id="i" class="c" data-layer-id="l" title="t"/>`;
  expect(prepareIconsInHtml(all, (_, name, size, width) => `${name} ${size} ${width}`)).toBe(
    `<span data-canvas-icon="lucide:a" data-icon-size="20.5" data-icon-sw="1" data-icon-color="red" data-layer-id="l" id="i" class="c" style="font: &quot;x&quot;; ${box16.replaceAll('16px', '20.5px')}; color: red">a 20.5 1</span>`,
  );
});
