import { frozenCopy, getNestedField } from '../document/fields';
import {
  findFrameInDoc,
  findItemInDoc,
  findLayerInDoc,
  findPageInDoc,
  findTargetContainerList,
  isFrameLocation,
  isIdInUse,
  itemsIn,
} from '../document/find-layer';
import { makeId } from '../document/ids';
import { pageOrder } from '../document/page-items';
import type { CanvasDocument, LayerNode } from '../document/types';
import type { CanvasOp, FramePropOp, LayerMoveOp, LayerPropOp } from './apply-ops';
import { subjectOf } from './changed-by-op';
import type { Draft } from './draft';
import type { UndoEntry } from './history';
import { overlap } from './merge-test';

/** Something that the turn changed and that stays, because somebody changed it after the turn. */
export interface PreservedChange {
  /** A layer, frame or page item, or the word "tokens". */
  readonly targetId: string;
  /** The path of a changed field, or "layer", "frame", "order" or "tokens". */
  readonly field: string;
  readonly reason:
    | 'Edited later'
    | 'Layer edited later'
    | 'Frame edited later'
    | 'Moved later'
    | 'Destination changed later';
}

/**
 * Takes back what a turn wrote, from its newest op to its oldest, except what others changed since.
 * Each reverting op starts from the present state, so that a plain undo brings exactly that back.
 */
export function planTurnUndo(
  draft: Draft,
  entries: readonly UndoEntry[],
  turnId: string,
  agentId?: string,
): readonly PreservedChange[] {
  const isOfTurn = (entry: UndoEntry) =>
    entry.actor === 'agent' && entry.turnId === turnId && (agentId === undefined || entry.agentId === agentId);
  const first = entries.findIndex(isOfTurn);
  if (first < 0) return [];
  const since = entries.slice(first);
  const later = laterChanges(
    draft.doc,
    since.filter((entry) => !isOfTurn(entry)).flatMap((entry) => entry.ops),
  );
  const preserved: PreservedChange[] = [];
  for (const entry of since.filter(isOfTurn).toReversed()) {
    for (const op of entry.ops.toReversed()) {
      const kept = revert(draft, op, later);
      if (kept) preserved.push(kept);
    }
  }
  return preserved;
}

interface LaterChanges {
  readonly fields: readonly { readonly target: string; readonly field: string }[];
  /** Frames and layers that were added or removed. */
  readonly replaced: Set<string>;
  /** Everything changed, with all that is around it. */
  readonly touched: Set<string>;
  readonly tokens: boolean;
}

function laterChanges(doc: CanvasDocument, ops: readonly CanvasOp[]): LaterChanges {
  const fields: { target: string; field: string }[] = [];
  const replaced = new Set<string>();
  const touched = new Set<string>();
  for (const op of ops) {
    switch (op.kind) {
      case 'layer_prop':
      case 'frame_prop':
        fields.push({ target: subjectOf(op), field: op.field });
        touched.add(subjectOf(op));
        if (op.frameId) touched.add(op.frameId);
        break;
      case 'layer_add':
      case 'layer_remove':
        replaced.add(op.layer.id);
        for (const id of [op.layer.id, op.parentId, op.frameId]) if (id) touched.add(id);
        break;
      case 'frame_add':
      case 'frame_remove':
        replaced.add(op.frame.id);
        touched.add(op.frame.id);
        break;
      case 'layer_move':
        touched.add(op.layerId);
        break;
      case 'page_order_move':
        touched.add(op.itemId);
        break;
      case 'tokens_set':
        break;
      default:
        op satisfies never;
    }
  }
  for (const id of touched) touchAround(doc, touched, id);
  return { fields, replaced, touched, tokens: ops.some((op) => op.kind === 'tokens_set') };
}

/** What holds a layer that stays has to stay as well. */
function touchAround(doc: CanvasDocument, touched: Set<string>, layerId: string): void {
  const location = findLayerInDoc(doc, layerId);
  if (location?.frame) touched.add(location.frame.id);
  for (let around = location?.parent; around; around = around.parent) touched.add(around.layer.id);
}

function revert(draft: Draft, op: CanvasOp, later: LaterChanges): PreservedChange | undefined {
  const { doc } = draft;
  switch (op.kind) {
    case 'layer_prop':
    case 'frame_prop':
      return revertField(draft, op, later);
    case 'layer_add': {
      const location = findLayerInDoc(doc, op.layer.id);
      // What the turn drew again came back a moment ago, with what others had changed in it.
      if (!location || Array.from(itemsIn(location.layer)).some(({ id }) => later.touched.has(id))) {
        return { targetId: op.layer.id, field: 'layer', reason: 'Layer edited later' };
      }
      draft.removeLayer(location);
      return undefined;
    }
    case 'frame_add': {
      const location = findFrameInDoc(doc, op.frame.id);
      if (later.touched.has(op.frame.id) || !location) {
        return { targetId: op.frame.id, field: 'frame', reason: 'Frame edited later' };
      }
      draft.removeFrame(location);
      return undefined;
    }
    case 'layer_remove': {
      const { layer, pageId, frameId, parentId } = op;
      const isGone = !findTargetContainerList(doc, pageId, frameId, parentId);
      const restored = withFreeIds(doc, layer, later.replaced);
      if (isGone || later.replaced.has(layer.id) || restored.id !== layer.id) {
        return { targetId: layer.id, field: 'layer', reason: 'Destination changed later' };
      }
      draft.add({ ...op, kind: 'layer_add', layer: frozenCopy(restored) });
      return undefined;
    }
    case 'frame_remove': {
      const children = op.frame.children.map((layer) => withFreeIds(doc, layer, later.replaced));
      if (later.replaced.has(op.frame.id) || isIdInUse(doc, op.frame.id)) {
        return { targetId: op.frame.id, field: 'frame', reason: 'Destination changed later' };
      }
      draft.add({ ...op, kind: 'frame_add', frame: frozenCopy({ ...op.frame, children }) });
      return undefined;
    }
    case 'layer_move':
      return revertMove(draft, op, later);
    case 'page_order_move': {
      const page = findPageInDoc(doc, op.pageId);
      const fromIndex = page ? pageOrder(page).indexOf(op.itemId) : -1;
      if (later.touched.has(op.itemId) || fromIndex < 0) {
        return { targetId: op.itemId, field: 'order', reason: 'Moved later' };
      }
      draft.add({ ...op, fromIndex, toIndex: op.fromIndex });
      return undefined;
    }
    case 'tokens_set':
      if (later.tokens) return { targetId: 'tokens', field: 'tokens', reason: 'Edited later' };
      draft.add({ kind: 'tokens_set', before: doc.tokens, after: op.before });
      return undefined;
  }
}

/**
 * A removed layer as it can come back. An id that names another record by now stays with that one,
 * and so do the fields that the turn set under this id before.
 */
function withFreeIds(doc: CanvasDocument, layer: LayerNode, replaced: Set<string>): LayerNode {
  const isTaken = isIdInUse(doc, layer.id);
  if (isTaken) replaced.add(layer.id);
  const own = isTaken ? { ...layer, id: makeId('lyr') } : layer;
  return own.kind === 'frame'
    ? { ...own, children: own.children.map((child) => withFreeIds(doc, child, replaced)) }
    : own;
}

function revertField(draft: Draft, op: FramePropOp | LayerPropOp, later: LaterChanges): PreservedChange | undefined {
  const targetId = subjectOf(op);
  const item = findItemInDoc(draft.doc, targetId);
  const isChanged = later.fields.some(({ target, field }) => target === targetId && overlap(field, op.field));
  if (!item || isChanged || later.replaced.has(targetId)) {
    return { targetId, field: op.field, reason: 'Edited later' };
  }
  const before = getNestedField(isFrameLocation(item) ? item.frame : item.layer, op.field);
  draft.add({ ...op, before, after: op.before });
  return undefined;
}

function revertMove(draft: Draft, op: LayerMoveOp, later: LaterChanges): PreservedChange | undefined {
  const { layerId, pageId, fromFrameId, fromParentId } = op;
  const location = findLayerInDoc(draft.doc, layerId);
  if (!location || later.touched.has(layerId)) return { targetId: layerId, field: 'order', reason: 'Moved later' };
  const target = findTargetContainerList(draft.doc, pageId, fromFrameId, fromParentId);
  if (!target) {
    // It stays where the turn put it, so a container that the turn made for it must not go either.
    touchAround(draft.doc, later.touched, layerId);
    return { targetId: layerId, field: 'order', reason: 'Destination changed later' };
  }
  draft.moveLayer(location, target, op.fromIndex, op.fromOrderIndex);
  return undefined;
}
