/*
 * Pins down the CSS that layers and frames produce, and the coordinates, colour and width of a
 * drawn line. The declarations are joined with inlineStyle and compared as one text, so their
 * order is tested along with their values.
 */
import { expect, test } from 'vitest';
import type { LayerNode } from '../document/types';
import { box, frame, shape, text } from '../testing/documents';
import { frameCssDeclarations, inlineStyle, layerCssDeclarations, resolveLineRenderProps } from './css-declarations';

const line = { shape: 'line' } as const;
/**
 * Rows that need another alignment or a dashed line spread this and override the one field.
 */
const stroke = { width: 2, color: 'red', align: 'inside' };

// Each row holds a title, a layer and its expected style. Zeros depend on the field: opacity and
// zIndex are written as soon as they exist, margin, padding and flex-shrink keep a 0, but order
// drops it. A solid inside stroke of 2 becomes an inset shadow, with "border: 0" added only when
// no border is set. In the last row the safety filter removes all three declarations, so the style
// is empty.
test.each<[string, LayerNode, string]>([
  ['a hidden ellipse', shape('a', { shape: 'ellipse', visible: false }), 'border-radius: 50%; display: none'],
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
    'numbers of pixels',
    box('a', [], {
      layout: { gap: 12, padding: 0 },
      style: { width: 320, right: 8, radius: 4, margin: 0, flexShrink: 0 },
    }),
    'gap: 12px; padding: 0px; width: 320px; right: 8px; border-radius: 4px; margin: 0px; flex-shrink: 0',
  ],
  [
    'a gradient as fill',
    shape('a', { style: { fill: 'linear-gradient(red, blue)' } }),
    'background-image: linear-gradient(red, blue)',
  ],
  [
    'a stroke inside',
    shape('a', { style: { stroke, shadow: '0 1px red' } }),
    'border: 0; box-shadow: inset 0 0 0 2px red, 0 1px red',
  ],
  [
    'a stroke inside without a shadow',
    shape('a', { style: { stroke, shadow: 'none' } }),
    'border: 0; box-shadow: inset 0 0 0 2px red',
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
  // The size comes first, and position is relative because the frame's style sets none.
  const declared = frameCssDeclarations(frame('f', [], { background: '#fff', visible: false }));
  expect(inlineStyle(declared)).toBe(
    'width: 400px; height: 300px; position: relative; background: #fff; display: none',
  );
  // A background that is neither text nor number is left out; the cast only gets the object past
  // the type check.
  const odd = frame('f', [], { background: { color: 'red' } as never });
  expect(inlineStyle(frameCssDeclarations(odd))).toBe('width: 400px; height: 300px; position: relative');
});

// The stroke's colour goes before the fill, and the grey is used when both are missing. A missing
// width gives 2, while a width of 0 is raised to 1.
test.each([
  [{ fill: 'blue', stroke: { color: 'red', width: 3 } }, 'red', 3],
  [{ fill: 'blue' }, 'blue', 2],
  [{ stroke: { width: 0 } }, '#e4e4e7', 1],
])('the line of %j', (style, color, strokeWidth) => {
  const props = resolveLineRenderProps(shape('a', { ...line, style }));
  // Without coordinates of its own the line runs from 0, 0.5 to 1, 0.5, which times 100 gives a
  // level line through the middle of the box.
  expect(props).toEqual({ x1: 0, y1: 50, x2: 100, y2: 50, stroke: color, strokeWidth });
});
