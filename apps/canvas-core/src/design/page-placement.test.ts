import { expect, test } from 'vitest';
import type { CanvasPage, LayerNode } from '../document/types';
import type { RootBoxes } from '../render/render-records';
import { box, documentWith, frame, text } from '../testing/documents';
import { localContext, pageGeometry } from './page-placement';

const measuring = (boxes: RootBoxes) => ({ measureRoots: () => Promise.resolve(boxes) });
const failing = { measureRoots: () => Promise.reject(new Error('No browser')) };

function geometryOf(
  frames: Parameters<typeof documentWith>[0],
  layers: readonly LayerNode[] = [],
  runtime = measuring({}),
) {
  const doc = documentWith(frames, layers);
  return pageGeometry(runtime, '/project', doc, doc.pages[0] as CanvasPage);
}

test.each<[string, Parameters<typeof geometryOf>, number]>([
  ['an empty page', [[]], 0],
  ['a page left of its origin', [[frame('f', [], { x: -900 })]], 32],
  ['a hidden frame', [[frame('f', [], { visible: false })]], 432],
  ['a measured layer', [[], [box('l')], measuring({ l: { x: 10, y: 0, width: 300, height: 9 } })], 342],
  ['a layer of written size', [[], [box('l', [], { style: { x: 10, width: 240 } })], failing], 282],
  ['a hidden layer', [[], [box('l', [], { visible: false })]], 0],
])('the next item lies right of %s', async (_, given, x) => {
  expect((await geometryOf(...given)).nextX()).toBe(x);
});

test('says when only a browser could tell a width', async () => {
  const layer = box('l', [], { style: { height: '40px' } });
  const geometry = await geometryOf([], [layer], failing);
  expect(geometry.box(layer)).toEqual({ x: 0, y: 0, width: null, height: 40, geometry: 'unknown' });
  expect(() => geometry.nextX()).toThrow(
    'Cannot measure l. Retry measurement or specify an explicit page x coordinate.',
  );
});

test('tells what lies around a selection', () => {
  const row = box(
    'row',
    ['a', 'b', 'c', 'd'].map((id) => text(id)),
  );
  const page = documentWith([frame('f', [row])], [text('loose')]).pages[0] as CanvasPage;
  const { targets, missing_ids } = localContext(page, ['c', 'gone', 'f', 'loose']);
  expect(missing_ids).toEqual(['gone']);
  expect(targets).toMatchObject([
    { id: 'loose', frame_id: null, parent: { id: 'pg_1' }, before: [], after: [] },
    { id: 'f', kind: 'frame', revision: 0 },
    {
      id: 'c',
      text: 'c',
      frame_id: 'f',
      parent: { id: 'row' },
      before: [{ id: 'a' }, { id: 'b' }],
      after: [{ id: 'd' }],
    },
  ]);
});
