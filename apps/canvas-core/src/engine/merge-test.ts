import { getNestedField } from '../document/fields';
import { findFrameInDoc, findInside, findLayerInDoc, itemsIn } from '../document/find-layer';
import type { CanvasDocument, CanvasFrame, LayerNode } from '../document/types';
import type { CanvasOp, FramePropOp, LayerMoveOp, LayerPropOp } from './apply-ops';
import { listOf, newList, oldList, removedBy, subjectOf } from './changed-by-op';
import { type Change, deletedItem } from './history';
import type { WriteMeta } from './write-guards';

/** What a write does that may go together with changes of others. */
export interface Edits {
  readonly ops: readonly CanvasOp[];
  /** A frame that is written anew as a whole, so that nothing in it may have been changed. */
  readonly renewedFrame?: string;
}

/**
 * Whether an agent's write from an older revision may pass: everything that others changed since must be known,
 * and must not meet what the write does. Without edits it is a write that never merges.
 */
export function canMerge(
  doc: CanvasDocument,
  changes: readonly Change[],
  meta: WriteMeta,
  edits: Edits | undefined,
): boolean {
  const { actor, agentId, baseRevision, frameRevisionScope: scope } = meta;
  if (actor !== 'agent' || !agentId || baseRevision === undefined || !edits) return false;
  const revision = scope === undefined ? doc.revision : findFrameInDoc(doc, scope)?.frame.revision;
  const since = changesSince(changes, baseRevision, scope);
  // Some are missing from before the canvas was opened, and when a deleted frame came back.
  if (revision === undefined || since.length !== revision - baseRevision) return false;
  const { ops, renewedFrame = '' } = edits;
  const write = reachOf(ops);
  return since
    .filter((change) => change.agentId !== agentId)
    .every(
      (change) =>
        !Object.hasOwn(change.frameRevisions, renewedFrame) &&
        change.ops.every(
          (prior) => isFollowingName(prior, change) || !meets(prior, { doc, changes, change, write, scope }),
        ),
    );
}

/** With a frame's id, the revisions are those of the frame. */
function changesSince(changes: readonly Change[], baseRevision: number, frameId?: string): readonly Change[] {
  return changes.filter(
    ({ revision, frameRevisions }) =>
      (frameId === undefined ? revision : (frameRevisions[frameId] ?? Number.NEGATIVE_INFINITY)) > baseRevision,
  );
}

/** The ids of what others changed since a write's base revision. */
export function changedSince(changes: readonly Change[], meta: WriteMeta): string[] {
  const { agentId, baseRevision = 0, frameRevisionScope: scope } = meta;
  const others = changesSince(changes, baseRevision, scope).filter(
    (change) => agentId === undefined || change.agentId !== agentId,
  );
  return [...new Set(others.flatMap(({ ops }) => ops.map(subjectOf)))];
}

/** A text was reworded, and its name went along: that is nobody's choice. */
function isFollowingName(op: CanvasOp, { ops }: Change): boolean {
  if (op.kind !== 'layer_prop' || op.field !== 'name') return false;
  return ops.some((each) => each.kind === 'layer_prop' && each.layerId === op.layerId && each.field === 'content');
}

/** What a write does, as far as changes of others can meet it. */
function reachOf(ops: readonly CanvasOp[]) {
  return {
    fields: ops.filter(isPropertyOp),
    moves: ops.filter((op) => op.kind === 'layer_move'),
    /** All that the write takes away, each with what is in it as it is now. */
    gone: new Set(
      ops.flatMap((op) => {
        const removed = removedBy(op);
        return removed ? Array.from(itemsIn(removed), ({ id }) => id) : [];
      }),
    ),
    /** Where it counted a place among others. */
    counted: new Set(
      ops.flatMap((op) => (op.kind === 'layer_move' ? newList(op) : op.kind === 'page_order_move' ? op.pageId : [])),
    ),
    sections: new Set(
      ops.flatMap((op) => (op.kind === 'layer_add' && op.layer.sectionId ? sectionIn(listOf(op), op.layer) : [])),
    ),
    /** The frames in which it adds, removes or moves layers; null for the page. */
    frames: new Set(ops.flatMap((op) => ('layer' in op ? op.frameId : op.kind === 'layer_move' ? op.toFrameId : []))),
    setsTokens: ops.some(({ kind }) => kind === 'tokens_set'),
  };
}
type Reach = ReturnType<typeof reachOf>;

interface Meeting {
  readonly doc: CanvasDocument;
  readonly changes: readonly Change[];
  /** What the earlier op was part of. */
  readonly change: Change;
  readonly write: Reach;
  readonly scope: string | undefined;
}

function meets(prior: CanvasOp, { doc, changes, change, write, scope }: Meeting): boolean {
  const { fields, moves, gone, counted, sections, frames } = write;
  // Whoever knows only the new frame of a layer has not seen what was written in it before.
  if (moves.some(leavesFrame)) return true;
  switch (prior.kind) {
    case 'frame_prop':
    case 'layer_prop':
      if (gone.has(subjectOf(prior)) || (prior.field === 'locked' && frames.has(prior.frameId))) return true;
      return fields.some((edit) => conflicts(prior, edit));
    case 'layer_add':
      return counted.has(listOf(prior)) || touchesNew(write, prior.layer, change);
    case 'frame_add':
      return counted.has(prior.pageId) || touchesNew(write, prior.frame, change);
    case 'layer_remove': {
      // What somebody deleted in a section must not come back with it.
      const comesBack =
        sections.has(sectionIn(listOf(prior), prior.layer)) || (sections.size > 0 && gone.has(listOf(prior)));
      return comesBack || counted.has(listOf(prior));
    }
    case 'layer_move': {
      if (scope !== undefined && leavesFrame(prior)) return true;
      const [from, to] = [oldList(prior), newList(prior)];
      // Taken out of its section, a layer would be there twice; deleted where it went, it would come back.
      const moved = findLayerInDoc(doc, prior.layerId)?.layer ?? deletedItem(changes, prior.layerId);
      const wasWritten = gone.has(from) || (moved !== undefined && sections.has(sectionIn(from, moved)));
      const comesBack = sections.size > 0 && from !== to && wasWritten;
      const isSame = gone.has(prior.layerId) || moves.some(({ layerId }) => layerId === prior.layerId);
      return comesBack || isSame || counted.has(from) || counted.has(to);
    }
    case 'frame_remove':
    case 'page_order_move':
      return counted.has(prior.pageId);
    case 'tokens_set':
      return write.setsTokens;
  }
}

const sectionIn = (list: string, item: LayerNode | CanvasFrame) => `${list} ${'kind' in item && item.sectionId}`;
const leavesFrame = ({ fromFrameId, toFrameId }: LayerMoveOp) => fromFrameId !== toFrameId;

/** Whether a write is for something that was written anew. What only came into a group, or out of it, is as it was. */
function touchesNew({ fields, moves, gone }: Reach, added: LayerNode | CanvasFrame, { ops }: Change): boolean {
  const isNew = (id: string, field: string) => {
    const item = findInside(added, id);
    const valueIn = (each: object) => JSON.stringify(getNestedField(each, field));
    const before = ops.flatMap((op) => (op.kind === 'layer_remove' ? (findInside(op.layer, id) ?? []) : []));
    return item !== undefined && !before.some((each) => valueIn(each) === valueIn(item));
  };
  if (moves.some(({ layerId }) => findInside(added, layerId))) return true;
  return fields.some((edit) => isNew(subjectOf(edit), edit.field)) || [...gone].some((id) => isNew(id, 'content'));
}

type PropertyOp = FramePropOp | LayerPropOp;

function isPropertyOp(op: CanvasOp): op is PropertyOp {
  return op.kind === 'frame_prop' || op.kind === 'layer_prop';
}

function conflicts(prior: PropertyOp, edit: PropertyOp): boolean {
  return subjectOf(prior) === subjectOf(edit) && (prior.field === 'locked' || overlap(prior.field, edit.field));
}

/** Whether two field paths name the same value or one that holds the other. */
export function overlap(a: string, b: string): boolean {
  return a === b || a.startsWith(`${b}.`) || b.startsWith(`${a}.`);
}
