import { expect, test } from 'vitest';
import { findFrameInDoc, findLayerInDoc } from '../document/find-layer';
import type { Actor, CanvasFrame, LayerNode } from '../document/types';
import { box, documentWith, frame, icon, orderOf, path, shape, text } from '../testing/documents';
import type { LayerPatch } from './plan-edits';
import { CanvasSessionEngine } from './session-engine';

const start = () =>
  new CanvasSessionEngine(
    documentWith(
      [
        frame('frm_a', [
          box('box', [text('text'), shape('line', { shape: 'line' }), box('inner', [])]),
          icon('icon', { style: { width: '9px', fill: 'red' } }),
          path('path'),
        ]),
        frame('plain', [], { background: '#fff' }),
        frame('gradient', [], { background: 'linear-gradient(red, blue)' }),
      ],
      [text('p1'), text('p2')],
    ),
  );

function edit(patch: LayerPatch, actor: Actor = 'user'): CanvasFrame | LayerNode | undefined {
  const engine = start();
  engine.editLayers([patch], { actor });
  const doc = engine.snapshot();
  return findFrameInDoc(doc, patch.layerId)?.frame ?? findLayerInDoc(doc, patch.layerId)?.layer;
}

test.each<[string, LayerPatch, object]>([
  ['a plain background follows the fill', { layerId: 'plain', setStyle: { fill: 'red' } }, { background: 'red' }],
  [
    'a gradient stays',
    { layerId: 'gradient', setStyle: { fill: 'red' } },
    { background: 'linear-gradient(red, blue)' },
  ],
  [
    'another gradient takes its place',
    { layerId: 'gradient', setStyle: { fill: 'linear-gradient(red, green)' } },
    { background: 'linear-gradient(red, green)' },
  ],
  [
    'a frame has whole pixels',
    { layerId: 'plain', resize: { width: '120.6px', height: 'auto' } },
    { width: 121, height: 300 },
  ],
  ['a frame has a size', { layerId: 'plain', resize: { width: 0 } }, { width: 400 }],
  [
    'a layer has a CSS size',
    { layerId: 'text', resize: { width: 200, height: '50%' } },
    { style: { width: '200px', height: '50%' } },
  ],
  ['an icon is its size', { layerId: 'icon', resize: { width: 24 } }, { size: 24, style: { fill: 'red' } }],
  [
    'text',
    { layerId: 'text', setText: 'New', setTypography: { color: 'red' } },
    { content: 'New', typography: { color: 'red' } },
  ],
  [
    'what one patch says of a part stays beside what it says of the whole',
    {
      layerId: 'box',
      setStyle: { 'extraCss.padding-inline': '20px', 'extraCss.text-decoration-color': 'red' },
      setLayout: { padding: '12px' },
      setTypography: { textDecoration: 'underline' },
    },
    {
      style: { extraCss: { 'padding-inline': '20px', 'text-decoration-color': 'red' } },
      layout: { padding: '12px' },
      typography: { textDecoration: 'underline' },
    },
  ],
  ['a line', { layerId: 'line', setLine: { x1: 0, y1: 0, x2: 1, y2: 1 } }, { line: { x1: 0, y1: 0, x2: 1, y2: 1 } }],
  [
    'a path without new primitives keeps its own',
    { layerId: 'path', replacePath: { fill: 'red' } },
    { primitives: [{ tag: 'path' }], fill: 'red' },
  ],
  [
    'an icon patch can set what an icon has and nothing else',
    { layerId: 'icon', setIcon: { id: 'x', kind: 'text', iconName: 'moon', color: 'red', catalog: 'other' } as never },
    { id: 'icon', kind: 'icon', iconName: 'moon', color: 'red', catalog: 'lucide' },
  ],
])('%s', (_, patch, expected) => {
  expect(edit(patch)).toMatchObject(expected);
});

test('a removed field is gone', () => {
  expect(edit({ layerId: 'icon', setStyle: { fill: null, width: null } })?.style).toStrictEqual({});
});

test('a new colour of a stroke takes the place of one that was kept as CSS, and undo brings that back', () => {
  const stroke = { color: 'red', width: 2, align: 'center' };
  const style = { borderTop: '4px solid red', stroke, extraCss: { 'border-color': 'beige', float: 'left' } };
  const engine = new CanvasSessionEngine(documentWith([frame('frm_a', [box('card', [], { style })])]));
  const write = (changes: object) => {
    engine.editLayers([{ layerId: 'card', setStyle: { stroke: { ...stroke, ...changes } } }], { actor: 'user' });
    return findLayerInDoc(engine.snapshot(), 'card')?.layer.style;
  };
  expect(write({ width: 3 })).toEqual({ ...style, stroke: { ...stroke, width: 3 } });
  expect(write({ color: 'blue' })).toEqual({
    ...style,
    stroke: { ...stroke, color: 'blue' },
    extraCss: { float: 'left' },
  });
  engine.undo();
  engine.undo();
  expect(findLayerInDoc(engine.snapshot(), 'card')?.layer.style).toEqual(style);
});

test.each<[string, LayerPatch, Actor, string]>([
  ['an unknown layer', { layerId: 'gone' }, 'user', 'Layer "gone" not found.'],
  ['layout of a text', { layerId: 'text', setLayout: { gap: '1px' } }, 'user', 'Only containers support set_layout.'],
  ['an agent moving what flows', { layerId: 'text', move: { x: 1 } }, 'agent', 'Layer "text" is in layout flow.'],
  [
    'a container into itself',
    { layerId: 'box', reorder: { index: 0, parentId: 'inner' } },
    'user',
    'Cannot move layer "box" into itself',
  ],
  [
    'a lost container',
    { layerId: 'box', reorder: { index: 0, frameId: null, parentId: 'x' } },
    'user',
    'Target parent "x" in frame "null" not found.',
  ],
  [
    'a prototype',
    { layerId: 'text', setStyle: JSON.parse('{"__proto__.x": 1}') },
    'agent',
    '"__proto__.x" is not a style field.',
  ],
  [
    'another prototype',
    { layerId: 'plain', setLayout: { 'constructor.prototype.x': 1 } },
    'agent',
    'is not a layout field.',
  ],
])('refuses %s', (_, patch, actor, message) => {
  expect(() => edit(patch, actor)).toThrow(message);
  expect({}).not.toHaveProperty('x');
});

test('a layer scales at its place with all lengths of its look and of what is in it, in one step to undo', () => {
  const typography = {
    fontFamily: '"Pixel 8px"',
    fontSize: 24,
    fontWeight: 700,
    lineHeight: '1.5',
    letterSpacing: '2px',
  };
  const line = { color: 'var(--cv-color-line)', width: 3, align: 'inside' };
  const menu = box(
    'menu',
    [
      text('dish', {
        style: { x: 10, y: 21, margin: '0' },
        typography,
        pseudoCss: [{ pseudo: '::first-letter', decls: { 'font-size': '48px' } }],
      }),
      shape('rule', {
        style: { width: '50%', stroke: line, radius: '6px 50%', zIndex: 4, extraCss: { 'text-indent': '8px' } },
      }),
      icon('star', { strokeWidth: 2 }),
      path('cup', { strokeWidth: '2', style: { width: '30px' } }),
    ],
    {
      layout: { gap: 'var(--cv-space-m)', padding: '8px 1rem' },
      style: {
        x: 100,
        width: '200px',
        margin: '10px',
        shadow: '0 2px 4px red',
        fill: 'url(a/10px.png)',
        extraCss: { 'margin-inline': '4px' },
      },
    },
  );
  const doc = {
    ...documentWith([frame('board', [menu])]),
    tokens: { ...documentWith([]).tokens, spacing: { m: '12px' } },
  };
  const engine = new CanvasSessionEngine(doc);
  engine.editLayers([{ layerId: 'menu', scale: 0.5 }], { actor: 'user' });
  expect(findLayerInDoc(engine.snapshot(), 'menu')?.layer).toEqual({
    ...menu,
    layout: { gap: '6px', padding: '4px 0.5rem' },
    style: { ...menu.style, width: '100px', shadow: '0 1px 2px red' },
    children: [
      text('dish', {
        style: { x: 5, y: 10.5, margin: '0' },
        typography: { ...typography, fontSize: 12, letterSpacing: '1px' },
        pseudoCss: [{ pseudo: '::first-letter', decls: { 'font-size': '24px' } }],
      }),
      shape('rule', {
        style: {
          width: '50%',
          stroke: { ...line, width: 1.5 },
          radius: '3px 50%',
          zIndex: 4,
          extraCss: { 'text-indent': '4px' },
        },
      }),
      icon('star', { strokeWidth: 2, size: 10 }),
      path('cup', { strokeWidth: '2', style: { width: '15px' } }),
    ],
  });
  engine.undo();
  expect(findLayerInDoc(engine.snapshot(), 'menu')?.layer).toEqual(menu);
});

test('an agent may place a layer freely, and the user may move any', () => {
  expect(edit({ layerId: 'text', move: { x: 1 }, setStyle: { position: 'absolute' } }, 'agent')?.style?.x).toBe(1);
  expect(edit({ layerId: 'text', move: { x: 1, y: 2 } })?.style).toEqual({ x: 1, y: 2 });
});

test('each patch sees the ones before it', () => {
  const engine = start();
  const blink = ['red', null].map((fill) => ({ layerId: 'text', setStyle: { fill } }));
  engine.editLayers(blink, { actor: 'user' });
  expect(findLayerInDoc(engine.snapshot(), 'text')?.layer.style).toEqual({});
  const first = ['line', 'inner'].map((layerId) => ({ layerId, reorder: { index: 0 } }));
  engine.editLayers(first, { actor: 'user' });
  expect(findLayerInDoc(engine.snapshot(), 'text')?.list.map((layer) => layer.id)).toEqual(['inner', 'line', 'text']);
});

test('a badge that is moved from the right side keeps its size; a bar between two sides stays stretched', () => {
  const badge = text('badge', { style: { position: 'absolute', right: '8px', top: 0, bottom: 0 } });
  const engine = new CanvasSessionEngine(documentWith([frame('frm_a', [badge])]));
  engine.editLayers([{ layerId: 'badge', move: { x: 10, y: 20 } }], { actor: 'agent' });
  const { style } = findLayerInDoc(engine.snapshot(), 'badge')?.layer ?? {};
  expect(style).toEqual({ position: 'absolute', x: 10, y: 20, top: 0, bottom: 0 });
});

test('what lies freely in a layer stays in it when the layer goes elsewhere', () => {
  const badge = shape('badge', { style: { position: 'absolute', x: 4 } });
  const card = box('card', [box('head', [badge])], { style: { position: 'absolute', x: 20 } });
  const moved = (patch: Partial<LayerPatch>, actor: Actor) => {
    const engine = new CanvasSessionEngine(documentWith([frame('a', [card]), frame('b')]));
    engine.editLayers([{ layerId: 'card', reorder: { index: 0, frameId: 'b' }, ...patch }], { actor });
    return findLayerInDoc(engine.snapshot(), 'card')?.layer.style;
  };
  expect(moved({}, 'agent')).toEqual({ position: 'relative' });
  expect(moved({ setStyle: { position: null, x: null } }, 'user')).toEqual({ position: 'relative' });
});

test('layers move between frames, containers and the page', () => {
  const engine = start();
  const move = (layerId: string, reorder: LayerPatch['reorder']) =>
    engine.editLayers([{ layerId, reorder }], { actor: 'user' });
  move('p1', { index: 99 });
  expect(orderOf(engine)).toEqual(['frm_a', 'plain', 'gradient', 'p2', 'p1']);
  const { revision } = move('p1', { index: 5 });
  expect(revision, 'last is last').toBe(1);
  move('text', { index: 0, frameId: null });
  expect(orderOf(engine)).toEqual(['text', 'frm_a', 'plain', 'gradient', 'p2', 'p1']);
  // Agents leave out the index when any place will do.
  move('p2', { frameId: 'plain' } as never);
  expect(findFrameInDoc(engine.snapshot(), 'plain')?.frame).toMatchObject({ revision: 1, children: [{ id: 'p2' }] });
  while (engine.undo());
  expect(orderOf(engine)).toEqual(['frm_a', 'plain', 'gradient', 'p1', 'p2']);
  expect(findLayerInDoc(engine.snapshot(), 'text')).toMatchObject({ index: 0, parent: { layer: { id: 'box' } } });
});

test('an icon becomes an editable path in its place', () => {
  const engine = start();
  const input = { layerId: 'icon', primitives: [{ tag: 'path', d: 'M1 1', attrs: {} }] as const };
  const { layer } = engine.convertIconToPath(input, { actor: 'user' }).data;
  expect(layer).toStrictEqual({
    id: 'icon',
    name: 'icon',
    kind: 'path',
    tag: 'svg',
    viewBox: '0 0 24 24',
    primitives: [{ tag: 'path', d: 'M1 1', attrs: {} }],
    stroke: 'currentColor',
    strokeWidth: '2',
    fill: 'none',
    style: { width: '9px', height: '20px', fill: 'red' },
  });
  expect(findLayerInDoc(engine.snapshot(), 'icon')?.index).toBe(1);
  expect(() => engine.convertIconToPath(input, { actor: 'user' })).toThrow('Layer "icon" is not an icon layer.');
});
