import { expect, test } from 'vitest';
import { findFrameInDoc, findLayerInDoc } from '../document/find-layer';
import { box, documentWith, frame, orderOf, text } from '../testing/documents';
import { CanvasSessionEngine } from './session-engine';

const user = { actor: 'user' } as const;
const variant = { batchId: 'op_1', index: 0, direction: 'Calm' };
const start = () =>
  new CanvasSessionEngine(
    documentWith(
      [frame('frm_a', [box('a1', [text('a2'), text('a3')]), text('a4')], { variant }), frame('frm_b')],
      [text('p1', { style: { left: '10px', top: '20px' } }), text('p2')],
    ),
  );
const layerOf = (engine: CanvasSessionEngine, id = '') => findLayerInDoc(engine.snapshot(), id);

test('a copied frame stands beside its source and is no alternative of its batch', () => {
  const engine = start();
  const { frame: copy } = engine.duplicateFrame({ frameId: 'frm_a' }, user).data;
  expect(copy).toMatchObject({ name: 'frm_a copy', x: 432, y: 0, revision: 0 });
  expect(copy).not.toHaveProperty('variant');
  expect(orderOf(engine).slice(0, 3)).toEqual(['frm_a', copy.id, 'frm_b']);
  expect(() => engine.duplicateFrame({ frameId: 'a1' }, user)).toThrow('Frame "a1" not found.');
});

test('copies of copies are numbered', () => {
  const engine = start();
  const nameOfCopy = (id = '') => {
    const [copy] = engine.duplicateLayers({ ids: [id] }, user).data.createdIds;
    return { copy, name: layerOf(engine, copy)?.layer.name };
  };
  const first = nameOfCopy('a2');
  const second = nameOfCopy(first.copy);
  expect([first.name, second.name, nameOfCopy(second.copy).name]).toEqual(['a2 copy', 'a2 copy 2', 'a2 copy 3']);
});

test('copies stand after their sources; those on the page are moved a little', () => {
  const engine = start();
  const [inFlow, loose, ...more] = engine.duplicateLayers({ ids: ['a2', 'p1', 'gone'] }, user).data.createdIds;
  expect(more).toEqual([]);
  expect(layerOf(engine, inFlow)).toMatchObject({ index: 1, layer: { name: 'a2 copy' } });
  expect(layerOf(engine, inFlow)?.layer.style).toBeUndefined();
  expect(layerOf(engine, loose)?.layer.style).toEqual({ position: 'relative', x: 26, y: 36 });
  expect(orderOf(engine)).toEqual(['frm_a', 'frm_b', 'p1', loose, 'p2']);
});

test.each([
  [
    { x: 5, y: 6 },
    { x: 21, y: 22 },
  ],
  [
    { right: '12px', top: 8 },
    { right: '-4px', top: 24 },
  ],
  [
    { left: '50%', bottom: '10px' },
    { left: 'calc(50% + 16px)', bottom: '-6px' },
  ],
  [
    { left: '0px', right: '0px', y: 8 },
    { left: '16px', right: '-16px', y: 24 },
  ],
  [
    { right: '0px', margin: '2px 4px' },
    { right: '-16px', margin: '2px 4px', marginTop: '18px' },
  ],
  [{ inset: '0px' }, { left: '16px', top: '16px', right: '-16px', bottom: '-16px' }],
  [
    { inset: '40px 8px auto', left: 0 },
    { left: 16, top: '56px', right: '-8px', bottom: 'auto' },
  ],
  [
    { inset: 'calc(50% - 8px) 10%' },
    {
      left: 'calc(10% + 16px)',
      top: 'calc(calc(50% - 8px) + 16px)',
      right: 'calc(10% + -16px)',
      bottom: 'calc(calc(50% - 8px) + -16px)',
    },
  ],
])('the copy of a layer placed by %j lies near it', (place, near) => {
  const badge = text('badge', { style: { position: 'absolute', ...place } });
  const engine = new CanvasSessionEngine(documentWith([frame('frm_a', [badge])]));
  const [copy] = engine.duplicateLayers({ ids: ['badge'] }, user).data.createdIds;
  expect(layerOf(engine, copy)?.layer.style).toEqual({ position: 'absolute', ...near });
});

test('the copy of a text is called by its own words once it has some, unless somebody gave it a name', () => {
  const [price, named] = [text('price', { name: '2,80 €', content: '2,80 €' }), text('named', { content: '2,80 €' })];
  const engine = new CanvasSessionEngine(documentWith([frame('f', [price, named])]));
  const copies = engine.duplicateLayers({ ids: ['price', 'named'] }, user).data.createdIds;
  engine.editLayers(
    copies.map((layerId) => ({ layerId, setText: '4,00 €' })),
    user,
  );
  expect(copies.map((id) => layerOf(engine, id)?.layer.name)).toEqual(['4,00 €', 'named copy']);
});

test('a copy outlives the section of its source', () => {
  const engine = start();
  const write = (id: string) =>
    engine.writeSections({ frameId: 'frm_b', sections: [{ id: 's', layers: [text(id)] }] }, user);
  write('s1');
  const { createdIds } = engine.duplicateLayers({ ids: ['s1'] }, user).data;
  write('s2');
  expect(findFrameInDoc(engine.snapshot(), 'frm_b')?.frame.children.map((layer) => layer.id)).toEqual([
    's2',
    ...createdIds,
  ]);
});

test('the copy of a screen lies beside it, or right of everything when that place is taken', () => {
  const original = frame('frm_a', []);
  const engine = new CanvasSessionEngine(documentWith([original]));
  engine.duplicateFrame({ frameId: 'frm_a' }, user);
  engine.duplicateLayers({ ids: ['frm_a'] }, user);
  engine.pasteLayers({ items: [{ kind: 'frame', frame: original }] }, user);
  const places = engine.snapshot().pages.flatMap(({ frames }) => frames.map(({ x }) => x));
  expect(places.toSorted((a, b) => a - b)).toEqual([0, 432, 864, 1296]);
  // As wide as its words, which only a browser can tell.
  const beside = new CanvasSessionEngine(documentWith([frame('frm_a', [])], [box('card', [], { style: { x: 450 } })]));
  const measured = new Map([['card', { x: 450, y: 0, width: 900, height: 90 }]]);
  expect(beside.duplicateFrame({ frameId: 'frm_a', measured }, user).data.frame.x).toBe(1382);
});

test('what a selected container or frame brings along is copied once', () => {
  const engine = start();
  const ids = ['a2', 'a1', 'a3', 'a1'];
  expect(engine.duplicateLayers({ ids }, user).data.createdIds).toHaveLength(1);
  expect(engine.duplicateLayers({ ids: [...ids, 'frm_a'] }, user).data.createdIds).toHaveLength(1);
});

test('a paste falls back from a lost container to its frame, and from a lost frame to the page', () => {
  const engine = start();
  const item = { kind: 'layer', frameId: 'frm_a', parentId: 'a1', layer: text('a2') } as const;
  const paste = () => layerOf(engine, engine.pasteLayers({ items: [item] }, user).data.createdIds[0]);
  expect(paste()).toMatchObject({ index: 1, parent: { layer: { id: 'a1' } } });
  engine.deleteLayers(['a1'], user);
  expect(paste()).toMatchObject({ index: 1, parent: null, frame: { id: 'frm_a' } });
  engine.deleteLayers(['frm_a'], user);
  expect(paste()).toMatchObject({ frame: null, layer: { style: { position: 'relative', x: 16, y: 16 } } });
});

test('a paste stands after the layer that has the id of the item, and first if the container has it', () => {
  const engine = start();
  const paste = (id: string) => {
    const item = { kind: 'layer', frameId: 'frm_a', parentId: 'a1', layer: text(id) } as const;
    return layerOf(engine, engine.pasteLayers({ items: [item] }, user).data.createdIds[0])?.index;
  };
  expect([paste('a2'), paste('a1'), paste('gone')]).toEqual([1, 0, 4]);
});

test('copies dropped freely into a container are placed by their patches, in one step of undo', () => {
  const engine = start();
  const patch = { reorder: { frameId: 'frm_a', parentId: 'a1', index: 0 }, move: { x: 7, y: 8 } };
  const drop = { patch, ensureRelativeId: 'a1' };
  const second = { ...drop, patch: { reorder: { ...patch.reorder, index: 1 }, move: { x: 9, y: 9 } } };
  const input = { ids: ['p1', 'p2'], drops: { p1: drop, p2: second } };
  const { changedIds, data } = engine.duplicateLayers(input, user);
  expect(changedIds).toEqual([...data.createdIds, 'a1']);
  expect(layerOf(engine, data.createdIds[0])).toMatchObject({ index: 0, layer: { style: { x: 7, y: 8 } } });
  expect(layerOf(engine, data.createdIds[1])).toMatchObject({ index: 1, layer: { style: { x: 9, y: 9 } } });
  expect(layerOf(engine, 'a1')?.layer.style).toEqual({ position: 'relative' });
  expect(findFrameInDoc(engine.snapshot(), 'frm_a')?.frame.revision).toBe(1);
  engine.undo();
  expect(layerOf(engine, 'a1')?.layer.style).toBeUndefined();
  expect(orderOf(engine)).toEqual(['frm_a', 'frm_b', 'p1', 'p2']);
  expect(() => engine.duplicateLayers({ ids: ['frm_b'], drops: { frm_b: drop } }, user)).toThrow('Only copies of');
});
