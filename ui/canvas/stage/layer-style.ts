import { type CanvasDocument, type Declaration, serializePseudoCssForLayers } from '@varnok/canvas-core/interface';

/** Declarations as React takes them. Of several with one property the last wins, with its place in the order. */
export function declarationsToStyleObject(declarations: readonly Declaration[]): Record<string, string> {
  const style: Record<string, string> = {};
  for (const [property, value] of declarations) {
    if (property === 'stroke-align') continue;
    const name = property.startsWith('--')
      ? property
      : property.replace(/-[a-z]/g, ([, letter = '']) => letter.toUpperCase());
    delete style[name];
    style[name] = value;
  }
  return style;
}

/** The first-letter and first-line rules of all layers, one for each line; empty when there are none. */
export function serializeDocumentPseudoCss({ pages }: Pick<CanvasDocument, 'pages'>): string {
  const layers = pages.flatMap((page) => [...page.frames.map((frame) => frame.children), page.layers ?? []]);
  return layers.map(serializePseudoCssForLayers).filter(Boolean).join('\n');
}
