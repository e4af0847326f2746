import { findFrameInDoc } from '../document/find-layer';
import type { CanvasDocument } from '../document/types';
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
  if (edits.length === 0) return prior.kind === 'layer_add' || isPropertyOp(prior);
  if (place !== undefined && edits.every((edit) => ![undefined, place].includes(frameOf(edit)))) return true;
  if (prior.kind === 'layer_add') {
    const { sectionId } = prior.layer;
    // A new layer changes nothing of those that were there.
    return edits.every((edit) =>
      edit.kind === 'layer_add'
        ? !!edit.layer.sectionId && edit.layer.sectionId !== sectionId
        : isPropertyOp(edit) && targetOf(edit) !== prior.layer.id,
    );
  }
  if (edits.every((edit) => edit.kind === 'layer_add')) return leavesRoom(prior);
  return isPropertyOp(prior) && edits.every((edit) => isPropertyOp(edit) && !conflicts(prior, edit));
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
