import { type ContainerTarget, type FrameLocation, type LayerLocation, parentIdOf } from '../document/find-layer';
import { pageOrder } from '../document/page-items';
import { isPageRoot } from '../document/revise';
import type { CanvasDocument, LayerNode } from '../document/types';
import { applyOpForward, type CanvasOp } from './apply-ops';

/** What a command answers besides the document itself. */
export interface Plan<Data> {
  readonly changedIds: readonly string[];
  readonly warnings?: readonly string[];
  readonly data: Data;
}

/** The ops of one write while they are planned, each against the document that the earlier ones leave. */
export class Draft {
  readonly ops: CanvasOp[] = [];
  /** Frames whose revision the write raises. */
  readonly touchedFrames = new Set<string>();

  constructor(public doc: CanvasDocument) {}

  /** Values inside the op must be frozen: it stays in the history. */
  add(op: CanvasOp): void {
    this.doc = applyOpForward(this.doc, op);
    this.ops.push(Object.freeze(op));
  }

  touch({ frame }: Pick<ContainerTarget, 'frame'>): void {
    if (frame) this.touchedFrames.add(frame.id);
  }

  removeFrame({ page, frame, index }: FrameLocation): void {
    this.add({ kind: 'frame_remove', pageId: page.id, index, orderIndex: pageOrder(page).indexOf(frame.id), frame });
  }

  removeLayer(location: LayerLocation): void {
    const { index, layer } = location;
    this.add({ kind: 'layer_remove', ...placeOf(location), index, ...orderIndexOf(location), layer });
    this.touch(location);
  }

  /** Without an order index a loose layer goes to the end of the page order. */
  addLayer(target: ContainerTarget, layer: LayerNode, index: number, orderIndex?: number): void {
    this.add({ kind: 'layer_add', ...placeOf(target), index, ...(orderIndex !== undefined && { orderIndex }), layer });
    this.touch(target);
  }

  /** The indexes count once the layer has left its old place. */
  moveLayer(from: LayerLocation, to: ContainerTarget, toIndex: number, toOrderIndex?: number): void {
    const { frameId: fromFrameId, parentId: fromParentId } = placeOf(from);
    const { pageId, frameId: toFrameId, parentId: toParentId } = placeOf(to);
    const { orderIndex: fromOrderIndex } = orderIndexOf(from);
    this.add({
      kind: 'layer_move',
      pageId,
      layerId: from.layer.id,
      fromFrameId,
      fromParentId,
      fromIndex: from.index,
      ...(fromOrderIndex !== undefined && { fromOrderIndex }),
      toFrameId,
      toParentId,
      toIndex,
      ...(toOrderIndex !== undefined && { toOrderIndex }),
    });
    this.touch(from);
    this.touch(to);
  }
}

/** The ids that lead to a list of layers. */
function placeOf(target: ContainerTarget): { pageId: string; frameId: string | null; parentId: string | null } {
  return { pageId: target.page.id, frameId: target.frame?.id ?? null, parentId: parentIdOf(target) };
}

function orderIndexOf(location: LayerLocation): { orderIndex?: number } {
  return isPageRoot(location) ? { orderIndex: pageOrder(location.page).indexOf(location.layer.id) } : {};
}
