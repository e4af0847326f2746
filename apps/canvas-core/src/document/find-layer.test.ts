/*
 * Fixes which record wins when an id occurs twice: the one in the loose box, not the one in the
 * frame, and it is found as a layer only.
 */
import { expect, test } from 'vitest';
import { box, documentWith, frame, text } from '../testing/documents';
import { findFrameInDoc, findLayerInDoc } from './find-layer';
import { keepDocument } from './versions';

test('of two records with one id in a stored file the first is found', () => {
  const doc = keepDocument(
    documentWith([frame('f', [text('x', { name: 'second' })])], [box('b', [text('x', { name: 'first' })])]),
  );
  expect(findLayerInDoc(doc, 'x')?.layer.name).toBe('first');
  expect(findFrameInDoc(doc, 'x')).toBeNull();
});
