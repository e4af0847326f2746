import { expect, test } from 'vitest';
import { CanvasSessionEngine } from '../engine/session-engine';
import { box, documentWith, frame, text } from '../testing/documents';
import { checkVariantEdit, variantIndex } from './variant-targets';

const variant = { batchId: 'op_1', index: 0, direction: 'Calm' };

function canvas() {
  const first = box('first', [text('t1')], { variant });
  const engine = new CanvasSessionEngine(
    documentWith([frame('second', [text('t2')], { variant })], [first, text('t3')]),
  );
  const revisions = () => variantIndex(engine.snapshot()).map(({ target_revision }) => target_revision);
  return { engine, revisions };
}

test('an alternative has another revision after a change inside it, and only then', () => {
  const { engine, revisions } = canvas();
  const before = revisions();
  engine.editLayers(
    [
      { layerId: 't1', setTypography: { color: 'red' } },
      { layerId: 't3', setText: 'x' },
    ],
    { actor: 'user' },
  );
  const after = revisions();
  expect(before).toHaveLength(2);
  expect(after[0]).not.toBe(before[0]);
  expect(after[1]).toBe(before[1]);
  expect(after[1]).toMatch(/^[0-9a-f]{24}$/);
});

test('an edit that is confined to an alternative stays in it and counts for its present state only', () => {
  const { engine, revisions } = canvas();
  const [target_revision] = revisions();
  const check = (args: object, ...layerIds: string[]) =>
    checkVariantEdit(
      engine.snapshot(),
      { ...args },
      layerIds.map((layerId) => ({ layerId })),
    );
  const target = { target_id: 'first', target_revision };
  expect(() => check(target, 'first', 't1')).not.toThrow();
  expect(() => check({}, 't2')).not.toThrow();
  expect(() => check(target, 't2')).toThrow('A variant edit must stay inside its target.');
  expect(() => check({ target_revision }, 't1')).toThrow('target_id is required.');
  expect(() => checkVariantEdit(engine.snapshot(), target, [{ layerId: 't1', reorder: { index: 0 } }])).toThrow(
    'reordering',
  );
  engine.editLayers([{ layerId: 't1', setText: 'new' }], { actor: 'user' });
  expect(() => check(target, 't1')).toThrow(
    expect.objectContaining({
      code: 'REVISION_CONFLICT',
      details: { target_id: 'first', reread: { tool: 'canvas_get_tree', canvas_id: 'cnv_test', layer_ids: ['first'] } },
    }),
  );
});
