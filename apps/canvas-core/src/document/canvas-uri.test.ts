/*
 * Pins down the canvas URI grammar from both sides: which texts parse and to what, and that
 * written references read back the same.
 */
import { expect, test } from 'vitest';
import { canvasUri, parseCanvasUri } from './canvas-uri';

const id = 'cnv_0123456789ab';

// Ids may have 3 to 64 characters, so 64 pass, while 65 and "ab" fail. Empty names between commas
// are dropped, and "007" is read as the number 7. The query needs both members in fixed order.
test.each([
  [`varnok://canvas/${id}`, { canvasId: id, layerIds: [] }],
  [`varnok://canvas/${id}/a,,b`, { canvasId: id, layerIds: ['a', 'b'] }],
  [`varnok://canvas/${id}/,,`, { canvasId: id, layerIds: [] }],
  [
    `varnok://canvas/${id}/lyr_1?page_id=pg_1&sent_revision=007`,
    { canvasId: id, layerIds: ['lyr_1'], pageId: 'pg_1', sentRevision: 7 },
  ],
  [`varnok://canvas/${'a'.repeat(64)}`, { canvasId: 'a'.repeat(64), layerIds: [] }],
  [`varnok://canvas/${'a'.repeat(65)}`, undefined],
  ['varnok://canvas/ab', undefined],
  [`varnok://canvas/${id}/`, undefined],
  [`varnok://canvas/${id}?sent_revision=1&page_id=pg_1`, undefined],
  [`varnok://canvas/${id}?page_id=pg_1`, undefined],
  [`VARNOK://canvas/${id}`, undefined],
  [` varnok://canvas/${id}`, undefined],
  [`varnok://canvas/${id}\n`, undefined],
])('%s', (text, reference) => {
  expect(parseCanvasUri(text)).toEqual(reference);
});

test('what is written reads back, and half a scope is left out', () => {
  // Revision 0 must survive, so the writer may not treat it as absent.
  const reference = { canvasId: id, layerIds: ['lyr_1', 'lyr_2'], pageId: 'pg_1', sentRevision: 0 };
  expect(canvasUri(reference)).toBe(`varnok://canvas/${id}/lyr_1,lyr_2?page_id=pg_1&sent_revision=0`);
  expect(parseCanvasUri(canvasUri(reference))).toEqual(reference);
  expect(canvasUri({ canvasId: id, layerIds: [], pageId: 'pg_1' })).toBe(`varnok://canvas/${id}`);
  expect(canvasUri({ canvasId: id, layerIds: [], pageId: '', sentRevision: 3 })).toBe(`varnok://canvas/${id}`);
});
