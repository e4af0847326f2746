import {
  type CanvasDocument,
  findItemInDoc,
  findLayerInDoc,
  isFrameLocation,
  type LayerLocation,
} from '@varnok/canvas-core/interface';
import { ancestorLayerIds, isLayerHidden, isLayerLocked } from '../state/tree-queries';

const WRAPPER_TAGS = ['main', 'article', 'div', 'section'];
/** From this share of the frame's size on, a wrapper counts as filling it. */
const FILLED = 0.92;

/** The one container that fills a frame. People mean what lies in it. */
export function isFullBleedWrapper({ frame, layer, list }: Pick<LayerLocation, 'frame' | 'layer' | 'list'>): boolean {
  if (!frame || layer.kind !== 'frame' || layer.children.length === 0 || list.length > 1) return false;
  if (!WRAPPER_TAGS.includes((layer.tag ?? 'div').toLowerCase())) return false;
  const { width, height, inset } = layer.style ?? {};
  const fills = (size: unknown, whole: number) => size === '100%' || Number.parseFloat(String(size)) >= whole * FILLED;
  return (fills(width, frame.width) && fills(height, frame.height)) || inset === '0' || inset === '0px';
}

/**
 * What a click on an item selects: first the outermost group; once something in
 * a group is selected, whatever lies at its depth. With `direct` the item itself.
 */
export function resolveClickTarget(
  doc: CanvasDocument | undefined,
  id: string | undefined,
  selection: readonly string[],
  direct: boolean,
): string | undefined {
  const item = doc && id !== undefined ? findItemInDoc(doc, id) : null;
  if (!doc || !item || id === undefined || isLayerLocked(doc, id) || isLayerHidden(doc, id)) return undefined;
  if (isFrameLocation(item) || direct) return id;
  const chain = ancestorLayerIds(doc, id);
  while (chain.length > 1) {
    const outermost = findLayerInDoc(doc, chain[0] ?? '');
    if (!outermost || !isFullBleedWrapper(outermost)) break;
    chain.shift();
  }
  if (chain.length === 1) return chain[0];
  const selected = new Set(selection);
  const hasSelectedSibling = (entry: string) =>
    findLayerInDoc(doc, entry)?.list.some((sibling) => sibling.id !== entry && selected.has(sibling.id));
  return chain.findLast((entry) => selected.has(entry)) ?? chain.findLast(hasSelectedSibling) ?? chain[0];
}

/** What a double-click selects: one level further into what is selected, towards the clicked layer. */
export function drillDownTarget(
  doc: CanvasDocument | undefined,
  selectedId: string | undefined,
  clickedId: string,
): string | undefined {
  if (!doc || isLayerLocked(doc, clickedId)) return undefined;
  const chain = ancestorLayerIds(doc, clickedId);
  const at = selectedId === undefined ? -1 : chain.indexOf(selectedId);
  return at < 0 || at === chain.length - 1 ? clickedId : chain[at + 1];
}

/** What holds the item, for Escape and "select parent"; nothing for what lies on the page. */
export function parentSelectionTarget(doc: CanvasDocument, id: string): string | undefined {
  const location = findLayerInDoc(doc, id);
  if (!location) return undefined;
  const { parent, frame } = location;
  return parent && !isFullBleedWrapper(parent) ? parent.layer.id : frame?.id;
}
