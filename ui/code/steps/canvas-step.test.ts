/*
 * Checks how canvas tool calls are recognised, worded and mined for names. The cases run through
 * `describeCanvasTool` with results turned to JSON text, as the function takes them. Where names
 * matter across calls, one map is handed to several calls, and the order of those calls is part of
 * the test.
 */
import { expect, it } from 'vitest';
import { cleanCanvasName, LearntNames, rememberReferenceNames } from './canvas-names';
import { describeCanvasTool } from './canvas-step';
import { type CanvasAction, canvasToolAction } from './tool-vocabulary';

// A known prefix with an unknown action still counts as a canvas tool and gives `other`; a bare
// prefix or a foreign one gives undefined.
it.each([
  ['canvas_list', 'list'],
  ['VARNOK-CANVAS:CANVAS_LIST', 'list'],
  ['varnok_canvas_canvas_draw', 'other'],
  ['canvas', undefined],
  ['my_canvas_list', undefined],
])('reads %s as the action %s', (tool, action) => {
  expect(canvasToolAction(tool)).toBe(action);
});

// `pg_1` survives because the id pattern knows `page_` but not `pg_`.
it.each([
  [' Two  words\n', 'Two words'],
  ['lyr_0a1b', undefined],
  ['page_1', undefined],
  ['pg_1', 'pg_1'],
  ['', undefined],
  [7, undefined],
])('cleans the name %j to %j', (name, clean) => {
  expect(cleanCanvasName(name)).toBe(clean);
});

/**
 * `JSON.stringify(undefined)` is undefined, so a call without a result gets an empty output here,
 * which parses to nothing.
 */
const describe = (
  action: CanvasAction,
  state: 0 | 1 | 2,
  input: Record<string, unknown>,
  result?: unknown,
  names = new Map<string, string>(),
) => describeCanvasTool(action, state, input, JSON.stringify(result) ?? '', names);

// A text that ends in a space has an empty subject: the verb alone already says it all. In the
// first case five matches outweigh two requested ids, hence 5 layers.
it.each([
  [
    'get_tree',
    1,
    { layer_ids: ['a', 'b'] },
    { matches: Array(5).fill({ layer: { id: 'x', name: 'Card' } }) },
    'Inspected 5 layers',
  ],
  ['get_tree', 1, { layer_ids: ['a'] }, { matches: [{ frame_id: 'f', layer: { name: 'Card' } }] }, 'Inspected Card'],
  ['get_tree', 0, { frame_id: 'frm_1' }, undefined, 'Inspecting frame '],
  [
    'variants',
    1,
    {},
    { items: [{ status: 'ready' }, {}, { status: 'ready' }, { status: 'ready' }] },
    'Drew variants 3 of 4',
  ],
  ['write_sections', 2, {}, undefined, 'Could not draw on canvas '],
  ['write_sections', 0, { frame: { name: 'Home' } }, undefined, 'Drawing Home'],
  ['edit_layers', 0, { patches: [{}, {}] }, undefined, 'Editing 2 layers'],
  ['delete_layers', 1, { ids: ['a'] }, { deleted_names: ['Old card'] }, 'Deleted Old card'],
  ['sketches', 1, {}, { sketches: [{ image: 1, name: 'A' }, { image: 2 }, {}] }, 'Explored 2 of 3 sketches'],
  ['preference', 1, { action: 'remove', scope: 'project' }, {}, 'Removed project design preference'],
  ['other', 0, {}, undefined, 'Updating canvas '],
] as const)('describes %s in phase %d of %j', (action, state, input, result, text) => {
  const { verb, subject } = describe(action, state, input, result);
  expect(`${verb} ${subject}`).toBe(text);
});

it('names the pictures of sketches in their order', () => {
  // The entry without an image is dropped, and the fallback `Sketch 2` takes its number from
  // `image`, not from the place in the list.
  const result = { sketches: [{ image: 1, name: 'Calm' }, {}, { image: 2 }] };
  expect(describe('sketches', 1, {}, result).imageNames).toEqual(['Calm', 'Sketch 2']);
});

it('shows names learnt before, from the user and from results', () => {
  const names = new Map<string, string>();
  const mention = { canvasId: 'cnv_1', canvasName: 'Site', layerIds: ['lyr_1'], label: 'Header' };
  rememberReferenceNames(mention, names);
  expect(describe('edit_layers', 0, { patches: [{ layer_id: 'lyr_1' }] }, undefined, names).subject).toBe('Header');

  // `frm_1` has no name yet, so the kind moves into the verb and the subject stays empty.
  expect(describe('capture', 0, { frame_id: 'frm_1' }, undefined, names).verb).toBe('Capturing layer');
  // The nested layer is named by its own id, which cleaning rejects; that is why `Header` from the
  // mention is still there at the end.
  const pages = [{ frames: [{ id: 'frm_1', name: 'Home', children: [{ id: 'lyr_1', name: 'lyr_1' }] }] }];
  describe('context', 1, {}, { pages }, names);
  expect(describe('capture', 0, { frame_id: 'frm_1' }, undefined, names).subject).toBe('Home');
  expect(names.get('lyr_1')).toBe('Header');
});

it('keeps names of earlier parts of a session out of reach of later ones', () => {
  const first = new LearntNames();
  first.set('a', 'A');
  const second = new LearntNames(first);
  // Writes go to the map of the second part alone, so the first still answers A.
  second.set('a', 'B');
  expect([first.get('a'), second.get('a'), second.has('b')]).toEqual(['A', 'B', false]);
});
