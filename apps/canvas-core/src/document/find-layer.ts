import type { CanvasDocument, CanvasFrame, CanvasPage, FrameLayerNode, LayerNode } from './types';
import { type Places, placesOf, refreshedPlaces } from './versions';

/** A list of layers, and the way to it. */
export interface ContainerTarget {
  readonly page: CanvasPage;
  /** Null for layers outside every frame. */
  readonly frame: CanvasFrame | null;
  /** The container layer that holds the list; null at the top of a frame or page. */
  readonly parent: LayerLocation<FrameLayerNode> | null;
  readonly list: readonly LayerNode[];
}
/** A layer, with the list that holds it. */
export interface LayerLocation<Layer extends LayerNode = LayerNode> extends ContainerTarget {
  readonly index: number;
  readonly layer: Layer;
}
export interface FrameLocation {
  readonly page: CanvasPage;
  readonly frame: CanvasFrame;
  readonly index: number;
}

/** The named page; without a name the first. */
export function findPageInDoc(doc: CanvasDocument, pageId?: string | null): CanvasPage | null {
  return (pageId ? doc.pages.find((page) => page.id === pageId) : doc.pages[0]) ?? null;
}

/** A top-level frame; container layers are layers. */
export function findFrameInDoc(doc: CanvasDocument, frameId: string): FrameLocation | null {
  const item = findItemInDoc(doc, frameId);
  return item && isFrameLocation(item) ? item : null;
}

/** A layer anywhere in the document; never a top-level frame. */
export function findLayerInDoc(doc: CanvasDocument, layerId: string): LayerLocation | null {
  const item = findItemInDoc(doc, layerId);
  return item && !isFrameLocation(item) ? item : null;
}

/** A top-level frame or a layer, looked for where it was last seen; costs the same in documents of every size. */
export function findItemInDoc(doc: CanvasDocument, id: string): FrameLocation | LayerLocation | null {
  const places = placesOf(doc);
  if (!places.has(id)) return null;
  return itemAt(doc, places, id) ?? itemAt(doc, refreshedPlaces(doc), id);
}

/** A frame or layer with all that is in it, each before what it holds. */
export function* itemsIn(item: CanvasFrame | LayerNode): Generator<CanvasFrame | LayerNode> {
  yield item;
  if ('children' in item) for (const child of item.children) yield* itemsIn(child);
}

export function findInside(item: CanvasFrame | LayerNode, id: string): CanvasFrame | LayerNode | undefined {
  for (const each of itemsIn(item)) if (each.id === id) return each;
  return undefined;
}

export function isFrameLocation(item: FrameLocation | LayerLocation): item is FrameLocation {
  return !('layer' in item);
}

export function isIdInUse(doc: CanvasDocument, id: string): boolean {
  return doc.pages.some((page) => page.id === id) || findItemInDoc(doc, id) !== null;
}

/** The container layer around a list, by id; null at the top of a frame or page. */
export function parentIdOf(target: ContainerTarget): string | null {
  return target.parent?.layer.id ?? null;
}

/** The list that new layers go into: a frame's own, the page's loose layers, or that of a container in either. */
export function findTargetContainerList(
  doc: CanvasDocument,
  pageId: string | null | undefined,
  frameId: string | null,
  parentId: string | null,
): ContainerTarget | null {
  const found = frameId === null ? null : findFrameInDoc(doc, frameId);
  if (frameId !== null && !found) return null;
  const page = found?.page ?? findPageInDoc(doc, pageId);
  if (!page) return null;
  const frame = found?.frame ?? null;
  if (parentId === null) return topOf(page, frame);
  const parent = findLayerInDoc(doc, parentId);
  return parent?.page === page && parent.frame === frame ? insideOf(parent) : null;
}

const NO_LAYERS: readonly LayerNode[] = [];

function topOf(page: CanvasPage, frame: CanvasFrame | null): ContainerTarget {
  return { page, frame, parent: null, list: frame?.children ?? page.layers ?? NO_LAYERS };
}

function insideOf({ page, frame, parent, list, index, layer }: LayerLocation): ContainerTarget | null {
  if (layer.kind !== 'frame') return null;
  return { page, frame, parent: { page, frame, parent, list, index, layer }, list: layer.children };
}

function itemAt(doc: CanvasDocument, places: Places, id: string): FrameLocation | LayerLocation | null {
  const place = places.get(id);
  if (!place) return null;
  const page = doc.pages.find((candidate) => candidate.id === place.holder);
  if (place.isFrame) {
    const index = page ? indexNear(page.frames, id, place.index) : -1;
    const frame = page?.frames[index];
    if (!page || !frame) return null;
    place.index = index;
    return { page, frame, index };
  }
  const target = page ? topOf(page, null) : containerAt(doc, places, place.holder);
  const index = target ? indexNear(target.list, id, place.index) : -1;
  const layer = target?.list[index];
  if (!target || !layer) return null;
  place.index = index;
  return { ...target, index, layer };
}

function containerAt(doc: CanvasDocument, places: Places, id: string): ContainerTarget | null {
  const holder = itemAt(doc, places, id);
  if (!holder) return null;
  return isFrameLocation(holder) ? topOf(holder.page, holder.frame) : insideOf(holder);
}

/** Searches outwards from the last known index: what was added or removed beside an item moves it by little. */
function indexNear(list: readonly { readonly id: string }[], id: string, near: number): number {
  for (let below = Math.min(near, list.length - 1), above = below + 1; below >= 0 || above < list.length; ) {
    if (list[below]?.id === id) return below;
    if (list[above]?.id === id) return above;
    below -= 1;
    above += 1;
  }
  return -1;
}
