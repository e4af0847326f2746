import { findLayerInDoc, itemsIn } from '../document/find-layer';
import type { CanvasOp, LayerOp } from './apply-ops';
import { listOf, newList, oldList, subjectOf } from './changed-by-op';
import { deletedItem } from './history';
import type { EngineState, WriteMeta } from './write-guards';

/** A frame or layer that a write takes to be as its writer remembers it, though others changed something there. */
export interface UnseenPart {
  readonly id: string;
  readonly changedIds: readonly string[];
}

/**
 * What the writer has to read again: layers that it draws anew, frames that it puts a deleted section back into, and
 * lists in which it counted a place. What it doesn't touch may change without it.
 */
export function unseenParts(
  { doc, changes }: EngineState,
  { agentId, shownAt }: WriteMeta,
  ops: readonly CanvasOp[],
): UnseenPart[] {
  if (!shownAt) return [];
  const others = changes.filter((change) => change.agentId !== agentId);
  const unseen = (id: string, isWhole: boolean, concerns: (prior: CanvasOp) => boolean): UnseenPart[] => {
    const shown = shownAt(id, isWhole);
    const news = others.flatMap((change) => (change.revision > shown ? change.ops.filter(concerns) : []));
    return news.length > 0 ? [{ id, changedIds: news.map(subjectOf) }] : [];
  };
  const added = ops.filter((op): op is LayerOp => op.kind === 'layer_add');
  // Who only deletes means what is there now.
  const redrawn = added.length > 0 ? ops.flatMap((op) => (op.kind === 'layer_remove' ? op.layer : [])) : [];
  const isRedrawn = (sectionId?: string) => redrawn.some((layer) => layer.sectionId === sectionId);
  const sectionOf = (prior: CanvasOp) => {
    if (prior.kind === 'layer_remove') return prior.layer.sectionId;
    const moved =
      prior.kind === 'layer_move' && (findLayerInDoc(doc, prior.layerId)?.layer ?? deletedItem(changes, prior.layerId));
    return moved && 'sectionId' in moved ? moved.sectionId : undefined;
  };
  return [
    ...redrawn.flatMap((layer) => {
      const inside = new Set(Array.from(itemsIn(layer), ({ id }) => id));
      return unseen(layer.id, true, (prior) => [subjectOf(prior), ...listsOf(prior)].some((id) => inside.has(id)));
    }),
    ...added.flatMap(({ frameId, parentId, layer: { sectionId } }) => {
      if (!frameId || parentId || !sectionId || isRedrawn(sectionId)) return [];
      return unseen(frameId, false, (prior) => leftList(prior) === frameId && sectionOf(prior) === sectionId);
    }),
    ...ops.flatMap((op) => {
      // The order of the page is in every overview.
      const list = op.kind === 'layer_move' ? (op.toParentId ?? op.toFrameId) : null;
      return list ? unseen(list, false, (prior) => listsOf(prior).includes(list)) : [];
    }),
  ];
}

/** The lists whose members an op changes. */
function listsOf(op: CanvasOp): string[] {
  if (op.kind === 'layer_move') return [oldList(op), newList(op)];
  return op.kind === 'layer_add' || op.kind === 'layer_remove' ? [listOf(op)] : [];
}

function leftList(op: CanvasOp): string | undefined {
  if (op.kind === 'layer_move') return oldList(op) === newList(op) ? undefined : oldList(op);
  return op.kind === 'layer_remove' ? listOf(op) : undefined;
}
