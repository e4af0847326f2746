/*
 * Compares the HTML and style text of layers, frames and loose page layers with whole expected
 * strings, so attribute order, spacing and escaping are part of what is checked. The layers come
 * from the builders in the testing folder, whose defaults, such as an icon size of 20, show up in
 * the expected text. Each test calls one of the three serializers directly and shares no changing
 * state with the others.
 */
import { expect, test } from 'vitest';
import type { LayerNode, PseudoCssRule } from '../document/types';
import { box, documentWith, frame, icon, path, shape, text } from '../testing/documents';
import { serializeFrameToHtmlCss, serializeLayerToHtml, serializePageLayerToHtmlCss } from './layer-html';

/**
 * Follows the key order of identity in layer-html.ts. It escapes nothing, so it suits plain ids
 * whose layer name equals the id.
 */
const named = (id: string, kind: string) => `data-layer-id="${id}" data-layer-name="${id}" data-layer-kind="${kind}"`;

// An empty fill is still written, while an empty stroke is left out, so the two must not be
// treated alike. The script tag falls back to a paragraph, and the onload attribute is dropped.
test.each<[LayerNode, string]>([
  [text('a', { tag: 'h1', content: '<b> & "c"' }), `<h1 ${named('a', 'text')}>&lt;b&gt; &amp; &quot;c&quot;</h1>`],
  [text('a', { tag: 'script', content: 'x' }), `<p ${named('a', 'text')}>x</p>`],
  [shape('a', { shape: 'line', tag: 'hr' }), `<hr ${named('a', 'shape')} />`],
  [icon('a', { strokeWidth: 2 }), `<icon ${named('a', 'icon')} name="lucide:star" size="20" stroke-width="2" />`],
  [
    path('a', { fill: '', stroke: '', primitives: [{ tag: 'rect', attrs: { width: '4', onload: 'x' } }] }),
    `<svg ${named('a', 'path')} viewBox="0 0 24 24" fill=""><rect width="4" /></svg>`,
  ],
  [
    path('a', { primitives: [{ tag: 'path', attrs: { d: 'M1 1L2-2' } }] }),
    `<svg ${named('a', 'path')} viewBox="0 0 24 24"><path d="M1 1L2-2" /></svg>`,
  ],
  [
    { id: 'a', name: 'a', kind: 'image', assetId: 'x', fit: 'cover' },
    `<img ${named('a', 'image')} data-asset-id="x" alt="" />`,
  ],
])('markup of %o', (layer, html) => {
  expect(serializeLayerToHtml(layer)).toBe(html);
});

test('an icon is drawn by whoever knows its svg', () => {
  const resolveIconSvg = (...asked: unknown[]) => `<svg>${asked.join()}</svg>`;
  // The display appears twice because the layer's declarations and the icon box each write it. The
  // box comes later and would win, so it has to say none too. The trailing comma is the undefined
  // stroke width.
  expect(serializeLayerToHtml(icon('a', { color: 'red', visible: false }), { resolveIconSvg })).toBe(
    `<span ${named('a', 'icon')} data-icon="lucide:star" style="display: none; display: none; align-items: center; justify-content: center; flex-shrink: 0; width: 20px; height: 20px; color: red"><svg>lucide,star,20,</svg></span>`,
  );
});

test('a frame brings its tokens and pseudo rules as style text that stays in place', () => {
  const pseudoCss: PseudoCssRule[] = [
    { pseudo: '::first-letter', decls: { color: 'red', 'font-family': '"</style>"' } },
    { pseudo: '::before', decls: { color: 'red' } },
  ];
  // Three entries must vanish: a name with a space, a value with a brace, and a calc whose
  // parenthesis stays open.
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
  const { html, css } = serializeFrameToHtmlCss(doc, frame('f', [box('a"]', [], { pseudoCss })]));
  expect(html).toMatch(/^<div data-frame-id="f" data-frame-name="f" style="[^"]*"><div .*<\/div><\/div>$/);
  expect(css.split('\n')).toEqual([
    ':host, .cv-frame-scope { --cv-color-ink: #111; --cv-space-s: calc(1px + (2px)); }',
    '[data-layer-id="a\\"]"]::first-letter { color: red; font-family: "\\3c /style>"; }',
  ]);
  expect(serializeFrameToHtmlCss(documentWith([]), frame('f')).css).toBe('');
});

test('a page layer is drawn without its place on the page', () => {
  const style = { position: 'relative', x: 5, y: 5, left: '1px', right: '2px' };
  const { html } = serializePageLayerToHtmlCss(documentWith([]), shape('a', { style }));
  expect(html).toContain('style="position: relative; right: 2px"');
});
