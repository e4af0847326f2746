import {
  type Box,
  type CanvasFrame,
  type CopyItem,
  copyItems,
  findLayerInDoc,
  LAYER_OFFSET,
  type LayerLocation,
  type LayerNode,
  type LayerPatch,
} from '@varnok/canvas-core/interface';
import { keepStyles } from '../gestures/inherited-look';
import { buildReparentPatch } from '../gestures/reparent';
import { isInSight, wayIntoSight } from '../stage/in-sight';
import { type MeasuredLayer, measureLayer, middleOf, placeInside } from '../stage/measured-box';
import { type Point, unionBounds } from '../stage/viewport';
import type { CanvasParts } from '../state/canvas-state';
import { documentOrder, isPositioned } from '../state/tree-queries';
import { placeInFlow } from './flow-place';

/** What was copied. It may be gone from the page by the time it is pasted. */
export interface Copied {
  readonly item: CopyItem;
  /** How far down its document it stood. */
  readonly order: number;
  /** As it was pasted last into another frame than its own: further ones go there, too, whatever is selected by then. */
  readonly last?: CopyItem;
  /** A layer as it would be in another frame; nothing for one that wasn't drawn. */
  readonly free?: FreeLayer;
  /** For one that stood in a flow. */
  readonly inFlow?: MeasuredLayer;
}

interface FreeLayer {
  /** With its look and a place of its own. */
  readonly layer: LayerNode;
  /** Where it is seen in its frame. */
  readonly box: Box;
}

/** What is copied elsewhere, in another program too, takes the place of copied layers. Answers what ends it. */
export function followCopies({ store }: CanvasParts): () => void {
  const changed = (event: Event) => {
    // The clipboard is emptied when the program ends that had filled it.
    const isCopy = 'types' in event && Array.isArray(event.types) && event.types.length > 0;
    if (isCopy) store.setState({ clipboard: [] });
  };
  const { clipboard } = navigator;
  clipboard.addEventListener('clipboardchange', changed);
  return () => clipboard.removeEventListener('clipboardchange', changed);
}

export function copiedItems(canvas: CanvasParts, ids: readonly string[]): Copied[] {
  const { doc } = canvas.store.getState();
  if (!doc) return [];
  const places = documentOrder(doc);
  // Records never change, so they are copies as they are.
  const copied = copyItems(doc, ids).map((item): Copied => {
    const { id } = item.kind === 'frame' ? item.frame : item.layer;
    const order = places.get(id) ?? 0;
    const location = findLayerInDoc(doc, id);
    const measured = location && measureLayer(canvas, location);
    if (!location || !measured) return { item, order };
    const free = freeLayer(canvas, location, measured);
    return { item, order, free, ...(!isPositioned(location) && { inFlow: keepStyles(measured) }) };
  });
  return copied.toSorted((a, b) => a.order - b.order);
}

function freeLayer(canvas: CanvasParts, { layer, frame }: LayerLocation, measured: MeasuredLayer) {
  const box = canvas.elements.boxOf(layer.id);
  if (!box) return undefined;
  const place = placeInside(canvas, measured, undefined, middleOf(box));
  const patch = buildReparentPatch(measured, undefined, undefined, place);
  const free = patched(layer, { ...patch, setStyle: { ...patch.setStyle, position: 'absolute' } });
  return movedBy({ layer: free, box }, { x: -(frame?.x ?? 0), y: -(frame?.y ?? 0) });
}

function patched(layer: LayerNode, { setStyle, setTypography, setIcon }: LayerPatch): LayerNode {
  return {
    ...layer,
    ...setIcon,
    style: merged(layer.style, { ...setStyle }),
    ...(setTypography && { typography: merged(layer.typography, setTypography) }),
  } as LayerNode;
}

/** A map with new values; null removes one. */
function merged(map: object | undefined, patch: object): object {
  return Object.fromEntries(Object.entries({ ...map, ...patch }).filter(([, value]) => value !== null));
}

function movedBy({ layer, box }: FreeLayer, way: Point): FreeLayer {
  const style = { ...layer.style, x: Number(layer.style?.x) + way.x, y: Number(layer.style?.y) + way.y };
  return { layer: { ...layer, style }, box: { ...box, x: box.x + way.x, y: box.y + way.y } };
}

/** What the shell is to paste, and what is in the clipboard from then on. */
interface Pasted {
  readonly sent: CopyItem;
  readonly copied: Copied;
}

/**
 * What was copied as it goes into the frame that one has turned to. In its own it gets its place there. In another it
 * joins the flow, if it stood in one, or lies where it lay in its own, or else where one sees it.
 */
export function pastedInto(
  canvas: CanvasParts,
  frame: CanvasFrame,
  chosenId: string,
  copied: readonly Copied[],
): Pasted[] {
  const isElsewhere = ({ item }: Copied) => item.kind === 'layer' && item.frameId !== frame.id;
  const boxes = copied.filter(isElsewhere).flatMap(({ free }) => free?.box ?? []);
  const all = boxes.every((box) => isInSight(box, frame)) ? undefined : unionBounds(boxes);
  const together = all ? wayIntoSight(all, frame) : NO_WAY;
  const joining = copied.flatMap((one) => (one.inFlow && isElsewhere(one) ? (one.free ?? []) : []));
  const place = joining.length > 0 ? placeInFlow(canvas, frame, chosenId, joining) : undefined;
  // All that join a flow are put right after the same neighbour, so the last one comes first.
  const turnOf = ({ order, inFlow }: Copied) => (place && inFlow ? -order : order);
  const sorted = copied.toSorted((a, b) => turnOf(a) - turnOf(b));
  return sorted.map((one): Pasted => {
    const { item, free, inFlow, last } = one;
    if (item.kind === 'frame' || !isElsewhere(one)) return { sent: item, copied: { ...one, last: undefined } };
    const into = (layer: LayerNode, parentId: string | null = null) => {
      return { ...item, frameId: frame.id, parentId, layer };
    };
    if (place && inFlow) {
      const layer = patched(item.layer, buildReparentPatch(inFlow, place.container));
      const sent = into({ ...layer, id: place.afterId }, place.parentId);
      return { sent, copied: { ...one, last: sent } };
    }
    const liesHere = last?.kind === 'layer' && last.frameId === frame.id && last.layer.style?.position === 'absolute';
    if (liesHere) return { sent: last, copied: one };
    if (!free) return { sent: into(item.layer), copied: { ...one, last: into(item.layer) } };
    const moved = movedBy(free, together);
    // What lay far from the others may still be outside.
    const lying = isInSight(moved.box, frame) ? moved : movedBy(moved, wayIntoSight(moved.box, frame));
    // The shell puts what is pasted beside its original. Here there is none.
    const { layer } = movedBy(lying, { x: -LAYER_OFFSET, y: -LAYER_OFFSET });
    return { sent: into(layer), copied: { ...one, last: into(lying.layer) } };
  });
}

const NO_WAY: Point = { x: 0, y: 0 };
