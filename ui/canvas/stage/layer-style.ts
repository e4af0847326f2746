import { type CanvasDocument, serializePseudoCssForLayers } from '@varnok/canvas-core/interface';

/** The first-letter and first-line rules of all layers, one for each line; empty when there are none. */
export function serializeDocumentPseudoCss({ pages }: Pick<CanvasDocument, 'pages'>): string {
  const layers = pages.flatMap((page) => [...page.frames.map((frame) => frame.children), page.layers ?? []]);
  return layers.map(serializePseudoCssForLayers).filter(Boolean).join('\n');
}
