import type { LayerNode } from '../document/types';
import type { CompiledSection } from '../engine/section-writes';

const MADE_ID = /^lyr_[\da-f]{12}$/;

/**
 * Sections that are written again, with the ids of the layers that they had: what the user has
 * selected there or is writing in goes on, and so does what agents know of it.
 */
export function keepIds(
  sections: readonly CompiledSection[],
  old: readonly LayerNode[],
): { readonly sections: readonly CompiledSection[]; readonly idOf: (id: string) => string } {
  const kept = new Map<string, string>();
  const idOf = (id: string) => kept.get(id) ?? id;
  for (const { id, layers } of sections) {
    match(
      layers,
      old.filter(({ sectionId }) => sectionId === id),
      kept,
    );
  }
  const renamed = (layer: LayerNode): LayerNode =>
    layer.kind === 'frame'
      ? { ...layer, id: idOf(layer.id), children: layer.children.map(renamed) }
      : { ...layer, id: idOf(layer.id) };
  return { sections: sections.map((section) => ({ ...section, layers: section.layers.map(renamed) })), idOf };
}

function match(written: readonly LayerNode[], old: readonly LayerNode[], kept: Map<string, string>): void {
  const alike = new Map<string, LayerNode[]>();
  for (const layer of old.toReversed()) {
    const likeness = likenessOf(layer);
    const others = alike.get(likeness);
    if (others) others.push(layer);
    else alike.set(likeness, [layer]);
  }
  const taken = new Set<LayerNode>();
  const pair = (layer: LayerNode, before: LayerNode): void => {
    taken.add(before);
    // An id that the author gave is known to whoever gave it.
    if (MADE_ID.test(layer.id)) kept.set(layer.id, before.id);
    if (layer.kind === 'frame' && before.kind === 'frame') match(layer.children, before.children, kept);
  };
  const others = [...written.entries()].filter(([, layer]) => {
    const before = alike.get(likenessOf(layer))?.pop();
    if (before) pair(layer, before);
    return !before;
  });
  // In a list that is as long as before, the words of one were changed.
  for (const [index, layer] of written.length === old.length ? others : []) {
    const before = old[index];
    if (before?.kind === layer.kind && !taken.has(before)) pair(layer, before);
  }
}

function likenessOf(layer: LayerNode): string {
  const words = layer.kind === 'text' ? layer.content : layer.kind === 'icon' ? layer.iconName : layer.name;
  return `${layer.kind} ${words}`;
}
