import { expect, test } from 'vitest';
import { findLayerInDoc } from '../document/find-layer';
import type { FieldMap, LayerNode } from '../document/types';
import { box, documentWith, frame, icon, orderOf, shape, text } from '../testing/documents';
import { CanvasSessionEngine } from './session-engine';

const user = { actor: 'user' } as const;
const at = (x: number, y: number, width: number, height: number, more: FieldMap = {}) => ({
  style: { x, y, width: `${width}px`, height: `${height}px`, ...more },
});
const engineWith = (inFrame: LayerNode[], onPage: LayerNode[]) =>
  new CanvasSessionEngine(documentWith([frame('frm_a', inFrame)], onPage));
const styleOf = (engine: CanvasSessionEngine, id: string) => findLayerInDoc(engine.snapshot(), id)?.layer.style;

test('a group on the page is as large as its layers, which stay where they were', () => {
  const engine = engineWith([], [shape('a', at(100, 40, 50, 20)), text('other'), shape('b', at(200, 90, 30, 30))]);
  const { data, changedIds } = engine.groupLayers({ ids: ['b', 'a', 'a'], name: ' ' }, user);
  expect(changedIds).toEqual([data.group.id, 'a', 'b']);
  expect(data.group).toMatchObject({
    name: 'Group',
    style: { position: 'relative', x: 100, y: 40, width: '130px', height: '80px' },
    children: [
      { id: 'a', style: { position: 'absolute', x: 0, y: 0 } },
      { id: 'b', style: { position: 'absolute', x: 100, y: 50 } },
    ],
  });
  expect(orderOf(engine)).toEqual(['frm_a', 'other', data.group.id]);
  engine.undo();
  expect(orderOf(engine)).toEqual(['frm_a', 'a', 'other', 'b']);
  expect(styleOf(engine, 'b')?.x).toBe(200);
});

test('layers in flow are grouped without being placed; measured boxes win over estimates', () => {
  const engine = engineWith([text('a'), text('b'), text('c')], [icon('i'), text('t')]);
  const { group } = engine.groupLayers({ ids: ['a', 'b'] }, user).data;
  expect(group).toMatchObject({ style: { position: 'relative' }, children: [{ id: 'a' }, { id: 'b' }] });
  expect(findLayerInDoc(engine.snapshot(), group.id)?.index).toBe(0);
  expect(styleOf(engine, 'a')).toBeUndefined();

  const bounds = { i: { x: 5, y: 5, width: 40, height: 40 }, t: { x: 50, y: 5, width: 60, height: 10 } };
  const measured = engine.groupLayers({ ids: ['i', 't'], bounds }, user).data.group;
  expect(measured).toMatchObject({ style: { x: 5, y: 5, width: '105px', height: '40px' } });
  expect([styleOf(engine, 'i')?.width, styleOf(engine, 't')?.width]).toEqual([undefined, '60px']);
});

test('in a group a text still grows with its words, and what filled its container is as large as it was', () => {
  const free = { position: 'absolute', x: 0, y: 0 };
  const line = text('line', { style: free, typography: { whiteSpace: 'pre' } });
  const label = text('label', { style: free });
  const lines = text('lines', { style: free });
  const heading = text('heading', { style: { ...free, right: 0 }, typography: { whiteSpace: 'pre' } });
  const ground = shape('ground', { style: { ...free, width: '50%', height: '100%' } });
  const engine = engineWith([line, label, lines, heading, ground], []);
  const area = { x: 0, y: 0, width: 199.5, height: 90 };
  const ids = ['line', 'label', 'lines', 'heading', 'ground'];
  const bounds = Object.fromEntries(ids.map((id) => [id, { ...area, isLine: id === 'label' }]));
  engine.groupLayers({ ids, bounds }, user);
  expect(ids.map((id) => [styleOf(engine, id)?.width, styleOf(engine, id)?.height])).toEqual([
    [undefined, undefined],
    [undefined, undefined],
    ['200px', undefined],
    ['200px', undefined],
    ['200px', '90px'],
  ]);
  expect(findLayerInDoc(engine.snapshot(), 'label')?.layer.typography).toEqual({ whiteSpace: 'nowrap' });
});

test('a badge stays on its card when both are grouped', () => {
  const badge = shape('badge', at(150, 90, 20, 20, { position: 'absolute' }));
  const engine = engineWith([text('title'), text('card'), badge], []);
  const bounds = { card: { x: 10, y: 80, width: 160, height: 40 }, badge: { x: 150, y: 90, width: 20, height: 20 } };
  engine.groupLayers({ ids: ['card', 'badge'], bounds }, user);
  expect(styleOf(engine, 'badge')).toMatchObject({ position: 'absolute', x: 140, y: 10 });
  expect(styleOf(engine, 'card')).toBeUndefined();
});

test('layers that share a row are grouped as a row with their share of it', () => {
  const layout = { display: 'flex', justify: 'space-between', align: 'center', gap: '8px' };
  const cards = ['a', 'b', 'c'].map((id) => text(id, { style: { flex: '1 1 0%' } }));
  const engine = engineWith([box('row', cards, { layout })], []);
  const { group } = engine.groupLayers({ ids: ['a', 'b'] }, user).data;
  expect(group.style).toEqual({ position: 'relative', flex: '2 1 8px' });
  expect(group.layout).toEqual({ display: 'flex', align: 'center', gap: '8px' });
});

test.each([
  [[], 'At least one layer is required to group.'],
  [['a', 'frm_a'], 'Only layers (not top-level artboard frames) can be grouped.'],
  [['a', 'p'], 'All grouped layers must share the same parent container.'],
])('no group of %j', (ids, message) => {
  expect(() => engineWith([text('a')], [text('p')]).groupLayers({ ids }, user)).toThrow(message);
});

test('layers of a dissolved group keep their places', () => {
  const child = shape('child', at(5, 5, 10, 10, { position: 'absolute' }));
  const engine = engineWith(
    [text('a'), box('g', [child, text('z')], at(10, 10, 50, 50, { position: 'absolute' })), text('b')],
    [],
  );
  expect(engine.ungroupLayer({ layerId: 'g' }, user).changedIds).toEqual(['g', 'child', 'z']);
  expect(findLayerInDoc(engine.snapshot(), 'child')).toMatchObject({ index: 1, layer: { style: { x: 15, y: 15 } } });
  engine.undo();
  expect(findLayerInDoc(engine.snapshot(), 'child')?.parent?.layer.id).toBe('g');
  expect(() => engine.ungroupLayer({ layerId: 'a' }, user)).toThrow('This layer is not a group.');
});

test('a badge at the right side of a group stays there when the group is dissolved', () => {
  const badge = shape('badge', {
    style: { position: 'absolute', right: '10px', top: '5px', width: '20px', height: '20px' },
  });
  const engine = engineWith([], [box('card', [badge], at(100, 50, 200, 80))]);
  engine.ungroupLayer({ layerId: 'card' }, user);
  expect(styleOf(engine, 'badge')).toMatchObject({ x: 270, y: 55 });
});

const three = ['a', 'b', 'c'].map((id, index) =>
  shape(id, { style: { width: `${20 + index * 10}px`, height: '10px' } }),
);

test.each<[string, FieldMap, [number, number][]]>([
  [
    'row',
    { display: 'flex', gap: '8px', padding: '4px 6px' },
    [
      [106, 104],
      [134, 104],
      [172, 104],
    ],
  ],
  [
    'column',
    { display: 'flex', direction: 'column', gap: '8px 3px', paddingTop: '5px' },
    [
      [100, 105],
      [100, 123],
      [100, 141],
    ],
  ],
  [
    'reversed row',
    { display: 'inline-flex', direction: 'row-reverse', columnGap: 5 },
    [
      [180, 100],
      [145, 100],
      [100, 100],
    ],
  ],
  [
    'block',
    { gap: '1em' },
    [
      [100, 100],
      [100, 110],
      [100, 120],
    ],
  ],
])('layers that flowed in a %s stand side by side after ungrouping', (_, layout, places) => {
  const engine = engineWith([], [box('g', three, { layout, style: { x: 100, y: 100 } })]);
  engine.ungroupLayer({ layerId: 'g' }, user);
  expect(['a', 'b', 'c'].map((id) => [styleOf(engine, id)?.x, styleOf(engine, id)?.y])).toEqual(places);
});
