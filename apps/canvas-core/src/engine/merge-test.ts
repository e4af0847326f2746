import { findFrameInDoc } from '../document/find-layer';
import type { CanvasDocument, LayerNode } from '../document/types';
import type { CanvasOp, FramePropOp, LayerPropOp } from './apply-ops';
import type { UndoEntry } from './history';
import type { WriteMeta } from './write-guards';

/** What a write is about to do: only add, these planned ops, or (absent) something that never merges. */
export type Edits = 'append' | readonly CanvasOp[] | undefined;

/**
 * Whether an agent's write from an older revision may pass: everything written
 * since must be on the undo stack, revision by revision, and get along with it.
 * An undo raises the revision without an entry, so no base older than one passes.
 */
export function canMerge(doc: CanvasDocument, entries: readonly UndoEntry[], meta: WriteMeta, edits: Edits): boolean {
  const { actor, agentId, baseRevision, frameRevisionScope: scope } = meta;
  if (actor !== 'agent' || !agentId || baseRevision === undefined || edits === undefined) return false;
  let revision = scope === undefined ? doc.revision : findFrameInDoc(doc, scope)?.frame.revision;
  if (revision === undefined || baseRevision < 0 || baseRevision > revision) return false;
  let expected = doc.revision;
  for (let at = entries.length - 1; revision > baseRevision; at -= 1, expected -= 1) {
    const entry = entries[at];
    if (entry?.revision !== expected) return false;
    if (scope !== undefined) {
      const { frameRevisions = {} } = entry;
      if (!Object.hasOwn(frameRevisions, scope)) continue;
      if (frameRevisions[scope] !== revision) return false;
    }
    // What it wrote itself, an agent knows.
    const { ops } = entry;
    const counts = (op: CanvasOp) => !isFollowingName(op, ops);
    if (entry.agentId !== agentId && !ops.filter(counts).every((prior) => isCompatible(prior, edits, scope)))
      return false;
    revision -= 1;
  }
  return revision === baseRevision;
}

/** A text was reworded, and its name went along: that is nobody's choice. */
function isFollowingName(op: CanvasOp, ops: readonly CanvasOp[]): boolean {
  if (op.kind !== 'layer_prop' || op.field !== 'name') return false;
  return ops.some((each) => each.kind === 'layer_prop' && each.layerId === op.layerId && each.field === 'content');
}

function isCompatible(prior: CanvasOp, edits: 'append' | readonly CanvasOp[], scope: string | undefined): boolean {
  const place = frameOf(prior);
  if (scope !== undefined && place !== undefined && place !== scope) return true;
  if (edits === 'append') return prior.kind === 'layer_add' || leavesRoom(prior);
  const others = edits.filter(({ kind }) => kind !== 'tokens_set');
  // Tokens hold for every layer, whatever became of it meanwhile; only other tokens an agent has to know.
  if (others.length < edits.length)
    return prior.kind !== 'tokens_set' && (others.length === 0 || isCompatible(prior, others, scope));
  if (edits.length === 0) return prior.kind === 'layer_add' || isPropertyOp(prior);
  if (place !== undefined && edits.every((edit) => ![undefined, place].includes(frameOf(edit)))) return true;
  if (prior.kind === 'layer_add') {
    const { sectionId } = prior.layer;
    // A new layer changes nothing of those that were there, unless they came into it: by a group, or written again.
    return edits.every((edit) =>
      edit.kind === 'layer_add'
        ? !!edit.layer.sectionId && edit.layer.sectionId !== sectionId
        : isPropertyOp(edit) && !holds(prior.layer, targetOf(edit)),
    );
  }
  if (edits.every((edit) => edit.kind === 'layer_add')) return leavesRoom(prior);
  return edits.every((edit) => getAlong(prior, edit));
}

/** What was changed or deleted beside a layer is no reason to read that layer again. */
function getAlong(prior: CanvasOp, edit: CanvasOp): boolean {
  if (isPropertyOp(edit)) return prior.kind === 'layer_remove' || (isPropertyOp(prior) && !conflicts(prior, edit));
  // What was changed in it would count as changed in the frame that it left.
  if (edit.kind === 'layer_move' && edit.fromFrameId !== edit.toFrameId) return false;
  if (prior.kind === 'layer_remove') {
    // Places count from the neighbours that are there, and nothing deleted may come back with its section.
    const isInside = edit.kind === 'layer_remove' && prior.parentId !== null && holds(edit.layer, prior.parentId);
    return !isInside && placesOf(edit)?.includes(listOf(prior.frameId, prior.parentId)) === false;
  }
  if (!isPropertyOp(prior) || prior.field === 'locked') return false;
  if (edit.kind === 'layer_remove') return !holds(edit.layer, targetOf(prior));
  return edit.kind === 'layer_add' || (edit.kind === 'layer_move' && edit.layerId !== targetOf(prior));
}

const listOf = (frameId: string | null, parentId: string | null) => parentId ?? frameId ?? '';

function placesOf(op: CanvasOp): string[] | undefined {
  if (op.kind === 'layer_add' || op.kind === 'layer_remove') return [listOf(op.frameId, op.parentId)];
  if (op.kind !== 'layer_move') return undefined;
  return [listOf(op.fromFrameId, op.fromParentId), listOf(op.toFrameId, op.toParentId)];
}

function holds(layer: LayerNode, id: string): boolean {
  return layer.id === id || ('children' in layer && layer.children.some((child) => holds(child, id)));
}

/** The ids of what others changed since a write's base revision, as far as it is known. */
export function changedSince(doc: CanvasDocument, entries: readonly UndoEntry[], meta: WriteMeta): string[] {
  const { agentId, baseRevision = doc.revision, frameRevisionScope: scope } = meta;
  const isNew = ({ revision = 0, frameRevisions = {} }: UndoEntry) =>
    (scope === undefined ? revision : (frameRevisions[scope] ?? 0)) > baseRevision;
  const ops = entries.filter((entry) => entry.agentId !== agentId && isNew(entry)).flatMap((entry) => entry.ops);
  return [...new Set(ops.map(subjectOf))];
}

function subjectOf(op: CanvasOp): string {
  if (op.kind === 'tokens_set') return 'tokens';
  if (op.kind === 'page_order_move') return op.itemId;
  if ('layer' in op) return op.layer.id;
  if ('frame' in op) return op.frame.id;
  return 'layerId' in op ? op.layerId : op.frameId;
}

/** The frame that an op happens in, null for a page; nothing where it concerns more than that. */
function frameOf(op: CanvasOp): string | null | undefined {
  if (op.kind === 'frame_add') return op.frame.id;
  return 'frameId' in op ? op.frameId : undefined;
}

/** New layers come on top of whatever a frame looks like by now; only what was locked is not to be added to. */
function leavesRoom(prior: CanvasOp): boolean {
  return prior.kind === 'frame_add' || (isPropertyOp(prior) && prior.field !== 'locked');
}

type PropertyOp = FramePropOp | LayerPropOp;

function isPropertyOp(op: CanvasOp): op is PropertyOp {
  return op.kind === 'frame_prop' || op.kind === 'layer_prop';
}

export function targetOf(op: PropertyOp): string {
  return op.kind === 'layer_prop' ? op.layerId : op.frameId;
}

function conflicts(prior: PropertyOp, edit: PropertyOp): boolean {
  return targetOf(prior) === targetOf(edit) && (prior.field === 'locked' || overlap(prior.field, edit.field));
}

/** Whether two field paths name the same value or one that holds the other. */
export function overlap(a: string, b: string): boolean {
  return a === b || a.startsWith(`${b}.`) || b.startsWith(`${a}.`);
}
