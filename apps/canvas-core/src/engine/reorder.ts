/*
 * Turns a requested new place into ops on the draft, for frames and layers alike. The destination
 * container is resolved first, with omitted ids filled in from where the layer lies now. A layer
 * that stays directly on the page then only changes its turn in the page order, while other moves
 * are checked and handed to the draft as layer moves.
 */
import { CanvasError } from '../document/canvas-error';
import { findLayerInDoc, findTargetContainerList, type LayerLocation, parentIdOf } from '../document/find-layer';
import { pageOrder } from '../document/page-items';
import { clamp, isPageRoot } from '../document/revise';
import type { CanvasPage } from '../document/types';
import type { Draft } from './draft';

/** Another place for a frame or layer. */
export interface Reorder {
  /** Counts once the item has left its old place. */
  readonly index: number;
  /** The destination, when it is another one; null means the page. */
  readonly frameId?: string | null;
  /** Null means the top of the frame or page. */
  readonly parentId?: string | null;
}

export function reorderPageItem(draft: Draft, page: CanvasPage, itemId: string, index: number): void {
  const order = pageOrder(page);
  const fromIndex = order.indexOf(itemId);
  // The order still contains the item, so the last place is one less than its length: with 4
  // items, index 9 becomes 3.
  const toIndex = clamp(index, order.length - 1);
  if (fromIndex < 0 || fromIndex === toIndex) return;
  draft.add({ kind: 'page_order_move', pageId: page.id, itemId, fromIndex, toIndex });
}

/** The container that a layer goes to; without ids it stays in its own. */
export function destinationOf(
  from: LayerLocation,
  reorder: Omit<Reorder, 'index'>,
): { frameId: string | null; parentId: string | null } {
  const ownFrameId = from.frame?.id ?? null;
  const frameId = reorder.frameId === undefined ? ownFrameId : reorder.frameId;
  // In another frame the old parent means nothing, so without a parentId the layer lands at the
  // top there.
  const stays = frameId === ownFrameId ? parentIdOf(from) : null;
  return { frameId, parentId: reorder.parentId === undefined ? stays : reorder.parentId };
}

/**
 * Compares containers only; a new index in the same list still counts as the same place.
 */
export function isSamePlace(from: LayerLocation, reorder: Reorder): boolean {
  const { frameId, parentId } = destinationOf(from, reorder);
  return frameId === (from.frame?.id ?? null) && parentId === parentIdOf(from);
}

export function reorderLayer(draft: Draft, from: LayerLocation, reorder: Reorder): void {
  const { page, layer } = from;
  const { frameId: toFrameId, parentId: toParentId } = destinationOf(from, reorder);
  if (isPageRoot(from) && toFrameId === null && toParentId === null) {
    reorderPageItem(draft, page, layer.id, reorder.index);
    return;
  }
  const toParent = toParentId === null ? null : findLayerInDoc(draft.doc, toParentId);
  // Climbs from the new parent to the top; meeting the moved layer, even at the first step, would
  // make a cycle.
  for (let around = toParent; around; around = around.parent) {
    if (around.layer.id !== layer.id) continue;
    throw new CanvasError('INVALID_INPUT', `Cannot move layer "${layer.id}" into itself or its descendant.`);
  }
  const target = findTargetContainerList(draft.doc, page.id, toFrameId, toParentId);
  if (!target) {
    throw new CanvasError('NOT_FOUND', `Target parent "${toParentId}" in frame "${toFrameId}" not found.`);
  }
  if (target.page.id !== page.id) throw new CanvasError('INVALID_INPUT', 'Cannot move layers between pages.');
  const staysInList = isSamePlace(from, reorder);
  // A list of 5 takes index 5 from outside, but at most 4 for its own layer.
  const toIndex = clamp(reorder.index, target.list.length - (staysInList ? 1 : 0));
  if (staysInList && toIndex === from.index) return;
  // A layer arriving from a container isn't in the page order yet, so the full length is allowed.
  const orderIndex = isPageRoot(target) ? clamp(reorder.index, pageOrder(page).length) : undefined;
  draft.moveLayer(from, target, toIndex, orderIndex);
}
