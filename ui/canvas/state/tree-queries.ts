import {
  type CanvasDocument,
  type CanvasFrame,
  type FrameLocation,
  findItemInDoc,
  findLayerInDoc,
  getPageItems,
  isFrameLocation,
  type LayerLocation,
  type LayerNode,
} from '@varnok/canvas-core/interface';

const isFrameLocked = ({ locked, lockedByAgent }: CanvasFrame) => Boolean(locked || lockedByAgent);

/** The layer, then what holds it, from the inside outwards. */
export function* outwards({ layer, parent }: LayerLocation): Generator<LayerNode> {
  yield layer;
  for (let around = parent; around; around = around.parent) yield around.layer;
}

/** Nobody may change the item: it is locked, or something around it is. */
export function isLayerLocked(doc: CanvasDocument, id: string): boolean {
  const item = findItemInDoc(doc, id);
  if (!item) return false;
  if (isFrameLocation(item)) return isFrameLocked(item.frame);
  return Boolean(item.frame && isFrameLocked(item.frame)) || [...outwards(item)].some(({ locked }) => locked);
}

export function isLayerHidden(doc: CanvasDocument, id: string): boolean {
  const item = findItemInDoc(doc, id);
  if (!item) return false;
  if (isFrameLocation(item)) return item.frame.visible === false;
  return item.frame?.visible === false || [...outwards(item)].some(({ visible }) => visible === false);
}

/** What holds the item is locked, so that unlocking the item itself would not help. */
export function isParentLocked(doc: CanvasDocument, id: string): boolean {
  const item = findItemInDoc(doc, id);
  if (!item) return false;
  if (isFrameLocation(item)) return Boolean(item.frame.lockedByAgent);
  const holder = item.parent?.layer.id ?? item.frame?.id;
  return holder !== undefined && isLayerLocked(doc, holder);
}

/** A loose layer of the page, or one placed freely in its container: only these have a place of their own. */
export function isPositioned({ frame, parent, layer }: LayerLocation): boolean {
  return (!frame && !parent) || layer.style?.position === 'absolute';
}

/** Seen, and lined up with others by what it lies in. */
export const isInFlow = ({ visible, style }: LayerNode) => visible !== false && style?.position !== 'absolute';

/** How far down the document each item stands. */
export function documentOrder({ pages }: CanvasDocument): ReadonlyMap<string, number> {
  const places = new Map<string, number>();
  const walk = (list: readonly { id: string; children?: readonly { id: string }[] }[]) => {
    for (const { id, children = [] } of list) {
      places.set(id, places.size);
      walk(children);
    }
  };
  for (const page of pages) walk(getPageItems(page).map((item) => (item.kind === 'frame' ? item.frame : item.layer)));
  return places;
}

/** What of a selection moves with it: nothing locked, and nothing in something selected, which takes it along. */
export function movableItems(doc: CanvasDocument, ids: readonly string[]): (FrameLocation | LayerLocation)[] {
  const selected = new Set(ids);
  return ids.flatMap((id) => {
    const item = isLayerLocked(doc, id) ? null : findItemInDoc(doc, id);
    if (!item) return [];
    return isFrameLocation(item) || !liesInOneOf(item, selected) ? [item] : [];
  });
}

function liesInOneOf(location: LayerLocation, ids: ReadonlySet<string>): boolean {
  const [, ...around] = outwards(location);
  return (location.frame !== null && ids.has(location.frame.id)) || around.some(({ id }) => ids.has(id));
}

export function nameOf(doc: CanvasDocument, id: string): string {
  const item = findItemInDoc(doc, id);
  if (!item) return id;
  return isFrameLocation(item) ? item.frame.name : item.layer.name;
}

/** The ids around a layer from the outermost container inwards, its own last. */
export function ancestorLayerIds(doc: CanvasDocument, id: string): string[] {
  const location = findLayerInDoc(doc, id);
  return location ? [...outwards(location)].map((layer) => layer.id).reverse() : [];
}
