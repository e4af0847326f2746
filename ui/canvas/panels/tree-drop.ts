import { findFrameInDoc, findLayerInDoc, type LayerPatch } from '@varnok/canvas-core/interface';
import { buildReparentPatch } from '../gestures/reparent';
import { placeInSight } from '../stage/in-sight';
import { measureLayer, middleOf, placeInside } from '../stage/measured-box';
import type { CanvasParts } from '../state/canvas-state';
import { isInFlow, isPositioned } from '../state/tree-queries';
import { childrenOf, type TreeEntry } from './tree-order';

/** Where a dragged row would go. */
export interface DropPlacement {
  readonly target: TreeEntry;
  readonly placement: 'above' | 'below' | 'inside';
  /** The new container; nothing for the page. */
  readonly parent: TreeEntry | undefined;
  /** In the container's list, once the dragged item has left it. */
  readonly index: number;
}

/** This share of a container's row, at its top and at its bottom, is for the places beside it. */
const EDGE = 0.25;

/** What a drop on a row would do, by how far down the row the pointer is; nothing when it makes no sense. */
export function dropPlacement(dragged: TreeEntry, target: TreeEntry, share: number): DropPlacement | undefined {
  if (target.id === dragged.id || dragged.locked || target.pageId !== dragged.pageId) return undefined;
  const isInside = !dragged.isFrame && 'children' in target.node && share >= EDGE && share <= 1 - EDGE;
  const parent = isInside ? target : target.parent;
  if (parent?.locked || (dragged.isFrame && parent)) return undefined;
  for (let around = parent; around; around = around.parent) if (around.id === dragged.id) return undefined;

  const placement = isInside ? 'inside' : share < 0.5 ? 'above' : 'below';
  // The tree begins with the frontmost, which is the last of the list.
  const index = isInside ? childrenOf(target).length : target.index + (placement === 'above' ? 1 : 0);
  if (parent?.id !== dragged.parent?.id) {
    return dragged.hidden || parent?.hidden ? undefined : { target, placement, parent, index };
  }
  const left = dragged.index < index ? index - 1 : index;
  return left === dragged.index ? undefined : { target, placement, parent, index: left };
}

/** The edits of a drop. In another container the layer joins the flow, or stays where it is seen, if it can be seen there. */
export function dropPatches(
  canvas: CanvasParts,
  dragged: TreeEntry,
  { parent, index }: DropPlacement,
  keepFree: boolean,
): LayerPatch[] {
  if (parent?.id === dragged.parent?.id) return [{ layerId: dragged.id, reorder: { index } }];
  const { elements, store } = canvas;
  const { doc } = store.getState();
  const location = doc && findLayerInDoc(doc, dragged.id);
  const measured = location && measureLayer(canvas, location);
  const container = parent && (parent.isFrame ? elements.frameContent(parent.id) : elements.layerElement(parent.id));
  const seen = elements.boxOf(dragged.id);
  if (!measured || !seen || (parent && !container)) return [];
  const reorder = {
    index,
    frameId: parent?.frameId ?? null,
    parentId: parent && !parent.isFrame ? parent.id : null,
  };
  const style = container && getComputedStyle(container);
  // A plain container lines things up, too, as a card does with its lines. What is alone in an artboard may fill it.
  const lines = parent ? childrenOf(parent).filter(isInFlow).length : 0;
  const isLinedUp = parent?.isFrame ? lines > 1 && !isPositioned(location) : lines > 0;
  if (style && !keepFree && (isLinedUp || /flex|grid/.test(style.display))) {
    return [buildReparentPatch(measured, container, reorder)];
  }
  const frame = reorder.frameId === null ? undefined : findFrameInDoc(doc, reorder.frameId)?.frame;
  const box = frame ? placeInSight(seen, location.frame, frame) : seen;
  const place = placeInside(canvas, measured, container, middleOf(box));
  const patch = buildReparentPatch(measured, container, reorder, place);
  // Its place counts from there.
  const needsAnchor = parent && !parent.isFrame && style?.position === 'static';
  return needsAnchor ? [{ layerId: parent.id, setStyle: { position: 'relative' } }, patch] : [patch];
}
