import { expect, test } from 'vitest';
import { CanvasSessionEngine } from '../engine/session-engine';
import type { RenderRequest } from '../render/render-records';
import { box, documentWith, frame, text } from '../testing/documents';
import { readVisualReferences } from './visual-references';

function canvases() {
  const nested = box('outer', [box('inner', [text('deep')], { visible: false })]);
  const doc = documentWith(
    [frame('a', [nested], { name: 'Cart' }), frame('b', [], { visible: false })],
    [text('loose')],
  );
  const second = { id: 'pg_2', name: 'Page 2', frames: [frame('hid', [], { visible: false })] };
  const engine = new CanvasSessionEngine({ ...doc, revision: 7, pages: [...doc.pages, second] });
  const requests: RenderRequest[] = [];
  const read = (...sources: unknown[]) =>
    readVisualReferences(
      sources,
      '/project',
      () => engine,
      async (request) => {
        requests.push(request);
        return { pngBase64: 'iVBO', width: 40, height: 30, scale: 1, warnings: [] };
      },
    );
  return { engine, read, requests };
}
const canvas_id = 'cnv_test';

test('gives a picture for each target, and for a page without targets', async () => {
  const { read, requests } = canvases();
  const { images, references } = await read(
    { canvas_id, target_ids: ['loose', 'a'] },
    { canvas_id },
    { reference: `varnok://canvas/${canvas_id}/a?page_id=pg_1&sent_revision=5` },
  );
  expect(images).toHaveLength(4);
  expect(requests.map((request) => [request.targetLayer?.id, request.frame?.id, request.doc.pages.length])).toEqual([
    ['loose', undefined, 1],
    [undefined, 'a', 1],
    [undefined, undefined, 1],
    [undefined, 'a', 1],
  ]);
  expect(references[1]).toMatchObject({ image: 2, name: 'Cart', revision: 7, stale: false });
  expect(references[1]).not.toHaveProperty('sent_revision');
  expect(references[2]).toMatchObject({ name: 'Page 1' });
  expect(references[3]).toMatchObject({ sent_revision: 5, changed_since_send: true });
});

test('a hidden target is pictured as if it were shown, and called hidden', async () => {
  const { read, requests, engine } = canvases();
  const { references } = await read({ canvas_id, target_ids: ['deep', 'b', 'a'] });
  expect(references.map(({ warnings }) => warnings)).toEqual([['hidden'], ['hidden'], []]);
  expect(JSON.stringify(requests[0]?.doc.pages[0]?.frames[0])).not.toContain('"visible":false');
  expect(requests[1]?.frame?.visible).toBe(true);
  expect(engine.snapshot().pages[0]?.frames[1]?.visible).toBe(false);
});

test.each([
  [{ canvas_id, target_ids: [] }, 'Provide a pinned Canvas URI'],
  [{ reference: `varnok://canvas/${canvas_id}`, page_id: 'pg_1' }, 'Provide a pinned Canvas URI'],
  ['x', 'Provide a pinned Canvas URI'],
  [{ canvas_id, target_ids: ['nowhere'] }, 'Target "nowhere" not found.'],
  [{ canvas_id, page_id: 'pg_2', target_ids: ['a'] }, 'Reference page or target changed. Inspect canvas_context.'],
  [{ canvas_id, page_id: 'pg_3' }, 'Reference page or target changed. Inspect canvas_context.'],
  [{ canvas_id, page_id: 'pg_2' }, 'Reference page has no visible content.'],
])('refuses %j before anything is drawn', async (source, message) => {
  const { read, requests } = canvases();
  await expect(read({ canvas_id }, source)).rejects.toThrow(message);
  expect(requests).toEqual([]);
});
