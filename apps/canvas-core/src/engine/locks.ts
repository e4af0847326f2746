import { CanvasError } from '../document/canvas-error';
import { findItemInDoc, isFrameLocation, itemsIn } from '../document/find-layer';
import type { CanvasDocument, CanvasFrame, LayerNode } from '../document/types';
import type { CanvasOp, FramePropOp, LayerPropOp } from './apply-ops';
import { listOf, newList, removedBy, subjectOf } from './changed-by-op';
import type { WriteMeta } from './write-guards';

/** Refuses agents to change what is locked, until it is unlocked on purpose; the same write may begin with that. */
export function checkLocks(doc: CanvasDocument, { actor }: WriteMeta, ops: readonly CanvasOp[]): void {
  if (actor !== 'agent') return;
  const unlocked = new Set(ops.flatMap((op) => (setsLock(op) && op.after !== true ? subjectOf(op) : [])));
  for (const op of ops) {
    for (const { id, name, locked } of itemsChangedBy(op, doc)) {
      if (!locked || unlocked.has(id)) continue;
      throw new CanvasError(
        'INVALID_INPUT',
        `"${name}" (${id}) is locked, so nothing was changed. Leave it as it is, unless the user asks for this very change or you locked it yourself; then unlock it first (canvas_edit_layers, locked: false).`,
      );
    }
  }
}

const setsLock = (op: CanvasOp): op is FramePropOp | LayerPropOp => 'field' in op && op.field === 'locked';

/** Whose lock stands against an op: what it changes or deletes, and all around that. */
function* itemsChangedBy(op: CanvasOp, doc: CanvasDocument): Generator<CanvasFrame | LayerNode> {
  if (setsLock(op)) return;
  const removed = removedBy(op);
  if (removed) yield* itemsIn(removed);
  yield* outwards(doc, subjectOf(op));
  if ('layer' in op) yield* outwards(doc, listOf(op));
  if (op.kind === 'layer_move') yield* outwards(doc, newList(op));
}

function* outwards(doc: CanvasDocument, id: string): Generator<CanvasFrame | LayerNode> {
  const item = findItemInDoc(doc, id);
  if (item && !isFrameLocation(item)) {
    yield item.layer;
    for (let around = item.parent; around; around = around.parent) yield around.layer;
  }
  if (item?.frame) yield item.frame;
}
