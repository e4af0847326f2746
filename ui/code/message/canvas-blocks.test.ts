import { expect, test, vi } from 'vitest';
import { canvasSelectionBlocks, injectCanvasBlocks } from './canvas-blocks';
import { segmentsToValue, validateComposerValue } from './composer-value';

const ids = ['lyr_1', 'lyr_2', 'lyr_3', 'lyr_4', 'lyr_5'];

test.each([
  ['no usable layer', 'Order form', ['!'], ['Order form']],
  ['a nameless canvas', '[]', [], ['Canvas']],
  ['three layers', 'Order form', ids.slice(0, 3), ['Button', 'lyr_2', 'lyr_3']],
  ['five layers', 'Order form', ids, ['Order form › 5 layers']],
  ['a long name', 'x'.repeat(300), ids, [`${'x'.repeat(129)} › 5 layers`]],
])('%s', (_, canvasName, selected, labels) => {
  const blocks = canvasSelectionBlocks({ canvasId: 'cnv_1', canvasName, ids: selected, labels: ['[Button]\n', '\\'] });
  expect(blocks.map(({ canvas }) => canvas.label)).toEqual(labels);
  expect(validateComposerValue(segmentsToValue(blocks.map((block) => ({ kind: 'block', block }))))).toBe(true);
});

const state = { pageId: 'pg_1', sentRevision: 7 };

test('a message pins its canvases, and what stands between them stays', async () => {
  const capture = vi.fn(async (canvasId: string, layerIds: string[] = []) => ({ canvasId, layerIds, ...state }));
  const [first, second] = ['cnv_1', 'cnv_2'].map((canvasId, at) => ({
    kind: 'block' as const,
    block: { kind: 'canvas' as const, canvas: { canvasId, layerIds: at ? ['lyr_1'] : [], label: 'Form' } },
  }));
  if (!first || !second) throw new Error();
  const value = segmentsToValue([first, { kind: 'text', text: ' like\n' }, second, { kind: 'text', text: '.' }]);
  const pinned = await injectCanvasBlocks(value, { canvasId: 'cnv_9', isExpanded: true }, capture);
  expect(pinned.text).toBe(
    '[@Form](varnok://canvas/cnv_1?page_id=pg_1&sent_revision=7) like\n' +
      '[@Form](varnok://canvas/cnv_2/lyr_1?page_id=pg_1&sent_revision=7).',
  );
  expect(validateComposerValue(pinned)).toBe(true);
  expect(capture.mock.calls).toEqual([
    ['cnv_1', undefined],
    ['cnv_2', ['lyr_1']],
  ]);
});

const WHOLE = ' [@Canvas](varnok://canvas/cnv_9?page_id=pg_1&sent_revision=7)';
const LAYER = WHOLE.replace('?', '/lyr_1?');

test.each([
  ['over the workspace', { canvasId: 'cnv_9', isExpanded: true }, [], WHOLE],
  ['over the workspace, with a selection', { canvasId: 'cnv_9', isExpanded: true }, ['lyr_1'], LAYER],
  ['beside the conversation', { canvasId: 'cnv_9', isExpanded: false }, [], ''],
  ['beside the conversation, with a selection', { canvasId: 'cnv_9', isExpanded: false }, ['lyr_1'], LAYER],
  ['nowhere', { canvasId: undefined, isExpanded: false }, ['lyr_1'], ''],
])('what a message takes along of a canvas %s', async (_, shown, layerIds, added) => {
  const capture = async (canvasId: string) => ({ canvasId, layerIds, ...state });
  const value = segmentsToValue([{ kind: 'text', text: 'Make it blue' }]);
  expect((await injectCanvasBlocks(value, shown, capture)).text).toBe(`Make it blue${added}`);
});
