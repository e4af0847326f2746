import { expect, test } from 'vitest';
import { findFrameInDoc, findLayerInDoc } from '../document/find-layer';
import { box, documentWith, frame, text } from '../testing/documents';
import { CanvasSessionEngine } from './session-engine';

const user = { actor: 'user' } as const;
const turn = { actor: 'agent', agentId: 'one', turnId: 't1' } as const;
const start = () =>
  new CanvasSessionEngine(documentWith([frame('frm_a', [box('a1', [text('a2')]), text('a3')])], [text('p1')]));

type Act = (engine: CanvasSessionEngine) => unknown;
const edit =
  (layerId: string, style: object): Act =>
  (engine) =>
    engine.editLayers([{ layerId, setStyle: { ...style } }], user);

test.each<[string, Act, Act, object[]]>([
  [
    'a frame that was renamed',
    (engine) => engine.createFrame({ id: 'frm_n', name: 'N', x: 0, y: 0, width: 9, height: 9 }, turn),
    (engine) => engine.editLayers([{ layerId: 'frm_n', rename: 'Mine' }], user),
    [{ targetId: 'frm_n', field: 'frame', reason: 'Frame edited later' }],
  ],
  [
    'a container with a restyled child',
    (engine) => engine.createLayer({ frameId: 'frm_a', layer: box('n1', [text('n2')]) }, turn),
    edit('n2', { fill: 'red' }),
    [{ targetId: 'n1', field: 'layer', reason: 'Layer edited later' }],
  ],
  [
    'a deletion in a frame that is gone',
    (engine) => engine.deleteLayers(['a3'], turn),
    (engine) => engine.deleteLayers(['frm_a'], user),
    [{ targetId: 'a3', field: 'layer', reason: 'Destination changed later' }],
  ],
  [
    'tokens that were set again',
    (engine) => engine.setTokens({ colors: { ink: 'red' } }, turn),
    (engine) => engine.setTokens({ colors: { ink: 'blue' } }, user),
    [{ targetId: 'tokens', field: 'tokens', reason: 'Edited later' }],
  ],
  [
    'a field that holds one changed later',
    (engine) => engine.editLayers([{ layerId: 'a3', setStyle: { extraCss: { color: 'red' } } }], turn),
    edit('a3', { 'extraCss.color': 'blue' }),
    [{ targetId: 'a3', field: 'style.extraCss', reason: 'Edited later' }],
  ],
  [
    'a layer that was moved on',
    (engine) => engine.editLayers([{ layerId: 'a3', reorder: { index: 0 } }], turn),
    (engine) => engine.editLayers([{ layerId: 'a3', reorder: { index: 0, frameId: null } }], user),
    [{ targetId: 'a3', field: 'order', reason: 'Moved later' }],
  ],
])('undoing a turn keeps %s', (_, act, later, preserved) => {
  const engine = start();
  act(engine);
  later(engine);
  const before = engine.snapshot();
  expect(engine.undoAgentTurn('t1')).toEqual({ reverted: false, revision: 2, revertedOps: 0, preserved });
  expect(engine.snapshot()).toBe(before);
});

test('a turn goes in one step, and comes back with a plain undo', () => {
  const engine = start();
  engine.editLayers([{ layerId: 'a3', setStyle: { fill: 'red' } }], turn);
  engine.editLayers([{ layerId: 'a3', setStyle: { fill: 'green' } }], { ...turn, agentId: 'two' });
  engine.editLayers([{ layerId: 'a3', move: { x: 5 } }], user);
  engine.createLayer({ frameId: 'frm_a', layer: text('n1') }, turn);
  expect(engine.undoAgentTurn('t1', 'nobody').reverted).toBe(false);
  expect(engine.undoAgentTurn('t1')).toEqual({ reverted: true, revision: 5, revertedOps: 3, preserved: [] });
  expect(findLayerInDoc(engine.snapshot(), 'a3')?.layer.style).toEqual({ x: 5 });
  expect(findFrameInDoc(engine.snapshot(), 'frm_a')?.frame.children).toHaveLength(2);
  expect([engine.canUndo, engine.canRedo]).toEqual([true, false]);
  expect(engine.undoAgentTurn('t1').reverted, 'a second time there is nothing left').toBe(false);
  engine.undo();
  expect(findLayerInDoc(engine.snapshot(), 'a3')?.layer.style).toEqual({ x: 5, fill: 'green' });
  expect(findLayerInDoc(engine.snapshot(), 'n1')?.index).toBe(2);
});

test('a layer that cannot go back stays, with the container that the turn made for it', () => {
  const engine = start();
  engine.createLayer({ frameId: 'frm_a', layer: box('new') }, turn);
  engine.editLayers([{ layerId: 'a2', reorder: { index: 0, parentId: 'new' } }], turn);
  engine.deleteLayers(['a1'], user);
  expect(engine.undoAgentTurn('t1')).toMatchObject({
    reverted: false,
    preserved: [
      { targetId: 'a2', field: 'order', reason: 'Destination changed later' },
      { targetId: 'new', field: 'layer', reason: 'Layer edited later' },
    ],
  });
  expect(findLayerInDoc(engine.snapshot(), 'a2')?.parent?.layer.id).toBe('new');
});

test('a removed layer comes back whole beside a new one that took an id of it', () => {
  const engine = start();
  engine.editLayers([{ layerId: 'a2', setStyle: { fill: 'red' } }], turn);
  engine.deleteLayers(['a1'], turn);
  engine.createLayer({ frameId: 'frm_a', layer: text('a2', { style: { fill: 'green' } }) }, turn);
  engine.editLayers([{ layerId: 'a2', setText: 'Mine' }], user);
  expect(engine.undoAgentTurn('t1').preserved).toEqual([
    { targetId: 'a2', field: 'layer', reason: 'Layer edited later' },
    { targetId: 'a2', field: 'style.fill', reason: 'Edited later' },
  ]);
  const found = findFrameInDoc(engine.snapshot(), 'frm_a')?.frame.children;
  const restored = text('a2', { id: expect.stringMatching(/^lyr_/) });
  expect(found).toMatchObject([
    box('a1', [restored]),
    text('a3'),
    { id: 'a2', content: 'Mine', style: { fill: 'green' } },
  ]);
});

test('words that the user wrote in a section stay, also when the turn drew the section again afterwards', () => {
  const engine = start();
  const draw = (id: string, content: string) =>
    engine.writeSections(
      { frameId: 'frm_a', sections: [{ id: 's', layers: [box(id, [text(`${id}1`, { content })])] }] },
      turn,
    );
  draw('old', 'Hello');
  engine.editLayers([{ layerId: 'old1', setText: 'Mine' }], user);
  draw('new', 'Mine');
  expect(engine.undoAgentTurn('t1').preserved).toEqual([
    { targetId: 'old', field: 'layer', reason: 'Layer edited later' },
  ]);
  expect(findLayerInDoc(engine.snapshot(), 'old1')?.layer).toMatchObject({ content: 'Mine' });
  expect(findLayerInDoc(engine.snapshot(), 'new')).toBeNull();
});

test.each(['a2', 'frm_a'])('what the turn deleted comes back with the words that the user wrote there (%s)', (id) => {
  const engine = start();
  engine.editLayers([{ layerId: 'a2', setStyle: { fill: 'red' } }], turn);
  engine.editLayers([{ layerId: 'a2', setText: 'Mine' }], user);
  engine.deleteLayers([id], turn);
  expect(engine.undoAgentTurn('t1').preserved).toEqual([]);
  expect(findLayerInDoc(engine.snapshot(), 'a2')?.layer).toMatchObject({ content: 'Mine', style: {} });
});
