import { expect, test } from 'vitest';
import { findFrameInDoc, findLayerInDoc } from '../document/find-layer';
import type { LayerNode } from '../document/types';
import { box, documentWith, frame, orderOf, path, text } from '../testing/documents';
import { CanvasSessionEngine } from './session-engine';

const agent = { actor: 'agent' } as const;
const start = () =>
  new CanvasSessionEngine(
    documentWith([frame('frm_a', [box('a1', [text('a2')]), text('a3')])], [text('p1'), text('p2')]),
  );

test('a layer goes where it was sent, and at an end when the place lies beyond', () => {
  const engine = start();
  const put = (index?: number) =>
    engine.createLayer({ frameId: 'frm_a', parentId: 'a1', index, layer: text('') }, agent);
  const ids = [put(99), put(-5), put()].map((result) => result.data.layer.id);
  const list = findFrameInDoc(engine.snapshot(), 'frm_a')?.frame.children[0];
  expect(list).toMatchObject({ children: [{ id: ids[1] }, { id: 'a2' }, { id: ids[0] }, { id: ids[2] }] });
  expect(findFrameInDoc(engine.snapshot(), 'frm_a')?.frame.revision).toBe(3);

  const loose = engine.createLayer({ layer: text('', { name: 'Card · title' }) }, agent).data;
  expect(loose).toMatchObject({ frameId: null, pageId: 'pg_1', layer: { name: 'Card title' } });
  expect(orderOf(engine)).toEqual(['frm_a', 'p1', 'p2', loose.layer.id]);
});

test.each([
  [{ frameId: 'gone' }, 'Target frame "gone" or parent "null" not found.'],
  [{ frameId: 'frm_a', parentId: 'a3' }, 'Target frame "frm_a" or parent "a3" not found.'],
  [{ parentId: 'a1' }, 'Target page "default" or parent "a1" not found.'],
])('no layer without a container: %o', (target, message) => {
  expect(() => start().createLayer({ ...target, layer: text('') }, agent)).toThrow(message);
});

test('an id in use is not given twice, not even within one request', () => {
  const engine = start();
  const twice = box('a3', [text('new'), text('new'), text('frm_a'), text('pg_1')]);
  const made = engine.createFrame({ id: 'p1', name: 'N', x: 0, y: 0, width: 9, height: 9, children: [twice] }, agent)
    .data.frame;
  const [top] = made.children;
  const ids = [made.id, top?.id, ...(top?.kind === 'frame' ? top.children.map((layer) => layer.id) : [])];
  expect(ids[2]).toBe('new');
  expect(new Set([...ids, 'p1', 'a3', 'frm_a', 'pg_1']).size).toBe(10);
  const { deletedIds } = engine.deleteLayers(['a3'], agent).data;
  expect(deletedIds).toEqual(['a3']);
  expect(findFrameInDoc(engine.snapshot(), made.id)?.frame.children).toHaveLength(1);
});

test('paths hold shapes that draw, and nothing else', () => {
  const engine = start();
  const given = [
    { tag: 'circle', attrs: { r: 4, onload: 'x()', style: 'x', 'fill-rule': 'evenodd' } },
    { tag: 'path', d: 'M0 0' },
  ];
  const made = engine.createLayer({ layer: path('', { primitives: given as never }) }, agent).data.layer;
  expect(made).toMatchObject({
    primitives: [
      { tag: 'circle', attrs: { r: '4', 'fill-rule': 'evenodd' } },
      { tag: 'path', d: 'M0 0', attrs: {} },
    ],
  });
  const script = [{ tag: 'script', attrs: {} }] as never;
  expect(() => engine.createLayer({ layer: path('', { primitives: script }) }, agent)).toThrow(
    'Path primitives must be',
  );
});

test('a field map from outside reaches no prototype', () => {
  const engine = start();
  const layer = { ...text('n1'), style: JSON.parse('{"__proto__": {"polluted": true}, "fill": "red"}') } as LayerNode;
  engine.createLayer({ layer }, agent);
  expect(findLayerInDoc(engine.snapshot(), 'n1')?.layer.style).toStrictEqual({ fill: 'red' });
});

test('a frame needs real numbers', () => {
  const input = { name: 'N', x: Number.NaN, y: 0, width: 9, height: 9 };
  expect(() => start().createFrame(input, agent)).toThrow('Frame coordinates and dimensions must be finite.');
  expect(() => start().createFrame({ ...input, x: 0, pageId: 'gone' }, agent)).toThrow('Page "gone" not found.');
});

test('what is deleted comes back to its place', () => {
  const engine = start();
  engine.editLayers([{ layerId: 'p2', reorder: { index: 0 } }], agent);
  const before = orderOf(engine);
  const { data } = engine.deleteLayers(['a1', 'a2', 'gone', 'p1', 'p2', 'frm_a', 'p1'], agent);
  expect(data.deletedIds).toEqual(['a1', 'p1', 'p2', 'frm_a']);
  expect(orderOf(engine)).toEqual([]);
  engine.undo();
  expect(orderOf(engine)).toEqual(before);
  expect(findFrameInDoc(engine.snapshot(), 'frm_a')?.frame.children.map((layer) => layer.id)).toEqual(['a1', 'a3']);
});
