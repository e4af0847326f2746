import type { CanvasDocument, IconRef, LayerNode } from './types';

/** The icons that a document names, each once, in order of first appearance; hidden ones too, which may be shown next. */
export function extractDocumentIcons(doc: CanvasDocument): IconRef[] {
  const icons = new Map<string, IconRef>();
  const visit = (layer: LayerNode) => {
    if (layer.kind === 'frame') layer.children.forEach(visit);
    if (layer.kind !== 'icon') return;
    const { catalog } = layer;
    const iconName = layer.iconName.trim().toLowerCase();
    const key = `${catalog}:${iconName}`;
    if (!icons.has(key)) icons.set(key, { catalog, iconName });
  };
  for (const page of doc.pages) {
    for (const frame of page.frames) frame.children.forEach(visit);
    page.layers?.forEach(visit);
  }
  return [...icons.values()];
}
