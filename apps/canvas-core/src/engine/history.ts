import { findInside } from '../document/find-layer';
import { changeFrame } from '../document/revise';
import type { Actor, CanvasDocument, CanvasFrame, LayerNode } from '../document/types';
import type { CanvasOp } from './apply-ops';
import { removedBy } from './changed-by-op';

/** One step of a document to its next revision: a write, or something taken back or done again. */
export interface Change {
  readonly agentId?: string;
  /** The document revision right after it. */
  readonly revision: number;
  /** The revision right after it of each frame that it touched. */
  readonly frameRevisions: Readonly<Record<string, number>>;
  readonly ops: readonly CanvasOp[];
}

/** One write, as undo takes it back. */
export interface UndoEntry extends Change {
  readonly entryId: string;
  readonly actor: Actor;
  readonly turnId?: string;
  readonly timestamp: string;
}

/** What no longer is in the document, as it was when it went. */
export function deletedItem(changes: readonly Change[], id: string): CanvasFrame | LayerNode | undefined {
  for (const { ops } of changes.toReversed()) {
    for (const op of ops) {
      const removed = removedBy(op);
      const found = removed && findInside(removed, id);
      if (found) return found;
    }
  }
}

export function raiseFrameRevisions(doc: CanvasDocument, frameIds: Iterable<string>, atLeast = 0): CanvasDocument {
  const raise = (frame: CanvasFrame) => ({ ...frame, revision: Math.max(frame.revision, atLeast) + 1 });
  let next = doc;
  for (const id of frameIds) next = changeFrame(next, id, raise);
  return next;
}

/**
 * After ops were taken back or redone: whoever read one of their frames before has to read it again.
 * A frame that came back as it once was would repeat old revisions, so it starts from the document's.
 */
export function invalidateFrameRevisions(doc: CanvasDocument, ops: readonly CanvasOp[]): CanvasDocument {
  const restored = new Set<string>();
  const touched = new Set<string>();
  const touch = (frameId: string | null) => frameId !== null && touched.add(frameId);
  for (const op of ops) {
    if (op.kind === 'frame_add' || op.kind === 'frame_remove') restored.add(op.frame.id);
    else if (op.kind === 'layer_move') {
      touch(op.fromFrameId);
      touch(op.toFrameId);
    } else if ('frameId' in op) touch(op.frameId);
  }
  for (const id of restored) touched.delete(id);
  return raiseFrameRevisions(raiseFrameRevisions(doc, touched), restored, doc.revision);
}
