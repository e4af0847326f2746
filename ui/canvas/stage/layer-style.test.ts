import type { CanvasPage, LayerNode } from '@varnok/canvas-core/interface';
import { expect, test } from 'vitest';
import { serializeDocumentPseudoCss } from './layer-style';

test('a document tells the pseudo rules of its frames, then of its loose layers', () => {
  const pseudoCss = [{ pseudo: '::first-letter', decls: { color: 'red' } }];
  const text = (id: string, more: Partial<LayerNode> = {}) =>
    ({ id, name: id, kind: 'text', content: id, ...more }) as LayerNode;
  const frame = (id: string, ...children: LayerNode[]) => ({
    id,
    name: id,
    x: 0,
    y: 0,
    width: 9,
    height: 9,
    revision: 0,
    children,
  });
  const frames = [frame('f', text('plain')), frame('g', text('a', { pseudoCss }))];
  const page: CanvasPage = { id: 'pg', name: 'Page', frames, layers: [text('b', { pseudoCss })] };
  expect(serializeDocumentPseudoCss({ pages: [page] }).split('\n')).toEqual([
    '[data-layer-id="a"]::first-letter { color: red; }',
    '[data-layer-id="b"]::first-letter { color: red; }',
  ]);
  expect(serializeDocumentPseudoCss({ pages: [{ ...page, frames: [], layers: undefined }] })).toBe('');
});
