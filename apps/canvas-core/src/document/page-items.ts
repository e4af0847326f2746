import type { CanvasDocument, CanvasFrame, CanvasPage, LayerNode } from './types';

/** One top-level item of a page. */
export type PageItem =
  | { readonly kind: 'frame'; readonly id: string; readonly frame: CanvasFrame }
  | { readonly kind: 'layer'; readonly id: string; readonly layer: LayerNode };

/**
 * The page's items in page order. A stored order may be stale: what it names
 * twice or wrongly is passed over, what it leaves out follows, frames first.
 */
export function getPageItems(page: CanvasPage): PageItem[] {
  const rest = new Map<string, PageItem>();
  for (const frame of page.frames) rest.set(frame.id, { kind: 'frame', id: frame.id, frame });
  for (const layer of page.layers ?? []) {
    if (!rest.has(layer.id)) rest.set(layer.id, { kind: 'layer', id: layer.id, layer });
  }
  const items: PageItem[] = [];
  for (const id of page.order ?? []) {
    const item = rest.get(id);
    if (item && rest.delete(id)) items.push(item);
  }
  items.push(...rest.values());
  return items;
}

/** The ids of the page's items in page order: a stored order put right. */
export function pageOrder(page: CanvasPage): string[] {
  return getPageItems(page).map((item) => item.id);
}

export function countCanvasItems(doc: CanvasDocument): { frameCount: number; layerCount: number; total: number } {
  let frameCount = 0;
  let layerCount = 0;
  for (const page of doc.pages) {
    frameCount += page.frames.length;
    layerCount += page.layers?.length ?? 0;
  }
  return { frameCount, layerCount, total: frameCount + layerCount };
}

/** A canvas without content is not kept on disk. */
export function hasCanvasContent(doc: CanvasDocument): boolean {
  return countCanvasItems(doc).total > 0;
}
