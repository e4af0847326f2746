/*
 * Checks that an edit in the engine changes its own snapshot and leaves the kept document as it
 * was.
 */
import { expect, test } from 'vitest';
import { CanvasSessionEngine, keepDocument } from './interface';
import { documentWith, frame, text } from './testing/documents';

test('the page runs the same engine, and trying out an edit copies nothing that was kept', () => {
  const confirmed = keepDocument(documentWith([frame('f', [text('a')]), frame('g')]));
  const engine = new CanvasSessionEngine(confirmed);
  engine.editLayers([{ layerId: 'a', setText: 'New' }], { actor: 'user' });
  const [page] = engine.snapshot().pages;
  expect(page?.frames[0]?.children).toEqual([text('a', { name: 'New', content: 'New' })]);
  // Compares by identity: the untouched frame must be the very same object, not an equal copy.
  expect(page?.frames[1]).toBe(confirmed.pages[0]?.frames[1]);
  expect(confirmed.revision).toBe(0);
});
