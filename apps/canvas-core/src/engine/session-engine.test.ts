import { expect, test } from 'vitest';
import { CanvasError } from '../document/canvas-error';
import { findFrameInDoc, findLayerInDoc } from '../document/find-layer';
import { box, documentWith, frame, text } from '../testing/documents';
import { CanvasSessionEngine } from './session-engine';
import type { WriteMeta } from './write-guards';

const user: WriteMeta = { actor: 'user' };
const agent = (agentId: string, more: Partial<WriteMeta> = {}): WriteMeta => ({ actor: 'agent', agentId, ...more });
const start = () =>
  new CanvasSessionEngine(
    documentWith([frame('frm_a', [text('a1'), box('a2', [text('a3')])]), frame('frm_b', [text('b1')])]),
  );
const fill = (layerId: string, color: string) => [{ layerId, setStyle: { fill: color } }];

test('nobody outside changes what the engine holds', () => {
  const doc = structuredClone(documentWith([frame('frm_a', [text('a1', { style: { fill: 'red' } })])]));
  const engine = new CanvasSessionEngine(doc);
  Object.assign(doc.pages[0]?.frames[0]?.children[0]?.style ?? {}, { fill: 'stolen' });
  const snapshot = engine.snapshot();
  expect(findLayerInDoc(snapshot, 'a1')?.layer.style).toEqual({ fill: 'red' });
  expect(() => Object.assign(snapshot.pages[0]?.frames[0]?.children[0]?.style ?? {}, { fill: 'stolen' })).toThrow();

  const patch = { layerId: 'a1', setStyle: { stroke: { width: 1 } } };
  engine.editLayers([patch], user);
  patch.setStyle.stroke.width = 9;
  expect(findLayerInDoc(engine.snapshot(), 'a1')?.layer.style?.stroke).toEqual({ width: 1 });
  expect(findLayerInDoc(snapshot, 'a1')?.layer.style, 'an older snapshot stays as it was').toEqual({ fill: 'red' });
});

test('undo, redo and a new write', () => {
  const engine = start();
  engine.editLayers(fill('a1', 'red'), user);
  expect(engine.undo()).toBe(true);
  expect(findLayerInDoc(engine.snapshot(), 'a1')?.layer.style).toEqual({});
  expect([engine.revision, engine.canUndo, engine.canRedo]).toEqual([2, false, true]);
  expect(engine.redo()).toBe(true);
  expect([engine.revision, engine.canUndo, engine.canRedo]).toEqual([3, true, false]);
  engine.undo();
  engine.editLayers(fill('a1', 'blue'), user);
  expect(engine.canRedo).toBe(false);
  expect(engine.redo()).toBe(false);
});

test('a frame that comes back has a revision that no earlier reader knows', () => {
  const engine = start();
  engine.editLayers(fill('a1', 'red'), user);
  engine.deleteLayers(['frm_a'], user);
  engine.undo();
  expect(findFrameInDoc(engine.snapshot(), 'frm_a')?.frame.revision).toBe(engine.revision);
});

test('a write that changes nothing costs no step, and still answers', () => {
  const engine = start();
  engine.editLayers(fill('a1', 'red'), user);
  engine.undo();
  const answer = engine.editLayers([{ layerId: 'a1', rename: 'a1' }], { ...user, requestId: 'r1' });
  expect(answer).toMatchObject({ revision: 2, changedIds: ['a1'], data: { updatedIds: ['a1'] } });
  expect(engine.canRedo).toBe(true);
  expect(
    engine.editLayers([{ rename: 'a1', layerId: 'a1', locked: undefined }], { ...user, requestId: 'r1' }).replayed,
  ).toBe(true);
});

test('a repeated request gets its first answer, also when the canvas has moved on', () => {
  const engine = start();
  const meta = agent('one', { requestId: 'r1', baseRevision: 0 });
  const input = { frameId: 'frm_a', layer: text('') };
  const first = engine.createLayer(input, meta);
  engine.editLayers(fill('a1', 'red'), user);
  const before = engine.snapshot();
  expect(engine.createLayer(input, meta)).toEqual({ ...first, replayed: true });
  expect(() => engine.createLayer({ ...input, index: 0 }, meta)).toThrow(
    'request_id "r1" was already used with a different payload.',
  );
  expect(engine.snapshot()).toBe(before);
  expect(engine.createLayer(input, { ...meta, agentId: 'two', baseRevision: undefined }).replayed).toBeUndefined();

  for (let count = 0; count < 255; count += 1) engine.deleteLayers([], { ...user, requestId: `other ${count}` });
  expect(
    engine.createLayer(input, { ...meta, baseRevision: undefined }).replayed,
    'forgotten after 256',
  ).toBeUndefined();
  for (const id of ['a1', 'b1']) engine.deleteLayers([id], agent('one', { requestId: '' }));
  expect(findLayerInDoc(engine.snapshot(), 'b1'), 'an empty request id is none').toBeNull();
});

test('a new frame and its tokens are one request and two steps of undo', () => {
  const engine = start();
  const input = { name: '', x: 0, y: 0, width: 0, height: 10, tokens: { colors: { ink: '#111' } } };
  const made = engine.createFrame(input, { ...user, requestId: 'r1' });
  expect(made).toMatchObject({ revision: 2, changedIds: [made.data.frame.id, 'tokens'] });
  expect(made.data.frame).toMatchObject({ name: 'Frame', width: 1, revision: 0 });
  expect(engine.createFrame(input, { ...user, requestId: 'r1' })).toEqual({ ...made, replayed: true });
  engine.undo();
  expect(engine.snapshot().tokens.colors).toEqual({});
  expect(findFrameInDoc(engine.snapshot(), made.data.frame.id)).not.toBeNull();
});

type Write = (engine: CanvasSessionEngine, meta: WriteMeta) => unknown;
const paint =
  (layerId: string, field = 'fill'): Write =>
  (engine, meta) =>
    engine.editLayers([{ layerId, setStyle: { [field]: meta.agentId } }], meta);
const lock: Write = (engine, meta) => engine.editLayers([{ layerId: 'a1', locked: true }], meta);
const add: Write = (engine, meta) => engine.createLayer({ frameId: 'frm_a', layer: text('') }, meta);
const addFirst: Write = (engine, meta) => engine.createLayer({ frameId: 'frm_a', index: 0, layer: text('') }, meta);
const addFrame: Write = (engine, meta) =>
  engine.createFrame({ name: 'New', x: 900, y: 0, width: 10, height: 10 }, meta);
const remove: Write = (engine, meta) => engine.deleteLayers(['b1'], meta);
const removeBeside: Write = (engine, meta) => engine.deleteLayers(['a3'], meta);
const removeBox: Write = (engine, meta) => engine.deleteLayers(['a2'], meta);
const group: Write = (engine, meta) => engine.groupLayers({ ids: ['a1'] }, meta);
const moveOut: Write = (engine, meta) =>
  engine.editLayers([{ layerId: 'a3', reorder: { index: 0, frameId: 'frm_b', parentId: null } }], meta);
const tokens: Write = (engine, meta) => engine.setTokens({ colors: {} }, meta);
const section =
  (id: string, more = {}): Write =>
  (engine, meta) =>
    engine.writeSections({ frameId: 'frm_a', sections: [{ id, layers: [text('')] }], ...more }, meta);
const undoneEdit: Write = (engine, meta) => {
  paint('b1')(engine, meta);
  engine.undo();
  paint('b1')(engine, meta);
};

test.each<[string, Write, Write, 'merges' | 'conflicts']>([
  ['another field of the same layer', paint('a1'), paint('a1', 'stroke'), 'merges'],
  ['the same field', paint('a1'), paint('a1'), 'conflicts'],
  ['a field inside the other', paint('a1', 'extraCss'), paint('a1', 'extraCss.color'), 'conflicts'],
  ['a layer that was locked', lock, paint('a1'), 'conflicts'],
  ['another layer than the locked one', lock, paint('a3'), 'merges'],
  ['another frame that lost a layer', remove, paint('a1'), 'merges'],
  ['a layer beside a deleted one', removeBeside, paint('a1'), 'merges'],
  ['a deletion beside an edit', paint('a1'), removeBeside, 'merges'],
  ['a deletion of what was edited', paint('a3'), removeBeside, 'conflicts'],
  ['a layer that came into a group', group, paint('a1'), 'merges'],
  ['a move to another frame', paint('a1'), moveOut, 'conflicts'],
  ['an addition beside an addition', add, add, 'merges'],
  ['an addition after an edit', paint('a1'), add, 'merges'],
  ['an addition after something was locked', lock, add, 'conflicts'],
  ['an edit beside an addition', add, paint('a1'), 'merges'],
  ['an edit beside a new frame', addFrame, paint('a1'), 'merges'],
  ['a section beside a new frame', addFrame, section('s1'), 'merges'],
  ['an addition at a place of its own', add, addFirst, 'conflicts'],
  ['a new section beside another', section('s1'), section('s2'), 'merges'],
  ['a section beside an edit of its frame', paint('a1'), section('s2'), 'merges'],
  ['a section after an undo', undoneEdit, section('s2'), 'merges'],
  ['a section that replaces everything', section('s1'), section('s2', { replaceAll: true }), 'conflicts'],
  ['a section with tokens', section('s1'), section('s2', { tokens: { colors: {} } }), 'merges'],
  ['an edit after a change of tokens', tokens, paint('a1'), 'merges'],
  ['an edit after an undo', undoneEdit, paint('a1'), 'merges'],
])('an agent writes from an old revision: %s', (_, earlier, later, outcome) => {
  const engine = start();
  earlier(engine, agent('one'));
  const write = () => later(engine, agent('two', { baseRevision: 0 }));
  if (outcome === 'merges') expect(write).not.toThrow();
  else expect(write).toThrow(/revision mismatch: expected 0, actual/);
});

test.each<[string, Write, Write, boolean]>([
  ['another layer', paint('a1'), paint('a3'), true],
  ['the same field', paint('a1'), paint('a1'), false],
  ['something in a layer whose deletion was taken back', removeBox, paint('a3'), false],
])('what was taken back comes again, or never, after an agent changed %s', (_, taken, written, comesAgain) => {
  const engine = start();
  taken(engine, agent('one'));
  engine.undo();
  written(engine, agent('two'));
  const left = engine.snapshot();
  expect(engine.redo()).toBe(comesAgain);
  if (comesAgain) {
    const fillOf = (id: string) => findLayerInDoc(engine.snapshot(), id)?.layer.style?.fill;
    expect([fillOf('a1'), fillOf('a3')]).toEqual(['one', 'two']);
  } else expect(engine.snapshot()).toBe(left);
});

const draw =
  (id: string): Write =>
  (engine, meta) => {
    const sections = [{ id, layers: [text(`${id} of ${meta.agentId}`)] }];
    engine.writeSections({ frameId: 'frm_a', sections, frameChanges: { height: 900 + engine.revision } }, meta);
  };
const drawFirst: Write = (engine, meta) => engine.createLayer({ frameId: 'frm_a', index: 0, layer: text('new') }, meta);
const removeAll: Write = (engine, meta) => engine.deleteLayers(['frm_a'], meta);
const moveLast: Write = (engine, meta) => engine.editLayers([{ layerId: 'a1', reorder: { index: 1 } }], meta);

test.each<[string, Write, Write, string[] | undefined]>([
  ['drew in another frame', draw('s1'), addFrame, ['a1', 'a2', 's1 of one']],
  ['drew before it', draw('s1'), drawFirst, ['new', 'a1', 'a2', 's1 of one']],
  ['drew behind it', draw('s1'), draw('s2'), ['a1', 'a2', 's1 of one', 's2 of two']],
  ['drew the same section', draw('s1'), draw('s1'), undefined],
  ['drew before what it moves', moveLast, drawFirst, ['new', 'a2', 'a1']],
  ['recoloured what it moves', moveLast, paint('a1'), ['a2', 'a1']],
  ['deleted what it moves', moveOut, removeBox, undefined],
  ['deleted the frame around it', draw('s1'), removeAll, undefined],
])('what was taken back comes again in its place, or not at all, after an agent %s', (_, taken, written, ids) => {
  const engine = start();
  taken(engine, agent('one'));
  engine.undo();
  written(engine, agent('two'));
  const left = engine.snapshot();
  expect([engine.canRedo, engine.redo()]).toEqual([true, ids !== undefined]);
  if (ids) expect(findFrameInDoc(engine.snapshot(), 'frm_a')?.frame.children.map(({ id }) => id)).toEqual(ids);
  else expect(engine.snapshot()).toBe(left);
});

test('tokens that an agent sets stay when other tokens come again', () => {
  const engine = start();
  engine.setTokens({ colors: { ink: 'black', paper: 'white' } }, user);
  engine.undo();
  engine.setTokens({ colors: { paper: 'ivory', line: 'grey' } }, agent('one'));
  engine.redo();
  expect(engine.snapshot().tokens.colors).toEqual({ ink: 'black', paper: 'ivory', line: 'grey' });
});

test('of several changes that were taken back only those in an agent’s way are lost', () => {
  const engine = start();
  for (const id of ['a1', 'a3']) paint(id)(engine, agent('one'));
  while (engine.undo());
  paint('a3')(engine, agent('two'));
  expect([engine.redo(), engine.redo()]).toEqual([true, false]);
  const fillOf = (id: string) => findLayerInDoc(engine.snapshot(), id)?.layer.style?.fill;
  expect([fillOf('a1'), fillOf('a3')]).toEqual(['one', 'two']);
});

test('an agent’s own writes since its revision are no news to it', () => {
  const engine = start();
  const meta = agent('one', { baseRevision: 0 });
  add(engine, meta);
  engine.editLayers(fill('a3', 'red'), user);
  expect(() => paint('a1')(engine, meta)).not.toThrow();
  expect(() => paint('a3')(engine, meta)).toThrow('revision mismatch');
});

test('a conflict says what to read again', () => {
  const engine = start();
  engine.editLayers(fill('a1', 'red'), user);
  const conflict = (meta: Partial<WriteMeta>) => {
    try {
      engine.editLayers(fill('a1', 'blue'), { ...user, ...meta });
    } catch (error) {
      return error instanceof CanvasError ? [error.code, error.message, error.details] : error;
    }
  };
  expect(conflict({ baseRevision: 0 })).toEqual([
    'REVISION_CONFLICT',
    'Canvas "cnv_test" revision mismatch: expected 0, actual 1.',
    {
      scope: 'document',
      canvasId: 'cnv_test',
      reread: { tool: 'canvas_context', canvas_id: 'cnv_test' },
      expectedRevision: 0,
      currentRevision: 1,
      changedIds: ['a1'],
    },
  ]);
  expect(conflict({ baseRevision: 5, frameRevisionScope: 'frm_a' })).toEqual([
    'REVISION_CONFLICT',
    'Frame "frm_a" revision mismatch: expected 5, actual 1.',
    {
      scope: 'frame',
      frameId: 'frm_a',
      reread: { tool: 'canvas_get_tree', canvas_id: 'cnv_test', frame_id: 'frm_a' },
      expectedRevision: 5,
      currentRevision: 1,
      changedIds: [],
    },
  ]);
  expect(conflict({ baseRevision: 0, frameRevisionScope: 'gone' })).toEqual([
    'NOT_FOUND',
    'Frame "gone" not found.',
    undefined,
  ]);
});

test('a write checked against its frame alone stays inside it', () => {
  const engine = start();
  engine.editLayers(fill('b1', 'red'), user);
  const scope = { baseRevision: 0, frameRevisionScope: 'frm_a' };
  expect(engine.editLayers(fill('a1', 'red'), agent('one', scope))).toMatchObject({ revision: 2, frameRevision: 1 });
  const before = engine.snapshot();
  expect(() => engine.deleteLayers(['a1', 'b1'], agent('one', { ...scope, baseRevision: 1 }))).toThrow(
    'Changes outside frame frm_a require the document revision.',
  );
  expect(engine.snapshot()).toBe(before);
  // The other frame's change is passed over, the one in this frame is looked at.
  expect(() => engine.editLayers(fill('a3', 'red'), agent('two', scope))).not.toThrow();
  expect(() => engine.editLayers(fill('a1', 'blue'), agent('two', scope))).toThrow('revision mismatch');
});
