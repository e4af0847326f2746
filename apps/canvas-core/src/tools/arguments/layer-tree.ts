import type { Fields } from '../../document/fields';
import { findItemInDoc, isFrameLocation } from '../../document/find-layer';
import type { CanvasDocument, LayerNode } from '../../document/types';
import { ICON_STROKE_WIDTH } from '../../fonts-and-icons/icon-drawing';

/** Layers as agents get them: containers at the limit tell how much they hold instead of what. */
export function pruneLayers(layers: readonly LayerNode[], limit: number, depth = 1): Fields[] {
  return layers.map((layer) => {
    // Who draws the icon elsewhere would take the usual width of its set.
    if (layer.kind === 'icon') return { ...layer, strokeWidth: layer.strokeWidth ?? ICON_STROKE_WIDTH };
    if (layer.kind !== 'frame') return { ...layer };
    const { children, ...rest } = layer;
    if (depth >= limit) return { ...rest, childCount: children.length };
    return { ...rest, children: pruneLayers(children, limit, depth + 1) };
  });
}

export function countLayers(layers: readonly LayerNode[]): number {
  return layers.reduce((count, layer) => count + 1 + (layer.kind === 'frame' ? countLayers(layer.children) : 0), 0);
}

/** What frames and layers are called, each once; ids that are gone and names that are blank are left out. */
export function resolveTargetNames(doc: CanvasDocument, ids: readonly string[]): string[] {
  return [...new Set(ids)].flatMap((id) => {
    const item = findItemInDoc(doc, id);
    const name = item && (isFrameLocation(item) ? item.frame : item.layer).name.trim();
    return name || [];
  });
}
