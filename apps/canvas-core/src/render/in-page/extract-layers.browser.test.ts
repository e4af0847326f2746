/*
 * Renders small pieces of HTML and CSS in a real document and checks which layers come back from
 * them. `compile` puts a base style and a frame into the page, places the sections in it, extracts
 * them and returns the result after a trip through JSON. `rootOf` and `innerOf` pick one layer out
 * of that result, and `treeOf` shortens a layer to tags and words where only the structure
 * matters. The tests share the one document, so what a test adds to head and body has to be gone
 * before the next test starts, or its rules would style that one too.
 */
import { afterEach, expect, test } from 'vitest';
import type { LayerNode } from '../../document/types';
import { CANVAS_BASE_RESET_CSS } from '../../markup/document-css';
import { drawablePrimitives } from '../../markup/safe-markup';
import { type ExtractedSection, extractSections } from './extract-layers';
import { placeSections } from './place-sections';

/**
 * Elements that `compile` found new in the head, kept for the clean-up. The list is not emptied
 * between tests, which does no harm, since removing an element that is already detached does
 * nothing.
 */
const added: Element[] = [];
// The spread copies `document.body.children` first. That collection is live and shrinks with each
// removal, so looping over it directly would skip elements.
afterEach(() => {
  for (const element of [...added, ...document.body.children]) element.remove();
});

/**
 * Builds a page from one section, or from several with `more`, and returns what was extracted, in
 * the order of the sections. The JSON trip drops keys whose value is `undefined`, so the tests see
 * absent keys where the extractor set `undefined`.
 */
function compile(html: string, css = '', more: readonly { html: string; css?: string }[] = []): ExtractedSection[] {
  // Has to be taken before the base style is appended. What is in the head later and not in this
  // set counts as added by this call, the base style included.
  const before = new Set(document.head.children);
  const base = document.head.appendChild(document.createElement('style'));
  base.dataset.canvasBase = '';
  // The brand colour is an unusual value on purpose of the checks: a layer that contains `rgb(1,
  // 2, 3)` has lost its token, while one with `var(--cv-color-brand)` has kept it.
  base.textContent = `${CANVAS_BASE_RESET_CSS} body { --cv-color-brand: rgb(1, 2, 3); --cv-space-m: 24px; }`;
  const frame = document.body.appendChild(document.createElement('div'));
  // This id makes the sections the content of a frame and not loose boxes of the page. A bare root
  // text therefore becomes a `span` that keeps its outer space, as the row "words beside an
  // element" expects.
  frame.dataset.frameId = 'f';
  // Gives percentages a known base of 600 by 400 pixels and makes the frame the box against which
  // absolutely placed roots are positioned.
  frame.style.cssText = 'position: relative; width: 600px; height: 400px';
  // Ids follow the position, so the first section is `sec_0` and the first of `more` is `sec_1`. A
  // section without `css` gets an empty style text.
  const sections = [{ html, css }, ...more].map(({ html: text, css: rules = '' }, index) => ({
    id: `sec_${index}`,
    html: text,
    css: rules,
  }));
  // The inner call runs first: it puts the sections into the frame and hands over the warnings
  // found on the way. Extraction then reads the rendered frame, so the two can't be swapped.
  const extracted = extractSections(frame, placeSections(frame, sections));
  // Compares by element and not by position, so head elements from the test runner stay, wherever
  // the new ones were inserted.
  added.push(...[...document.head.children].filter((element) => !before.has(element)));
  // As it leaves the page.
  return JSON.parse(JSON.stringify(extracted)) as ExtractedSection[];
}

/**
 * Later roots are ignored here. `expect.fail` throws, which lets the function promise a layer
 * without a cast.
 */
const rootOf = (html: string, css?: string): LayerNode => compile(html, css)[0]?.layers[0] ?? expect.fail('No layer');
/** The first layer inside the first root, which inherits. */
function innerOf(html: string, css?: string): LayerNode {
  const root = rootOf(html, css);
  // Covers both a root that is no frame, such as a `p` that holds nothing but words, and a frame
  // without children.
  return (root.kind === 'frame' && root.children[0]) || expect.fail('No layer inside');
}

/**
 * Short form of a layer: a text is "tag:words", a frame is a list that starts with its tag, and
 * other kinds are "kind:tag". So `['p', 'b:a', 'shape:br']` is a frame with a text and a line
 * break in it.
 */
type Tree = string | readonly (string | Tree)[];
function treeOf(layer: LayerNode): Tree {
  if (layer.kind === 'text') return `${layer.tag}:${layer.content}`;
  return layer.kind === 'frame' ? [layer.tag ?? '', ...layer.children.map(treeOf)] : `${layer.kind}:${layer.tag}`;
}

// White space is the main subject. A blank counts where the browser shows it: between two inline
// words it is a text of its own, between blocks or in a flex row it disappears, and at the end of
// a block it is cut, while a no-break space stays. The rows on empty elements show the other
// choice: an empty `td` or a painted `span` is a shape, but an empty `span` without paint stays a
// text with no words.
test.each<[string, string, Tree]>([
  ['words around a link', '<p>See <a>this</a>, now</p>', ['p', 'span:See ', 'a:this', 'span:, now']],
  ['a space at the end of a bold word', '<p><b>bold </b>text</p>', ['p', 'b:bold ', 'span:text']],
  ['a space before a mark', '<style>p::after { content: "b" }</style><p>a </p>', ['p', 'span:a ', 'span:b']],
  ['a space between two words', '<p><i>a</i> <i>b</i></p>', ['p', 'i:a', 'span: ', 'i:b']],
  ['no space between two boxes', '<div><div>a</div> <div>b</div></div>', ['div', 'div:a', 'div:b']],
  ['no space in a row', '<div style="display: flex"> a <b>b</b> </div>', ['div', 'span:a', 'b:b']],
  ['one text of two lines in a row', '<div style="display: flex">a <br> b<b>c</b></div>', ['div', 'span:a\nb', 'b:c']],
  ['a break without words in a row', '<div style="display: flex"><b>a</b><br></div>', ['div', 'b:a', 'shape:br']],
  ['one text around a comment', '<p>a <!-- x -->b<br>c</p>', ['p', 'span:a b', 'shape:br', 'span:c']],
  ['words around a placed one', '<p>a <b style="position: absolute">b</b> c</p>', ['p', 'span:a ', 'b:b', 'span: c']],
  ['words that belong together', '<p>10&nbsp;000 </p>', 'p:10\u00a0000'],
  ['lines of code', '<pre>a\n  b</pre>', 'pre:a\n  b'],
  ['an empty cell', '<table><tr><td></td><td>a</td></tr></table>', ['table', ['tbody', ['tr', 'shape:td', 'td:a']]]],
  ['a painted dot', '<div><span style="background: red"></span><span></span></div>', ['div', 'shape:span', 'span:']],
  ['styles inside', '<p><style>p { color: red }</style>a</p>', 'p:a'],
  ['nothing of a page’s head', '<html><head><title>Page</title></head><body><p>a</p></body></html>', 'p:a'],
  ['words beside an element', 'a <b>b</b>', 'span:a '],
])('%s', (_, html, tree) => {
  // Compares the whole tree exactly, so a superfluous blank text or wrapper fails as well as a
  // missing one.
  expect(treeOf(rootOf(html))).toEqual(tree);
});

// Expected values are what wins in the cascade, in the written form where that says more than the
// computed one. In the first row `.a.b` beats the later `.a` by specificity, so the width is 50%,
// and the height is 1px because an `!important` rule inside a layer beats one outside. A variable
// set on the element itself is resolved (`--own` becomes 7px), whereas the canvas tokens stay as
// `var()`. In the `rtl` row, start is the right side, so `inset-inline: 10px 30%` gives right 10px
// and left 30%, and the reverse for the `ltr` child.
test.each<[string, string, string, object]>([
  [
    'the rules that the browser applied, not the last ones',
    '<div class="a b">x</div>',
    `.a.b { width: 50% } .a { width: 10px } @media (min-width: 99999px) { .a.b { width: 1px } }
     @layer low { .a { height: 1px !important } } .a { height: 2px !important; &.b { margin: 3px } }`,
    { style: { width: '50%', height: '1px', margin: '3px' } },
  ],
  [
    'tokens, also in shorthands, but no variables that exist only here',
    '<div style="--own: 7px">x</div>',
    'div { background: var(--cv-color-brand); color: var(--cv-color-brand); width: var(--own); max-width: calc(50% - 1px) }',
    {
      style: { fill: 'var(--cv-color-brand)', width: '7px', maxWidth: 'calc(50% - 1px)' },
      typography: { color: 'var(--cv-color-brand)' },
    },
  ],
  [
    'tokens of borders, shadows, corners and distances as they are written, whole',
    '<div>x</div>',
    `div { border: 1px solid color-mix(in srgb, var(--cv-color-brand) 12%, white); border-left: 4px solid var(--cv-color-brand);
      border-radius: 0 0 calc(var(--cv-space-m) - 8px) 0; padding: var(--cv-space-m); padding-top: 0; gap: var(--cv-space-m);
      display: flex; background: linear-gradient(var(--cv-color-brand), red); outline: 1px solid var(--cv-color-brand);
      box-shadow: 0 1px 2px var(--cv-color-brand), inset 0 0 0 1px red }`,
    {
      layout: { padding: '0px var(--cv-space-m) var(--cv-space-m) var(--cv-space-m)', gap: 'var(--cv-space-m)' },
      style: {
        borderTop: '1px solid color-mix(in srgb, var(--cv-color-brand) 12%, white)',
        borderLeft: '4px solid var(--cv-color-brand)',
        radius: '0px 0px calc(var(--cv-space-m) - 8px) 0px',
        gradient: 'linear-gradient(var(--cv-color-brand), red)',
        shadow: '0 1px 2px var(--cv-color-brand)',
        stroke: { color: 'red', align: 'inside' },
        extraCss: { outline: '1px solid var(--cv-color-brand)' },
      },
    },
  ],
  [
    'places as numbers, others as they are written',
    '<div><p>x</p></div>',
    'div { position: absolute; left: 24px; top: 10%; right: 0 }',
    { style: { position: 'absolute', x: 24, top: '10%', right: '0px' } },
  ],
  [
    'a summary without its arrow, also in a list without signs',
    '<details open><summary>x</summary></details>',
    'details, summary { list-style: none }',
    { children: [{ tag: 'summary', style: { extraCss: { 'list-style-type': 'none' } } }] },
  ],
  [
    'grids with their tracks',
    '<div><p>x</p></div>',
    'div { display: grid; grid-template-columns: repeat(2, minmax(0, 1fr)); gap: 16px; padding: 8px 16px }',
    {
      layout: { display: 'grid', gridColumns: 'repeat(2, minmax(0px, 1fr))', gap: '16px', padding: '8px 16px' },
    },
  ],
  [
    'a dialog among the others',
    '<dialog open style="position: static">x</dialog>',
    '',
    { style: { position: 'static' } },
  ],
  [
    'a place in a grid',
    '<div style="grid-column: span 2; grid-row: var(--x, 3); flex: 1">x</div>',
    '',
    { style: { gridColumn: 'span 2', gridRow: '3', flex: '1 1 0%' } },
  ],
  [
    'a stroke, and one inside',
    '<div style="border: 1px dashed red; box-shadow: 0 1px 2px blue">x</div>',
    '',
    { style: { stroke: { width: 1, style: 'dashed', color: 'rgb(255, 0, 0)', align: 'center' } } },
  ],
  [
    'an inner shadow without a blur',
    '<div style="box-shadow: inset 0 0 0 2px red, 0 1px 2px blue">x</div>',
    '',
    {
      style: {
        stroke: { width: 2, style: 'solid', color: 'rgb(255, 0, 0)', align: 'inside' },
        shadow: 'rgb(0, 0, 255) 0px 1px 2px 0px',
      },
    },
  ],
  [
    'a tab with only a lower line',
    '<button style="background: none; border: 0; border-bottom: 2px solid red">x</button>',
    '',
    { style: { fill: 'transparent', borderTop: '0px', borderBottom: '2px solid rgb(255, 0, 0)' } },
  ],
  [
    'words filled with a gradient',
    '<h1 style="background: linear-gradient(red, blue); background-clip: text; -webkit-text-fill-color: transparent">x</h1>',
    '',
    { style: { extraCss: { 'background-clip': 'text', '-webkit-text-fill-color': 'transparent' } } },
  ],
  [
    'black outlines of pale letters',
    '<h1 style="color: white; -webkit-text-stroke: 1px black">x</h1>',
    '',
    { style: { extraCss: { '-webkit-text-stroke-width': '1px', '-webkit-text-stroke-color': 'black' } } },
  ],
  [
    'clamped and floating texts, and what is hidden',
    '<p style="display: -webkit-box; -webkit-line-clamp: 2; -webkit-box-orient: vertical; float: left; visibility: hidden">x</p>',
    '',
    {
      style: {
        extraCss: { display: '-webkit-box', '-webkit-line-clamp': '2', float: 'left', visibility: 'hidden' },
      },
    },
  ],
  [
    'lines that grow with their letters',
    '<div><b>x</b></div>',
    'div { font: 20px/1.3 serif } b { line-height: 32px }',
    { typography: { lineHeight: '1.3' }, children: [{ typography: { lineHeight: '32px' } }] },
  ],
  [
    'heights of the window as pixels, and margins that centre',
    '<div style="min-height: 100vh; margin: 0 auto; display: none">x</div>',
    '',
    { visible: false, style: { minHeight: `${innerHeight}px`, margin: '0px auto' } },
  ],
  [
    'a margin that will take the room once there is some',
    '<div><b>x</b></div>',
    'div { display: flex; flex-direction: column } b { margin-top: auto }',
    { children: [{ style: { margin: 'auto 0px 0px 0px' } }] },
  ],
  [
    'the sides where a browser puts start and end',
    '<div dir="rtl"><b>x</b><i dir="ltr">x</i><u>x</u></div>',
    `div { position: relative; border-inline-start: 2px solid red } b, i { position: absolute; inset-inline: 10px 30% }
      u { position: absolute; inset-inline-start: 10px; right: 20px; margin-inline-end: auto }`,
    {
      style: { borderRight: '2px solid rgb(255, 0, 0)' },
      children: [
        { style: { right: '10px', left: '30%' } },
        { style: { x: 10, right: '30%' } },
        { style: { right: '20px' } },
      ],
    },
  ],
])('a layer keeps %s', (_, html, css, expected) => {
  // Checks the named properties and ignores further ones, so a row says nothing about what else
  // the layer carries. Arrays are stricter: their length has to match.
  expect(rootOf(html, css)).toMatchObject(expected);
});

// A computed style gives pixels for tracks, widths and heights even where none were written. If
// those were stored, the layer would stay at the size it had in this frame of 600 by 400 pixels.
test('rows, overlays and boxes that nobody gave a size grow with what is around them', () => {
  // The `i` and the `::before` share one rule, so an element and a pseudo-element have to lead to
  // the same style.
  const css = `.grid { display: grid } .hero { position: relative; height: 90px }
    .hero i, .hero::before { content: ''; position: absolute; inset: 0; background: red }`;
  const grid = rootOf('<div class="grid"><p>a</p></div>', css);
  // Exact comparison, because the point is what must be absent: no columns, although the browser
  // computes one for the single paragraph.
  expect(grid.layout).toEqual({ display: 'grid' });
  const hero = rootOf('<div class="hero"><i></i></div>', css);
  // `inset: 0` appears as x and y 0 and as right and bottom 0px. No width or height may be beside
  // them, as those would hold the overlay at its present size.
  for (const { style } of hero.kind === 'frame' ? hero.children : []) {
    expect(style).toEqual({ position: 'absolute', x: 0, y: 0, right: '0px', bottom: '0px', fill: 'rgb(255, 0, 0)' });
  }
});

// An absolutely placed element without `top` stands where it would have been in the flow. The
// browser reports an inline one as `block` once it is absolute, and a block would begin below the
// words, so the inline character has to be put back.
test('what is placed only across begins in its line, not below', () => {
  const css = `p::after { content: '+' } p i { background: red } p i, p::after { position: absolute; right: 0 }`;
  const line = rootOf('<p>a<i></i><b style="display: inline-flex; position: absolute">b</b></p>', css);
  // Leaves out the text "a" at the front. What remains is the `i`, the `b` and the `::after`, in
  // that order.
  const displays = line.kind === 'frame' ? line.children.slice(1).map(({ layout }) => layout?.display) : [];
  // The `b` was written as `inline-flex` and keeps that, while the two plain inline ones become
  // `inline-block`.
  expect(displays).toEqual(['inline-block', 'inline-flex', 'inline-block']);
});

// These pseudo-elements paint nothing, yet three of the four change the layout around them.
// Dropping those would move or shrink the content.
test('what holds a place without being seen stays', () => {
  // The padding of 56.25% is relative to the width and so reserves a 16 by 9 area. The empty item
  // in the flex row takes part in the distribution of room, and the one with `clear` makes the box
  // enclose its floats.
  const css = `.video::before { content: ''; display: block; padding-top: 56.25% }
    .row { display: flex } .row::after { content: '' } .floats::after { content: ''; display: table; clear: both }
    .none::before { content: ''; position: absolute; height: 9px }`;
  // Counts shapes alone, because the paragraph beside the pseudo-element is a text layer.
  const inside = (className: string) => {
    const layer = rootOf(`<div class="${className}"><p>a</p></div>`, css);
    return layer.kind === 'frame' ? layer.children.filter(({ kind }) => kind === 'shape') : [];
  };
  expect(inside('video')).toMatchObject([{ name: 'Spacer', layout: { padding: '56.25% 0px 0px 0px' } }]);
  expect(inside('row')).toHaveLength(1);
  expect(inside('floats')).toMatchObject([{ style: { extraCss: { clear: 'both' } } }]);
  // The absolute one is outside the flow and has no paint, so its 9px of height affect nothing and
  // no layer is made for it.
  expect(inside('none')).toEqual([]);
});

// The rows deal with inheritance. A value that equals what the parent hands down is left out, but
// one that sets the text apart from its parent or from the habit of its tag has to be stored, even
// when it is an initial value: the upright `em` needs `normal`, or it would be drawn italic.
test.each<[string, string, object]>([
  ['what the parent gives is not repeated', '<div style="font: 20px Arial"><p style="margin: 0">x</p></div>', {}],
  [
    'an upright word',
    '<div style="font-style: italic"><em style="font-style: normal">x</em></div>',
    { fontStyle: 'normal' },
  ],
  [
    'small letters',
    '<div style="text-transform: uppercase"><p style="text-transform: none">x</p></div>',
    { textTransform: 'none' },
  ],
  ['a heavy word', '<div><b style="font-weight: 900">x</b></div>', { fontWeight: '900' }],
  [
    'a plain link',
    '<div><a href="#" style="color: inherit; text-decoration: none">x</a></div>',
    { textDecoration: 'none' },
  ],
  [
    'a text from the right',
    '<div style="text-align: left"><p dir="rtl" style="text-align: start">x</p></div>',
    { textAlign: 'right' },
  ],
  [
    'a line of its own kind',
    '<div><u style="text-decoration: underline wavy red">x</u></div>',
    { textDecoration: 'underline wavy rgb(255, 0, 0)' },
  ],
])('of a text inside: %s', (_, html, typography) => {
  // The fallback turns a missing typography into an empty object, so the row that expects nothing
  // gets through here.
  expect(innerOf(html).typography ?? {}).toEqual(expect.objectContaining(typography));
  // `objectContaining({})` accepts whatever it is given, so the row with no expected properties
  // needs this stricter check.
  if (Object.keys(typography).length === 0) expect(innerOf(html).typography).toBeUndefined();
});

// Fields hold their words in values and attributes and not in child nodes, so their layers are
// built from the state of the field. A password of three characters shows three dots, and a
// progress of 1 out of 4 gives a bar of 25%. The textarea with 4 rows of 30px has 120px of lines,
// and the other 6px up to 126px are its own padding and borders above and below. With `appearance:
// none` the drawn parts of the browser go, and the pseudo-elements of the page take their place.
test.each<[string, string, object]>([
  ['<input value="Ada">', '', { kind: 'text', tag: 'div', content: 'Ada', layout: { align: 'center' } }],
  [
    '<input placeholder="Name">',
    'input::placeholder { color: red }',
    { content: 'Name', typography: { color: 'rgb(255, 0, 0)' } },
  ],
  ['<input type="password" value="abc">', '', { content: '•••' }],
  ['<input type="submit">', '', { tag: 'button', content: 'Submit' }],
  [
    '<select><option>a<option selected>b</select>',
    '',
    { kind: 'frame', children: [{ content: 'b' }, { name: 'Arrow' }] },
  ],
  ['<select style="appearance: none"><option>a</select>', '', { kind: 'text', content: 'a' }],
  ['<progress value="1" max="4"></progress>', '', { kind: 'path', primitives: [{ tag: 'rect' }, { tag: 'path' }] }],
  ['<textarea>a\nb</textarea>', '', { content: 'a\nb', typography: { whiteSpace: 'pre-wrap' } }],
  [
    '<select multiple><optgroup label="a"><option selected>b</select>',
    '',
    { kind: 'frame', children: [{ content: 'a' }, { content: 'b', style: { fill: 'rgb(206, 206, 206)' } }] },
  ],
  [
    '<textarea rows="4">a</textarea>',
    'textarea { height: auto; font: 20px/30px Arial }',
    { style: { height: '126px' } },
  ],
  [
    '<input type="checkbox" checked>',
    'input { appearance: none } input::before { content: ""; position: absolute; box-shadow: 4px 4px 0 2px red }',
    { kind: 'frame', children: [{ kind: 'shape', style: { shadow: 'rgb(255, 0, 0) 4px 4px 0px 2px' } }] },
  ],
  [
    '<progress value="1" max="4"></progress>',
    `progress { appearance: none; --bar: red } progress::-webkit-progress-bar { background: blue }
      progress::-webkit-progress-value { background: var(--bar) }`,
    {
      kind: 'frame',
      children: [
        {
          style: { fill: 'rgb(0, 0, 255)', width: '100%' },
          children: [{ kind: 'shape', style: { fill: 'rgb(255, 0, 0)', width: '25%' } }],
        },
      ],
    },
  ],
  ['<input type="checkbox" checked>', '', { kind: 'path', primitives: [{ tag: 'rect' }, { tag: 'path' }] }],
])('the field %s shows its words', (html, css, expected) => {
  expect(rootOf(html, css)).toMatchObject(expected);
});

// A percentage needs a box whose width doesn't depend on its content. An `inline-block` takes its
// width from the field, so there the percentage would have nothing to refer to and pixels are
// stored instead.
test('a field keeps the width that a box around it relies on', () => {
  const widthIn = (display: string) =>
    innerOf(`<div style="display: ${display}"><input value="a" style="width: 100%"></div>`).style?.width;
  expect(widthIn('block')).toBe('100%');
  // Accepts 100px up to just under 200px, since the natural width of a field depends on the fonts
  // of the machine.
  expect(widthIn('inline-block')).toMatch(/^1\d\d(?:\.\d+)?px$/);
});

// The attributes stand in for the size as long as the picture has not loaded. Written styles win
// over them, so 40px beats `width="120"` in the second row.
test.each<[string, object]>([
  ['<img src="cat.jpg" width="120" height="50%" alt="Cat">', { name: 'Cat', style: { width: '120px', height: '50%' } }],
  ['<img src="cat.jpg" width="120" style="width: 40px">', { style: { width: '40px' } }],
  [`<img src="data:image/svg+xml,${encodeURIComponent('<svg xmlns="http://www.w3.org/2000/svg"/>')}" width="9">`, {}],
])('%s keeps its size', (html, expected) => {
  expect(rootOf(html)).toMatchObject({ kind: 'image', ...expected });
});

// Both pictures raise the same warning, and the section collects warnings in a set, which leaves
// one.
test('a picture that will not be shown is told once', () => {
  const [section] = compile('<div><img src="cat.jpg"><img src="data:image/png;base64,AAAA"></div>');
  expect(section?.warnings).toEqual([expect.stringContaining('not shown')]);
});

// A `colspan` of 9 goes beyond the two columns that the table has, so the expected span is cut to
// 2.
test('rows become grids with the same columns where a cell spans several', () => {
  // The parser adds a `tbody` around the rows, which is why the rows are one level deeper than the
  // HTML suggests.
  const table = rootOf('<table><tr><td>a</td><td>b</td></tr><tr><td colspan="9">c</td></tr></table>');
  const [body] = table.kind === 'frame' ? table.children : [];
  const [first, second] = body?.kind === 'frame' ? body.children : [];
  // The pattern stands for exactly two tracks. Each `minmax` has one blank inside, so two of them
  // make four parts separated by blanks, whatever widths the fonts lead to.
  expect(first?.layout).toMatchObject({
    display: 'grid',
    gridColumns: expect.stringMatching(/^minmax\S+ \S+ minmax\S+ \S+$/),
  });
  // Rows are separate grids here, so cells line up between them only if both have identical
  // tracks.
  expect(second?.layout).toEqual(first?.layout);
  expect(second).toMatchObject({ children: [{ content: 'c', style: { gridColumn: 'span 2' } }] });
  expect(table).toMatchObject({ layout: { display: 'flex', direction: 'column' } });
});

// With separate borders the spacing also lies along the outer edge of the table, so it is added to
// the padding: 16 + 4 gives 20px above and below, 20 + 4 gives 24px at the sides. With collapsed
// borders CSS applies neither the spacing nor the padding of a table.
test('a table with wide cells keeps its padding, which counts only where cells have lines of their own', () => {
  const html = '<table><tr><td>a</td><td>b</td></tr><tr><td colspan="2">c</td></tr></table>';
  const css = 'table { padding: 16px 20px; border-spacing: 4px }';
  expect(rootOf(html, css).layout?.padding).toBe('20px 24px 20px 24px');
  expect(rootOf(html, `${css} table { border-collapse: collapse }`).layout).not.toHaveProperty('padding');
});

// A cell that reaches over two rows can't sit in a grid made for one row. The table itself becomes
// the grid, and body and rows turn into `contents`, which have no box and so can't paint. Their
// lines and backgrounds have to move to the cells.
test('a table with tall cells becomes one grid, in which cells show what their rows did', () => {
  const css = `table { border-collapse: collapse } tr { border-bottom: 1px solid red } tr:last-child { background: blue }`;
  const table = rootOf(
    '<table><tr><th rowspan="2">a</th><th colspan="2">b</th></tr><tr><td>c</td><td>d</td></tr></table>',
    css,
  );
  // Expects three tracks: one for "a" and two below the wide "b".
  expect(table.layout).toMatchObject({
    display: 'grid',
    gridColumns: expect.stringMatching(/^(?:minmax\S* \S+ ?){3}$/),
  });
  const [body] = table.kind === 'frame' ? table.children : [];
  const [head, row] = body?.kind === 'frame' ? body.children : [];
  expect([body, head, row].map((part) => part?.layout?.display)).toEqual(['contents', 'contents', 'contents']);
  // Cells name their start line, because column 1 of the second row is already taken by "a". The
  // red line of the first row now belongs to "a" itself.
  expect(head).toMatchObject({
    children: [
      {
        content: 'a',
        style: { gridColumn: '1 / span 1', gridRow: '1 / span 2', borderBottom: '1px solid rgb(255, 0, 0)' },
      },
      { content: 'b', style: { gridColumn: '2 / span 2', gridRow: '1 / span 1' } },
    ],
  });
  // What "c" and "d" have in common: both are in the second row and carry the blue of
  // `tr:last-child`. They start at column 2 and 3.
  const second = { gridRow: '2 / span 1', fill: 'rgb(0, 0, 255)' };
  expect(row).toMatchObject({
    children: [{ style: { ...second, gridColumn: '2 / span 1' } }, { style: { ...second, gridColumn: '3 / span 1' } }],
  });
});

// The `open-quote` on the paragraph is included because it has to become a real character,
// whatever happens to the `q` next to it.
test('a quotation has the marks of its tag, or its own', () => {
  const tree = (css: string) => treeOf(rootOf('<p><q>a</q></p>', `${css} p::before { content: open-quote }`));
  // Without pseudo-elements of its own the layer keeps the tag `q`, so the browser goes on drawing
  // its marks and they need not be in the words.
  expect(tree('')).toEqual(['p', 'span:“', 'q:a']);
  // Here the marks are layers, so the tag has to change to `span`. With `q` the browser's marks
  // would appear in addition.
  expect(tree('q::before { content: "»" } q::after { content: "«" }')).toEqual([
    'p',
    'span:“',
    ['span', 'span:»', 'span:a', 'span:«'],
  ]);
});

// The list starts at 1 and each item adds 2, so the first item is 3 (III) and the second 5 (V).
// The inner list opens a counter of its own that also goes from 1 to 3, which `counters` joins
// with the outer one to "3.3".
test('counted numbers become words, and those that can’t be told a warning', () => {
  // The doubled backslash leaves `\a` for CSS, its escape for a line break. `constructor` is a
  // counter that nobody set and also a name that plain JavaScript objects inherit, so it must
  // still count as 0.
  const css = `ol { counter-reset: step 1 } li { counter-increment: step 2; display: block }
    li::before { content: "Nr. " counter(step, upper-roman) "\\a " } li li::before { content: counters(step, ".") }
    p::before { content: counter(step, hebrew) } h1::before { content: counter(constructor) }`;
  const [section] = compile('<ol><li>a<ol><li>b</li></ol></li><li>c</li></ol><p>d</p><h1>e</h1>', css);
  // Flattens the layers to their words in document order. Shapes and other kinds add nothing.
  const words = (layer: LayerNode): string[] =>
    layer.kind === 'frame' ? layer.children.flatMap(words) : layer.kind === 'text' ? [layer.content] : [];
  expect(section?.layers.flatMap(words)).toEqual(['Nr. III\n', 'a', '3.3', 'b', 'Nr. V\n', 'c', 'd', '0', 'e']);
  // One warning, which names the paragraph and the expression. The unset counter of the heading
  // raises none, since 0 is a proper result for it.
  expect(section?.warnings).toEqual([expect.stringMatching(/“d”.*counter\(step, hebrew\)/)]);
});

// A closed `details` shows its summary alone. The rest stays in the tree as invisible layers, bare
// text included, so no content is lost.
test('what is folded away stays hidden, and a list goes on where it began', () => {
  const [details, list] =
    compile(
      '<details><summary>a</summary>b<p>c</p></details><ol start="3" style="list-style: decimal"><li>d</li></ol>',
    )[0]?.layers ?? [];
  expect(details).toMatchObject({ children: [{ content: 'a' }, { visible: false }, { visible: false }] });
  // `toMatchObject` above would not notice an extra `visible` on the summary, so its absence is
  // checked on its own.
  expect(details?.kind === 'frame' && details.children[0]?.visible).toBeUndefined();
  // The sign is a quoted string with a full stop and a blank, so it no longer depends on the
  // position of the item in its list.
  const signOf = (text: string) => ({ style: { extraCss: { 'list-style-type': text } } });
  expect(list).toMatchObject({ children: [signOf('"3. "')] });
  // A reversed list of three starts at 3 (C). The `value` sets the second item to 9 (I), and the
  // third counts down from there to 8 (H).
  const counted = rootOf(
    '<ol reversed><li>a</li><li value="9">b</li><li>c</li></ol>',
    'ol { list-style: upper-alpha }',
  );
  // With no signs to show, the number must not come back as a style of the item.
  expect(rootOf('<ol start="3" style="list-style: none"><li>a</li></ol>')).not.toMatchObject({
    children: [{ style: {} }],
  });
  expect(counted).toMatchObject({ children: [signOf('"C. "'), signOf('"I. "'), signOf('"H. "')] });
});

// The rules apply to both paragraphs, except that the second switches its `::after` off, and the
// `div` matches none of them.
test('what stands before and after an element, and its first letter', () => {
  // The arrow's content has double quotes inside single ones, so the quotes belong to the words
  // and are expected in the text.
  const css = `p::before { content: ''; position: absolute; width: 6px; height: 6px; background: red; border-radius: 50% }
    p::after { content: '"→"' } .b::after { content: none } p::first-letter { color: blue }`;
  const [first, second] = compile('<p>a</p><p class="b">b</p><div>c</div>', css)[0]?.layers ?? [];
  const [dot, words, arrow] = first?.kind === 'frame' ? first.children : [];
  expect(dot).toMatchObject({ kind: 'shape', shape: 'ellipse', style: { width: '6px', fill: 'rgb(255, 0, 0)' } });
  expect(words).toMatchObject({ content: 'a' });
  expect(arrow).toMatchObject({ kind: 'text', content: '"→"' });
  // Two children and no third: the match on arrays checks the length, so a leftover arrow would
  // fail here.
  expect(second).toMatchObject({ kind: 'frame', children: [{ kind: 'shape' }, { content: 'b' }] });
  expect(first?.pseudoCss).toEqual([{ pseudo: '::first-letter', decls: { color: 'rgb(0, 0, 255)' } }]);
  expect(compile('<div>c</div>', css)[0]?.layers[0]?.pseudoCss).toBeUndefined();
});

test('a drawing keeps only the shapes that are seen, with the look that their groups give them', () => {
  const layer = rootOf(`<svg width="24" height="12" viewBox="0 0 48 24">
    <defs><linearGradient id="g"><stop stop-color="#000" /><stop stop-color="#fff" stop-opacity="0" /></linearGradient>
      <clipPath id="c"><rect width="9" height="9" /></clipPath></defs>
    <g transform="translate(10 20)" opacity="0.5" fill="red"><path d="M0 0h9v9z" opacity="0.5" /></g>
    <circle r="4" fill="url(#g)" stroke="blue" /><rect width="1" height="1" visibility="hidden" />
  </svg>`);
  expect(layer).toMatchObject({ kind: 'path', viewBox: '0 0 48 24', style: { width: '24px', height: '12px' } });
  expect(layer.kind === 'path' && layer.primitives).toEqual([
    {
      tag: 'path',
      d: 'M0 0h9v9z',
      attrs: { fill: 'rgb(255, 0, 0)', opacity: '0.25', transform: 'matrix(1 0 0 1 10 20)' },
    },
    { tag: 'circle', attrs: { r: '4', fill: 'rgba(0, 0, 0, 0.5)', stroke: 'rgb(0, 0, 255)' } },
  ]);
});

/**
 * Gives an empty list for other kinds of layers, so it can be used on whole lists without a check
 * before.
 */
const shapesOf = (layer: LayerNode) => (layer.kind === 'path' ? layer.primitives : []);

// Reading and drawing have separate ideas of which attributes a shape may have. This keeps the two
// in step.
test('nothing that a shape was read with is lost when its layer is drawn', () => {
  const shapes = shapesOf(
    rootOf(`<svg viewBox="0 0 36 36"><circle r="15" fill="none" stroke="red" stroke-dasharray="25 100" pathLength="100"
      stroke-dashoffset="3" vector-effect="non-scaling-stroke" stroke-miterlimit="9" paint-order="stroke" /></svg>`),
  );
  // Needed before the comparison below, which would also succeed if an attribute had already been
  // lost while reading.
  expect(shapes[0]?.attrs).toMatchObject({ pathLength: '100', 'vector-effect': 'non-scaling-stroke' });
  // Unequal as soon as the drawing side drops or changes an attribute that the reading side let
  // through.
  expect(drawablePrimitives(shapes)).toEqual(shapes);
});

// The symbol of 10 by 10 is fitted into 20 by 30: the smaller factor, 2, applies to both
// directions, and the 10 left over in height are halved to centre it, so y is 4 + 5 = 9.
// `currentColor` is red because it is resolved where the symbol is used and not where it is
// defined. The group that refers to itself has to end without shapes.
test('what is drawn by reference stands where it is shown, in its size and colours', () => {
  const { layers = [] } =
    compile(`<svg width="0" height="0"><symbol id="dot" viewBox="0 0 10 10" fill="none"><circle r="5" stroke="currentColor" /></symbol></svg>
    <svg viewBox="0 0 99 99" style="color: red"><defs><rect id="bar" width="2" height="9" /><g id="loop"><use href="#loop" /></g></defs>
      <use href="#bar" x="3" fill="blue" /><use href="#dot" y="4" width="20" height="30" /><use href="#loop" /></svg>`)[0] ??
    {};
  // The first drawing has no size and just holds the symbol, so it makes no layer of its own.
  expect(layers).toHaveLength(1);
  expect(layers[0]).toMatchObject({
    primitives: [
      { tag: 'rect', attrs: { fill: 'rgb(0, 0, 255)', transform: 'matrix(1 0 0 1 3 0)' } },
      { tag: 'circle', attrs: { fill: 'none', stroke: 'rgb(255, 0, 0)', transform: 'matrix(2 0 0 2 0 9)' } },
    ],
  });
});

// Two kinds of failure: a reference to nothing, and references that multiply beyond a limit.
test('references that can’t be drawn are told', () => {
  // Each group uses the one before it twice, so `g20` stands for 2 to the power of 20 paths, over
  // a million, from a few lines of markup.
  const doubled = Array.from({ length: 20 }, (_, at) => `<g id="g${at + 1}">${`<use href="#g${at}" />`.repeat(2)}</g>`);
  const html = `<svg><defs><g id="g0"><path d="M0 0h9" /></g>${doubled.join('')}</defs><use href="#g20" /></svg>`;
  const [section] = compile(`${html}<svg><use href="#missing" /></svg>`);
  // The limit has to stop the work early, or this test would run out of time or memory long before
  // the warning.
  expect(section?.layers.flatMap(shapesOf).length).toBeLessThanOrEqual(2000);
  expect(section?.warnings).toEqual([
    expect.stringContaining('more than 2000 shapes'),
    expect.stringContaining('#missing'),
  ]);
});

// The shape reaches to 50 in both directions. A clip 99 wide leaves it whole and goes unmentioned,
// whereas one 20 wide would cut it and is named together with the mask.
test('what no shape can hold is told, but no clip that cuts nothing', () => {
  // The number serves as the width and as part of the id, so the two drawings have different clip
  // paths.
  const drawing = (
    clip: string,
  ) => `<svg width="99" height="99"><defs><clipPath id="c${clip}"><rect width="${clip}" height="99" />
    </clipPath><mask id="m" /></defs><g clip-path="url(#c${clip})"><path d="M0 0h50v50z" mask="url(#m)" /></g></svg>`;
  const warnings = ['99', '20'].map((clip) => compile(drawing(clip))[0]?.warnings);
  expect(warnings).toEqual([[expect.stringContaining(': mask.')], [expect.stringContaining(': clip-path, mask.')]]);
});

// The head is 10 units drawn 5 wide, which halves it, and the stroke width of 2 doubles it again,
// so the scale is 1. At the end, its point (10, 5) has to meet (50, 20), a shift of 40 and 15. At
// the start it is turned round, so (10, 5) meets (10, 20) with a shift of 20 and 25.
test('arrow heads become shapes at the ends of their line', () => {
  const [line, start, end] = shapesOf(
    rootOf(`<svg width="99" height="99"><marker id="head" viewBox="0 0 10 10" markerWidth="5" markerHeight="5" refX="10" refY="5"
      orient="auto-start-reverse"><path d="M0 0l10 5l-10 5z" fill="context-stroke" /></marker>
      <line x1="10" y1="20" x2="50" y2="20" stroke="red" stroke-width="2" marker-start="url(#head)" marker-end="url(#head)" /></svg>`),
  );
  expect(line?.tag).toBe('line');
  // `context-stroke` takes the colour of the line that the marker belongs to, here red.
  expect(start?.attrs).toMatchObject({ fill: 'rgb(255, 0, 0)', transform: 'matrix(-1 0 0 -1 20 25)' });
  expect(end?.attrs.transform).toBe('matrix(1 0 0 1 40 15)');
});

// A marker can't be a layer, because the browser draws it with its item, so its look is kept as
// declarations beside the item.
test('the signs of a list keep their own look', () => {
  const list = rootOf('<ul><li>a</li></ul>', 'li::marker { color: var(--cv-color-brand); content: "✓ " }');
  const decls = { color: 'var(--cv-color-brand)', content: '"✓ "' };
  expect(list).toMatchObject({ children: [{ pseudoCss: [{ pseudo: '::marker', decls }] }] });
});

// Colours reach a layer by many ways: inherited, through a field's drawn parts, through a
// placeholder or as one of several backgrounds. In these rows the name of the token has to survive
// and not its present value.
test.each([
  ['a link that inherits it', '<p style="color: TOKEN">a <a href="#" style="color: inherit">b</a></p>'],
  ['the arrow of a list', '<select style="color: TOKEN"><option>a</select>'],
  ['a tick', '<p style="accent-color: TOKEN"><input type="checkbox" checked></p>'],
  ['a hint', '<style>input::placeholder { color: TOKEN }</style><input placeholder="a">'],
  ['outlines of letters', '<h1 style="-webkit-text-stroke: 1px TOKEN">a</h1>'],
  ['a background of several layers', '<p style="background: linear-gradient(TOKEN, red), TOKEN">a</p>'],
])('%s follows the token of its colour', (_, html) => {
  // Searching the text of the whole layer finds the colour at whatever depth it is stored.
  const layer = JSON.stringify(rootOf(html.replaceAll('TOKEN', 'var(--cv-color-brand)')));
  expect(layer).toContain('--cv-color-brand');
  // The value that `compile` gives the token. Finding it would mean that a part of the layer was
  // resolved and no longer follows the token.
  expect(layer).not.toContain('rgb(1, 2, 3)');
});

// `mark` has a text colour from the browser's own styles, so the inheritance from the `div` ends
// there and its icon is black.
test('icons keep the token of their colour, also an inherited one', () => {
  const icon = '<span data-canvas-icon="lucide:star"><svg></svg></span>';
  const layer = rootOf(`<div>${icon}<mark>${icon}</mark></div>`, 'div { color: var(--cv-color-brand) }');
  const [own, marked] = layer.kind === 'frame' ? layer.children : [];
  expect(own).toMatchObject({ kind: 'icon', color: 'var(--cv-color-brand)' });
  expect(marked).toMatchObject({ children: [{ color: 'rgb(0, 0, 0)' }] });
});

// An id is taken over once. The second "title" would be ambiguous and "no way" contains a blank,
// so both get a generated id.
test('icons and names; ids only when others can refer to them', () => {
  // The specification names catalogue and icon, separated by a colon. The drawing inside is empty,
  // since the attributes say enough.
  const icon =
    '<span data-canvas-icon="varnok:star" data-icon-size="20" data-icon-sw="2" style="color: red; margin: 4px"><svg></svg></span>';
  const [first, second, third, fourth] =
    compile(
      `<p data-layer-id="title" data-layer-name="Title">a</p><p data-layer-id="title">b</p><p data-layer-id="no way">c</p>${icon}`,
    )[0]?.layers ?? [];
  expect(first).toMatchObject({ id: 'title', name: 'Title' });
  expect([second, third].map((layer) => layer?.id)).toEqual([
    expect.stringMatching(/^lyr_/),
    expect.stringMatching(/^lyr_/),
  ]);
  const look = { size: 20, strokeWidth: 2, color: 'rgb(255, 0, 0)', style: { margin: '4px' } };
  expect(fourth).toMatchObject({ kind: 'icon', catalog: 'varnok', iconName: 'star', ...look });
  // The box of an icon merely centres its drawing, so a layout would tell nothing about this icon.
  expect(fourth?.layout).toBeUndefined();
});

// The first section sets 60px and the second 20px for the same selector. The width of 9px, written
// in the first alone, reaches the other two. The third has no rules and gets 20px, the last one
// written, while the first keeps its own 60px.
test('styles count for all sections, and where they differ each section has its own', () => {
  const title = '<h2>a</h2>';
  const sections = compile(title, 'h2 { font-size: 60px; width: 9px }', [
    { html: title, css: 'h2 { font-size: 20px }' },
    { html: title },
  ]);
  const looks = sections.map(({ layers: [layer] }) => [layer?.typography?.fontSize, layer?.style?.width]);
  expect(looks).toEqual([60, 20, 20].map((size) => [size, '9px']));
});

// The first section closes more than it opened and leaves a tag, a comment and a rule open. In one
// common text, the comment would swallow the second section and the open rule its styles.
test('what one section leaves open takes nothing from the next', () => {
  const [first, second] = compile('<div><b>a</div></div></div><!-- ', '.a { color: red', [
    { html: '<p class="b" style="opacity: 0.5">b</p>text', css: '.b { width: 5px }' },
  ]);
  expect(first?.layers).toHaveLength(1);
  expect(second?.layers).toMatchObject([
    { tag: 'p', sectionId: 'sec_1', style: { width: '5px' } },
    { content: 'text' },
  ]);
  // One entry, under the id of the paragraph. The bare text beside it has none, and neither do
  // properties that have their initial value.
  expect(second?.sourceStyles).toEqual({ [second?.layers[0]?.id ?? '']: { opacity: '0.5' } });
});
