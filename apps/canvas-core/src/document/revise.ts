import {
  type ContainerTarget,
  findFrameInDoc,
  findLayerInDoc,
  findTargetContainerList,
  type LayerLocation,
  parentIdOf,
} from './find-layer';
import { pageOrder } from './page-items';
import type { CanvasDocument, CanvasFrame, CanvasPage, LayerNode } from './types';
import { nextVersion, noteFrame, noteLayer, placesOf } from './versions';

// Each function gives the next version of a document and copies only the way from the change up to the document.

function replacePage(doc: CanvasDocument, page: CanvasPage, members: Partial<CanvasPage>): CanvasDocument {
  return nextVersion(doc, {
    pages: replacedAt(doc.pages, doc.pages.indexOf(page), Object.freeze({ ...page, ...members })),
  });
}

export function changeFrame(
  doc: CanvasDocument,
  frameId: string,
  change: (frame: CanvasFrame) => CanvasFrame,
): CanvasDocument {
  const found = findFrameInDoc(doc, frameId);
  if (!found) return doc;
  const changed = Object.freeze(change(found.frame));
  return replacePage(doc, found.page, { frames: replacedAt(found.page.frames, found.index, changed) });
}

export function changeLayer(
  doc: CanvasDocument,
  layerId: string,
  change: (layer: LayerNode) => LayerNode,
): CanvasDocument {
  const found = findLayerInDoc(doc, layerId);
  return found ? replaceLayer(doc, found, Object.freeze(change(found.layer))) : doc;
}

function replaceLayer(doc: CanvasDocument, { index, ...target }: LayerLocation, layer: LayerNode): CanvasDocument {
  return replaceList(doc, target, replacedAt(target.list, index, layer));
}

function replaceList(doc: CanvasDocument, target: ContainerTarget, list: readonly LayerNode[]): CanvasDocument {
  if (target.parent) return replaceLayer(doc, target.parent, Object.freeze({ ...target.parent.layer, children: list }));
  if (target.frame) return changeFrame(doc, target.frame.id, (frame) => ({ ...frame, children: list }));
  return replacePage(doc, target.page, { layers: list });
}

/** Positions beyond an end of a list mean that end; without a position the item goes last in the page order. */
export function insertFrame(
  doc: CanvasDocument,
  page: CanvasPage,
  frame: CanvasFrame,
  index: number,
  orderIndex?: number,
): CanvasDocument {
  const at = clamp(index, page.frames.length);
  const next = replacePage(doc, page, {
    frames: spliced(page.frames, at, 0, frame),
    order: orderWith(page, frame.id, orderIndex),
  });
  noteFrame(placesOf(next), page.id, frame, at);
  return next;
}

export function removeFrame(doc: CanvasDocument, frameId: string): CanvasDocument {
  const found = findFrameInDoc(doc, frameId);
  if (!found) return doc;
  return replacePage(doc, found.page, {
    frames: spliced(found.page.frames, found.index, 1),
    ...orderWithout(found.page, frameId),
  });
}

export function insertLayer(
  doc: CanvasDocument,
  target: ContainerTarget,
  layer: LayerNode,
  index: number,
  orderIndex?: number,
): CanvasDocument {
  const at = clamp(index, target.list.length);
  const list = spliced(target.list, at, 0, layer);
  const next = isPageRoot(target)
    ? replacePage(doc, target.page, { layers: list, order: orderWith(target.page, layer.id, orderIndex) })
    : replaceList(doc, target, list);
  noteLayer(placesOf(next), parentIdOf(target) ?? (target.frame ?? target.page).id, layer, at);
  return next;
}

export function removeLayer(doc: CanvasDocument, layerId: string): CanvasDocument {
  const found = findLayerInDoc(doc, layerId);
  if (!found) return doc;
  const list = spliced(found.list, found.index, 1);
  return isPageRoot(found)
    ? replacePage(doc, found.page, { layers: list, ...orderWithout(found.page, layerId) })
    : replaceList(doc, found, list);
}

export interface Destination {
  readonly pageId: string;
  readonly frameId: string | null;
  readonly parentId: string | null;
  /** Counts once the layer has left its old list. */
  readonly index: number;
  readonly orderIndex?: number;
}

/** Does nothing when the destination is gone, which it also is when it lies inside the layer. */
export function moveLayer(doc: CanvasDocument, layerId: string, to: Destination): CanvasDocument {
  const found = findLayerInDoc(doc, layerId);
  if (!found) return doc;
  const without = removeLayer(doc, layerId);
  const target = findTargetContainerList(without, to.pageId, to.frameId, to.parentId);
  return target ? insertLayer(without, target, found.layer, to.index, to.orderIndex) : doc;
}

/** Moves a frame or loose layer within the page order. */
export function moveInOrder(doc: CanvasDocument, page: CanvasPage, itemId: string, index: number): CanvasDocument {
  return replacePage(doc, page, { order: orderWith(page, itemId, index) });
}

export function isPageRoot({ frame, parent }: ContainerTarget): boolean {
  return !frame && !parent;
}

/** An index within 0 and the most; what is no number, as in agents' patches, means the end. */
export function clamp(index: number, most: number): number {
  const at = Math.min(index, most);
  return Number.isNaN(at) ? most : Math.max(0, at);
}

function orderWith(page: CanvasPage, id: string, index = Number.POSITIVE_INFINITY): readonly string[] {
  const order = pageOrder(page).filter((other) => other !== id);
  return spliced(order, clamp(index, order.length), 0, id);
}

function orderWithout(page: CanvasPage, id: string): { order?: readonly string[] } {
  return page.order ? { order: Object.freeze(page.order.filter((other) => other !== id)) } : {};
}

// Spreading a frozen list is a hundred times faster than `slice` or `with`, and lists may hold thousands of layers.

function replacedAt<T>(list: readonly T[], index: number, item: T): readonly T[] {
  const copy = [...list];
  copy[index] = item;
  return Object.freeze(copy);
}

function spliced<T>(list: readonly T[], index: number, count: number, ...added: readonly T[]): readonly T[] {
  const copy = [...list];
  copy.splice(index, count, ...added);
  return Object.freeze(copy);
}
