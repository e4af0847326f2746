import { expect, test } from 'vitest';
import { findItemInDoc } from '../document/find-layer';
import { box, documentWith, frame, text } from '../testing/documents';
import { CanvasSessionEngine } from './session-engine';
import type { WriteMeta } from './write-guards';

const agent: WriteMeta = { actor: 'agent', agentId: 'one' };
const start = () =>
  new CanvasSessionEngine(
    documentWith([
      frame('start', [box('hero', [text('title', { locked: true }), text('note')], { sectionId: 'hero' })]),
      frame('signed', [text('terms')], { locked: true }),
    ]),
  );
const redraw = { frameId: 'start', sections: [{ id: 'hero', layers: [box('new', [text('title')])] }] };

test.each<[string, (engine: CanvasSessionEngine) => unknown]>([
  ['reword it', (engine) => engine.editLayers([{ layerId: 'title', setText: 'Hello' }], agent)],
  ['delete it with what is around it', (engine) => engine.deleteLayers(['hero'], agent)],
  ['draw its section anew', (engine) => engine.writeSections(redraw, agent)],
  ['colour what is in a locked frame', (engine) => engine.editLayers([{ layerId: 'terms', rename: 'x' }], agent)],
  ['add to a locked frame', (engine) => engine.createLayer({ frameId: 'signed', layer: text('more') }, agent)],
  [
    'move something into it',
    (engine) =>
      engine.editLayers([{ layerId: 'note', reorder: { index: 0, frameId: 'signed', parentId: null } }], agent),
  ],
])('what is locked stays as it is when an agent wants to %s', (_name, write) => {
  const engine = start();
  expect(() => write(engine)).toThrow('is locked, so nothing was changed.');
  expect(engine.revision).toBe(0);
});

test('an agent changes what lies beside a locked layer, and the layer itself once it unlocks it', () => {
  const engine = start();
  engine.editLayers([{ layerId: 'note', setText: 'Soup' }], agent);
  const unlock = { layerId: 'title', locked: false, setText: 'Hello' };
  engine.editLayers([unlock, { layerId: 'title', locked: true }], agent);
  expect(findItemInDoc(engine.snapshot(), 'title')).toMatchObject({ layer: { content: 'Hello', locked: true } });
});

test('an agent changes the copy of a locked frame', () => {
  const engine = start();
  const { id } = engine.duplicateFrame({ frameId: 'signed' }, agent).data.frame;
  engine.editLayers([{ layerId: id, rename: 'Draft' }], agent);
  expect(findItemInDoc(engine.snapshot(), id)).toMatchObject({ frame: { name: 'Draft' } });
});
