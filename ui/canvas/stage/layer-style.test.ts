import { documentWith, frame, text } from '@varnok/canvas-core/testing/documents';
import { expect, test } from 'vitest';
import { declarationsToStyleObject, serializeDocumentPseudoCss } from './layer-style';

test('declarations become a style object, the last of each property at its place', () => {
  const style = declarationsToStyleObject([
    ['border', '0'],
    ['border-top', '2px solid red'],
    ['stroke-align', 'inside'],
    ['--cv-color-brand', 'red'],
    ['-webkit-mask-image', 'none'],
    ['border', '1px solid blue'],
  ]);
  expect(Object.entries(style)).toEqual([
    ['borderTop', '2px solid red'],
    ['--cv-color-brand', 'red'],
    ['WebkitMaskImage', 'none'],
    ['border', '1px solid blue'],
  ]);
});

test('a document tells the pseudo rules of its frames, then of its loose layers', () => {
  const pseudoCss = [{ pseudo: '::first-letter', decls: { color: 'red' } }];
  const doc = documentWith(
    [frame('f', [text('plain')]), frame('g', [text('a', { pseudoCss })])],
    [text('b', { pseudoCss })],
  );
  expect(serializeDocumentPseudoCss(doc).split('\n')).toEqual([
    '[data-layer-id="a"]::first-letter { color: red; }',
    '[data-layer-id="b"]::first-letter { color: red; }',
  ]);
  expect(serializeDocumentPseudoCss(documentWith([]))).toBe('');
});
