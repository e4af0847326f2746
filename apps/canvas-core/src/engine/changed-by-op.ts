import type { CanvasFrame, LayerNode } from '../document/types';
import type { CanvasOp, LayerMoveOp, LayerOp } from './apply-ops';

/** The id of what an op changes; the word "tokens" stands for the document's tokens. */
export function subjectOf(op: CanvasOp): string {
  if (op.kind === 'tokens_set') return 'tokens';
  if (op.kind === 'page_order_move') return op.itemId;
  if ('layer' in op) return op.layer.id;
  if ('frame' in op) return op.frame.id;
  return 'layerId' in op ? op.layerId : op.frameId;
}

/** What an op takes away, with all that was in it. */
export function removedBy(op: CanvasOp): CanvasFrame | LayerNode | undefined {
  if (op.kind === 'layer_remove') return op.layer;
  return op.kind === 'frame_remove' ? op.frame : undefined;
}

// The ids of the containers, or of the page, in which a layer comes, goes or moves.

export const listOf = ({ pageId, frameId, parentId }: LayerOp) => parentId ?? frameId ?? pageId;
export const oldList = ({ pageId, fromFrameId, fromParentId }: LayerMoveOp) => fromParentId ?? fromFrameId ?? pageId;
export const newList = ({ pageId, toFrameId, toParentId }: LayerMoveOp) => toParentId ?? toFrameId ?? pageId;
