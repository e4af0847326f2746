/*
 * Covers the way from a layer to its markup in one place: the style declarations, the line
 * drawing, the HTML with its style text, and the icon tags in HTML that was written by hand. Most
 * checks are tables of an input and its exact output text, so a changed order of declarations or
 * attributes fails them. The declaration tests go through inlineStyle, which makes a list of
 * declarations readable as one string.
 */
import { expect, test } from 'vitest';
import type { LayerNode, PseudoCssRule } from '../document/types';
import { box, documentWith, frame, icon, path, shape, text } from '../testing/documents';
import { frameCssDeclarations, inlineStyle, layerCssDeclarations, resolveLineRenderProps } from './css-declarations';
import { extractIconsFromHtml, prepareIconsInHtml } from './icon-tags';
import { serializeFrameToHtmlCss, serializeLayerToHtml, serializePageLayerToHtmlCss } from './layer-html';

/**
 * The const assertion keeps the type of shape at the literal line when it is spread into a layer.
 */
const line = { shape: 'line' } as const;
/**
 * Aligned inside by default; rows that need another alignment or a dashed style spread it and
 * override that one field.
 */
const stroke = { width: 2, color: 'red', align: 'inside' };

// An empty string means that nothing may be declared. A solid inside stroke becomes an inset
// shadow placed before the layer's own shadow, but a dashed one becomes a real border, since
// shadows can't be dashed. Zero counts as a value for opacity, z-index and y, yet order 0 is left
// out. In the last row the fixed position, the fill with a semicolon and the animation are all
// dropped.
test.each<[string, LayerNode, string]>([
  ['a hidden ellipse', shape('a', { shape: 'ellipse', visible: false }), 'border-radius: 9999px; display: none'],
  ['a line keeps its colours for its drawing', shape('a', { ...line, style: { fill: 'red', stroke } }), ''],
  ['x wins over left', shape('a', { style: { x: 10, left: '50%', y: 0 } }), 'left: 10px; top: 0px'],
  [
    'pixels written as text',
    text('a', { style: { x: '10px' }, typography: { fontSize: '18px' } }),
    'left: 10px; font-size: 18px',
  ],
  [
    'zero and empty',
    shape('a', { style: { opacity: 0, flexGrow: '', order: 0, zIndex: 0 } }),
    'z-index: 0; opacity: 0',
  ],
  [
    'a stroke inside',
    shape('a', { style: { stroke, shadow: '0 1px red' } }),
    'border: 0; box-shadow: inset 0 0 0 2px red, 0 1px red',
  ],
  [
    'with a border',
    shape('a', { style: { stroke, borderTop: '1px solid' } }),
    'box-shadow: inset 0 0 0 2px red; border-top: 1px solid',
  ],
  ['a dashed stroke', shape('a', { style: { stroke: { ...stroke, style: 'dashed' } } }), 'border: 2px dashed red'],
  ['a stroke outside', shape('a', { style: { stroke: { ...stroke, align: 'outside' } } }), 'outline: 2px solid red'],
  ['typography is for text and containers', shape('a', { typography: { color: 'red' } }), ''],
  [
    'the order of the maps',
    box('a', [], {
      typography: { color: 'red' },
      effects: { filter: 'blur(1px)' },
      style: { extraCss: { '--a': 1 } },
      layout: { gap: '1px' },
    }),
    'gap: 1px; --a: 1; filter: blur(1px); color: red',
  ],
  [
    'what leaves its rule or the frame',
    shape('a', { style: { position: 'fixed', fill: 'red; x: y', extraCss: { animation: 'a 1s' } } }),
    '',
  ],
])('declarations: %s', (_, layer, style) => {
  expect(inlineStyle(layerCssDeclarations(layer))).toBe(style);
});

test('a frame is placed by its own numbers', () => {
  // The width and height come from the builder's frame. Hiding it adds a display at the end and
  // leaves the rest in place.
  const declared = frameCssDeclarations(frame('f', [], { background: '#fff', visible: false }));
  expect(inlineStyle(declared)).toBe(
    'width: 400px; height: 300px; position: relative; background: #fff; display: none',
  );
});

// The colour is taken from the stroke, then the fill, then a grey default. Without a stroke the
// width is 2, while a stroke of width 0 still gives 1, so the line doesn't disappear.
test.each([
  [{ fill: 'blue', stroke: { color: 'red', width: 3 } }, 'red', 3],
  [{ fill: 'blue' }, 'blue', 2],
  [{ stroke: { width: 0 } }, '#e4e4e7', 1],
])('the line of %j', (style, color, strokeWidth) => {
  const props = resolveLineRenderProps(shape('a', { ...line, style }));
  // The ends are in the units of the 100 by 100 view box that the line is drawn in, not in pixels.
  expect(props).toEqual({ x1: 0, y1: 50, x2: 100, y2: 50, stroke: color, strokeWidth });
});

const named = (id: string, kind: string) => `data-layer-id="${id}" data-layer-name="${id}" data-layer-kind="${kind}"`;

test.each<[LayerNode, string]>([
  [text('a', { tag: 'h1', content: '<b> & "c"' }), `<h1 ${named('a', 'text')}>&lt;b&gt; &amp; &quot;c&quot;</h1>`],
  [text('a', { tag: 'script', content: 'x' }), `<p ${named('a', 'text')}>x</p>`],
  [shape('a', { ...line, tag: 'hr' }), `<hr ${named('a', 'shape')} />`],
  [icon('a', { strokeWidth: 2 }), `<icon ${named('a', 'icon')} name="lucide:star" size="20" stroke-width="2" />`],
  [
    path('a', { fill: '', stroke: '', primitives: [{ tag: 'rect', attrs: { width: '4', onload: 'x' } }] }),
    `<svg ${named('a', 'path')} viewBox="0 0 24 24" fill=""><rect width="4" /></svg>`,
  ],
  [
    { id: 'a', name: 'a', kind: 'image', assetId: 'x', fit: 'cover' },
    `<img ${named('a', 'image')} data-asset-id="x" alt="" />`,
  ],
])('markup of %o', (layer, html) => {
  // No options are passed, which is why the icon row expects an icon tag and not a drawing.
  expect(serializeLayerToHtml(layer)).toBe(html);
});

test('an icon is drawn by whoever knows its svg', () => {
  // Joins its arguments, so the expected text shows what was asked for and in which order:
  // catalog, name, size, stroke width.
  const resolveIconSvg = (...asked: unknown[]) => `<svg>${asked.join()}</svg>`;
  expect(serializeLayerToHtml(icon('a', { color: 'red', visible: false }), { resolveIconSvg })).toBe(
    `<span ${named('a', 'icon')} data-icon="lucide:star" style="display: none; display: none; align-items: center; justify-content: center; flex-shrink: 0; width: 20px; height: 20px; color: red"><svg>lucide,star,20,</svg></span>`,
  );
});

test('a frame brings its tokens and pseudo rules as style text that stays in place', () => {
  // The second rule must leave no trace, because before is not among the pseudo-elements that
  // layers may have.
  const pseudoCss: PseudoCssRule[] = [
    { pseudo: '::first-letter', decls: { color: 'red', 'font-family': '"</style>"' } },
    { pseudo: '::before', decls: { color: 'red' } },
  ];
  const doc = {
    ...documentWith([]),
    tokens: {
      colors: { ink: '#111', 'a b': 'red', bad: 'red } body {' },
      fonts: {},
      spacing: { s: 'calc(1px + (2px))' },
      radii: { open: 'calc(1px' },
      shadows: {},
    },
  };
  // The id holds a quote and a bracket, which would end the attribute selector early if it were
  // not escaped.
  const { html, css } = serializeFrameToHtmlCss(doc, frame('f', [box('a"]', [], { pseudoCss })]));
  expect(html).toMatch(/^<div data-frame-id="f" data-frame-name="f" style="[^"]*"><div .*<\/div><\/div>$/);
  // The less-than sign is written as a CSS escape, since the closing style tag would end the style
  // element even inside quotes.
  expect(css.split('\n')).toEqual([
    ':host, .cv-frame-scope { --cv-color-ink: #111; --cv-space-s: calc(1px + (2px)); }',
    '[data-layer-id="a\\"]"]::first-letter { color: red; font-family: "\\3c /style>"; }',
  ]);
  // Neither tokens nor rules means no text at all, not even a line end.
  expect(serializeFrameToHtmlCss(documentWith([]), frame('f')).css).toBe('');
});

test('a page layer is drawn without its place on the page', () => {
  // Of these, position and right must survive; x, y, left and top only place the layer on the
  // page.
  const style = { position: 'relative', x: 5, y: 5, left: '1px', right: '2px' };
  const { html } = serializePageLayerToHtmlCss(documentWith([]), shape('a', { style }));
  expect(html).toContain('style="position: relative; right: 2px"');
});

// The catalog is matched with its exact case, but the icon name is lowered. An unknown catalog
// gives way to lucide and keeps the second part, so a:b:c asks for b; with nothing after the colon
// the whole text is the name. Unquoted or empty names find nothing.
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

test('icon tags become spans that remember what was asked for', () => {
  const box16 =
    'display: inline-flex; align-items: center; justify-content: center; flex-shrink: 0; width: 16px; height: 16px';
  // The size of -3 is replaced by 16, the ampersand is not escaped a second time, and the icon
  // without a name stays as it was.
  expect(prepareIconsInHtml('<b><icon name="star" size="-3" data-layer-name="A &amp; B"></b><icon>')).toBe(
    `<b><span data-canvas-icon="lucide:star" data-icon-size="16" data-layer-name="A &amp; B" style="${box16}"></span></b><icon>`,
  );
  // Mixes single, double and missing quotes on purpose. The title is dropped, and the tag's own
  // style comes before the box, so the box wins where both set the same property.
  const all = `<icon name='a' size=20.5 stroke-width="1" color="red" style='font: "x"' id="i" class="c" data-layer-id="l" title="t"/>`;
  expect(prepareIconsInHtml(all, (_, name, size, width) => `${name} ${size} ${width}`)).toBe(
    `<span data-canvas-icon="lucide:a" data-icon-size="20.5" data-icon-sw="1" data-icon-color="red" data-layer-id="l" id="i" class="c" style="font: &quot;x&quot;; ${box16.replaceAll('16px', '20.5px')}; color: red">a 20.5 1</span>`,
  );
});
