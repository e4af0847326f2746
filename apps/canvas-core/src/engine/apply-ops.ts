import { CanvasError } from '../document/canvas-error';
import { setNestedField } from '../document/fields';
import { findPageInDoc, findTargetContainerList } from '../document/find-layer';
import { pageOrder } from '../document/page-items';
import {
  changeFrame,
  changeLayer,
  insertFrame,
  insertLayer,
  moveInOrder,
  moveLayer,
  removeFrame,
  removeLayer,
} from '../document/revise';
import type { CanvasDocument, CanvasFrame, CanvasTokens, LayerNode } from '../document/types';
import { nextVersion } from '../document/versions';

export interface FrameOp {
  readonly kind: 'frame_add' | 'frame_remove';
  readonly pageId: string;
  /** Among the page's frames. */
  readonly index: number;
  /** In the page order; at its end when absent. */
  readonly orderIndex?: number;
  readonly frame: CanvasFrame;
}
export interface LayerOp {
  readonly kind: 'layer_add' | 'layer_remove';
  readonly pageId: string;
  readonly frameId: string | null;
  readonly parentId: string | null;
  readonly index: number;
  /** In the page order, for loose layers only; at its end when absent. */
  readonly orderIndex?: number;
  readonly layer: LayerNode;
}
export interface FramePropOp {
  readonly kind: 'frame_prop';
  readonly frameId: string;
  readonly field: string;
  readonly before?: unknown;
  readonly after?: unknown;
}
export interface LayerPropOp {
  readonly kind: 'layer_prop';
  readonly frameId: string | null;
  readonly layerId: string;
  readonly field: string;
  readonly before?: unknown;
  readonly after?: unknown;
}
export interface LayerMoveOp {
  readonly kind: 'layer_move';
  readonly pageId: string;
  readonly layerId: string;
  readonly fromFrameId: string | null;
  readonly fromParentId: string | null;
  readonly fromIndex: number;
  readonly fromOrderIndex?: number;
  readonly toFrameId: string | null;
  readonly toParentId: string | null;
  /** Counts once the layer has left its old list. */
  readonly toIndex: number;
  readonly toOrderIndex?: number;
}
export interface PageOrderOp {
  readonly kind: 'page_order_move';
  readonly pageId: string;
  readonly itemId: string;
  readonly fromIndex: number;
  readonly toIndex: number;
}
export interface TokensOp {
  readonly kind: 'tokens_set';
  readonly before: CanvasTokens;
  readonly after: CanvasTokens;
}
/** One reversible change. An absent `before` or `after` stands for an absent field. */
export type CanvasOp = FrameOp | LayerOp | FramePropOp | LayerPropOp | LayerMoveOp | PageOrderOp | TokensOp;

/** The document after the op. An op whose target is gone changes nothing. */
export function applyOpForward(doc: CanvasDocument, op: CanvasOp): CanvasDocument {
  switch (op.kind) {
    case 'frame_add': {
      const page = findPageInDoc(doc, op.pageId);
      if (!page) throw new CanvasError('NOT_FOUND', `Page "${op.pageId}" not found.`);
      return insertFrame(doc, page, op.frame, op.index, op.orderIndex);
    }
    case 'frame_remove':
      return removeFrame(doc, op.frame.id);
    case 'frame_prop':
      return changeFrame(doc, op.frameId, (frame) => setNestedField(frame, op.field, op.after));
    case 'layer_add': {
      const target = findTargetContainerList(doc, op.pageId, op.frameId, op.parentId);
      return target ? insertLayer(doc, target, op.layer, op.index, op.orderIndex) : doc;
    }
    case 'layer_remove':
      return removeLayer(doc, op.layer.id);
    case 'layer_prop':
      return changeLayer(doc, op.layerId, (layer) => setNestedField(layer, op.field, op.after));
    case 'layer_move':
      return moveLayer(doc, op.layerId, {
        pageId: op.pageId,
        frameId: op.toFrameId,
        parentId: op.toParentId,
        index: op.toIndex,
        orderIndex: op.toOrderIndex,
      });
    case 'page_order_move': {
      const page = findPageInDoc(doc, op.pageId);
      return page && pageOrder(page).includes(op.itemId) ? moveInOrder(doc, page, op.itemId, op.toIndex) : doc;
    }
    case 'tokens_set':
      return nextVersion(doc, { tokens: op.after });
  }
}

/** The op that takes another one back. */
export function inverseOf(op: CanvasOp): CanvasOp {
  switch (op.kind) {
    case 'frame_add':
      return { ...op, kind: 'frame_remove' };
    case 'frame_remove':
      return { ...op, kind: 'frame_add' };
    case 'layer_add':
      return { ...op, kind: 'layer_remove' };
    case 'layer_remove':
      return { ...op, kind: 'layer_add' };
    case 'frame_prop':
    case 'layer_prop':
      return { ...op, before: op.after, after: op.before };
    case 'tokens_set':
      return { ...op, before: op.after, after: op.before };
    case 'page_order_move':
      return { ...op, fromIndex: op.toIndex, toIndex: op.fromIndex };
    case 'layer_move':
      return {
        ...op,
        fromFrameId: op.toFrameId,
        fromParentId: op.toParentId,
        fromIndex: op.toIndex,
        fromOrderIndex: op.toOrderIndex,
        toFrameId: op.fromFrameId,
        toParentId: op.fromParentId,
        toIndex: op.fromIndex,
        toOrderIndex: op.fromOrderIndex,
      };
  }
}
