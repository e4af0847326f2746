import {
  type Box,
  type CanvasFrame,
  type CopyItem,
  copyItems,
  findLayerInDoc,
  LAYER_OFFSET,
  type LayerLocation,
  type LayerNode,
} from '@varnok/canvas-core/interface';
import { buildReparentPatch } from '../gestures/reparent';
import { isInSight, wayIntoSight } from '../stage/in-sight';
import { measureLayer, middleOf, placeInside } from '../stage/measured-box';
import { type Point, unionBounds } from '../stage/viewport';
import type { CanvasParts } from '../state/canvas-state';

/** What was copied. It may be gone from the page by the time it is pasted. */
export interface Copied {
  readonly item: CopyItem;
  /** A layer as it would be in another frame; nothing for one that wasn't drawn. */
  readonly free?: FreeLayer;
}

interface FreeLayer {
  /** With its look and a place of its own. */
  readonly layer: LayerNode;
  /** Where it is seen in its frame. */
  readonly box: Box;
}

export function copiedItems(canvas: CanvasParts, ids: readonly string[]): Copied[] {
  const { doc } = canvas.store.getState();
  if (!doc) return [];
  // Records never change, so they are copies as they are.
  return copyItems(doc, ids).map((item) => {
    const location = item.kind === 'layer' ? findLayerInDoc(doc, item.layer.id) : null;
    return { item, free: location ? freeLayer(canvas, location) : undefined };
  });
}

function freeLayer(canvas: CanvasParts, location: LayerLocation): FreeLayer | undefined {
  const { layer, frame } = location;
  const measured = measureLayer(canvas, location);
  const box = canvas.elements.boxOf(layer.id);
  if (!measured || !box) return undefined;
  const place = placeInside(canvas, measured, undefined, middleOf(box));
  const { setStyle, setTypography, setIcon } = buildReparentPatch(measured, undefined, undefined, place);
  const free = {
    ...layer,
    ...setIcon,
    style: merged(layer.style, { ...setStyle, position: 'absolute' }),
    ...(setTypography && { typography: merged(layer.typography, setTypography) }),
  } as LayerNode;
  return movedBy({ layer: free, box }, { x: -(frame?.x ?? 0), y: -(frame?.y ?? 0) });
}

/** A map with new values; null removes one. */
function merged(map: object | undefined, patch: object): object {
  return Object.fromEntries(Object.entries({ ...map, ...patch }).filter(([, value]) => value !== null));
}

function movedBy({ layer, box }: FreeLayer, way: Point): FreeLayer {
  const style = { ...layer.style, x: Number(layer.style?.x) + way.x, y: Number(layer.style?.y) + way.y };
  return { layer: { ...layer, style }, box: { ...box, x: box.x + way.x, y: box.y + way.y } };
}

/** What was copied as it lies in another frame from now on: where it lay in its own, or else where one sees it. */
export function copiedInto(frame: CanvasFrame, copied: readonly Copied[]): Copied[] {
  const boxes = copied.flatMap(({ free }) => free?.box ?? []);
  const all = boxes.every((box) => isInSight(box, frame)) ? undefined : unionBounds(boxes);
  const together = all ? wayIntoSight(all, frame) : NO_WAY;
  return copied.map((one): Copied => {
    if (one.item.kind === 'frame' || one.item.frameId === frame.id) return one;
    const item = { ...one.item, frameId: frame.id, parentId: null };
    if (!one.free) return { item };
    const moved = movedBy(one.free, together);
    // What lay far from the others may still be outside.
    const free = isInSight(moved.box, frame) ? moved : movedBy(moved, wayIntoSight(moved.box, frame));
    return { item: { ...item, layer: free.layer }, free };
  });
}

const NO_WAY: Point = { x: 0, y: 0 };

/** The shell puts what is pasted beside its original. In another frame there is none. */
export function withoutOffset({ item, free }: Copied): CopyItem {
  if (item.kind === 'frame' || !free) return item;
  return { ...item, layer: movedBy(free, { x: -LAYER_OFFSET, y: -LAYER_OFFSET }).layer };
}
