/*
 * Checks which state of a batch the summary tells first, and when it counts as active or done.
 */
import type { VariantBatchState } from '@varnok/canvas-core/interface';
import { expect, test } from 'vitest';
import { summarizeVariantBatch } from './variant-batch';

// The expected text is label, detail and state joined by dots, so an empty detail leaves two dots
// side by side. Drawing comes before queued, queued before failed, failed before stopped.
test.each([
  ['drawing', '1 variant · 1 drawing · active'],
  ['drawing queued queued', '3 variants · 1 drawing · active'],
  ['ready queued failed', '3 variants · 1 queued · active'],
  ['failed stopped failed', '3 variants · 2 failed · '],
  ['ready stopped', '2 variants · stopped · '],
  ['ready ready', '2 variants ·  · done'],
])('%s', (statuses, told) => {
  const items = statuses.split(' ').map((status) => ({ status }));
  const { label, detail, active, done } = summarizeVariantBatch({ items } as unknown as VariantBatchState) ?? {};
  expect([label, detail, active ? 'active' : done ? 'done' : ''].join(' · ')).toBe(told);
});

test('nothing is said of no variants', () => {
  expect(summarizeVariantBatch(undefined)).toBeUndefined();
  // An empty list is treated like no batch, though nothing in it is unfinished.
  expect(summarizeVariantBatch({ items: [] } as unknown as VariantBatchState)).toBeUndefined();
});
