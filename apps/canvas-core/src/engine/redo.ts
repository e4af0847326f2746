import { getNestedField, isRecord } from '../document/fields';
import {
  findFrameInDoc,
  findItemInDoc,
  findLayerInDoc,
  findPageInDoc,
  findTargetContainerList,
  isFrameLocation,
  isIdInUse,
  itemsIn,
  type LayerLocation,
  parentIdOf,
} from '../document/find-layer';
import { TOKEN_BUCKETS } from '../document/new-document';
import { pageOrder } from '../document/page-items';
import { removeLayer } from '../document/revise';
import type { CanvasDocument, CanvasFrame, CanvasPage, LayerNode } from '../document/types';
import { applyOpForward, type CanvasOp, type LayerMoveOp, type LayerOp, type TokensOp } from './apply-ops';
import { subjectOf } from './changed-by-op';
import type { Draft } from './draft';

/**
 * Does again what was taken back, beside all that agents wrote since. `left` is the document as the undo left it.
 * False when they changed what it needs: it comes again as a whole or not at all. Only edits of what is gone are left
 * out, and of a frame's fields that came with a drawing those that were set anew: each section may make it higher.
 */
export function planRedo(draft: Draft, left: CanvasDocument, ops: readonly CanvasOp[]): boolean {
  const isDrawing = ops.some(({ kind }) => kind === 'layer_add');
  let was = left;
  for (const op of ops) {
    if (!redoOp(draft, was, op) && !(isDrawing && op.kind === 'frame_prop')) return false;
    was = applyOpForward(was, op);
  }
  return draft.ops.length > 0;
}

/** `was` is the document in which the op's indexes count. */
function redoOp(draft: Draft, was: CanvasDocument, op: CanvasOp): boolean {
  const { doc } = draft;
  switch (op.kind) {
    case 'layer_prop':
    case 'frame_prop': {
      const item = findItemInDoc(doc, subjectOf(op));
      if (!item) return true;
      const value = getNestedField(isFrameLocation(item) ? item.frame : item.layer, op.field);
      if (!isSame(value, op.before)) return false;
      draft.add(op);
      return true;
    }
    case 'layer_add':
      return addLayer(draft, was, op);
    case 'layer_remove': {
      const found = findLayerInDoc(doc, op.layer.id);
      if (!found || !isIn(found, op.frameId, op.parentId) || !isSame(found.layer, op.layer)) return false;
      draft.removeLayer(found);
      return true;
    }
    case 'frame_add': {
      const [page, before] = [findPageInDoc(doc, op.pageId), findPageInDoc(was, op.pageId)];
      if (!page || !before || isAnyIdInUse(doc, op.frame)) return false;
      const index = placeAmong(idsOf(page.frames), idsOf(before.frames), op.index);
      draft.add({ ...op, index, ...orderIndexIn(page, before, op.orderIndex) });
      return true;
    }
    case 'frame_remove': {
      const found = findFrameInDoc(doc, op.frame.id);
      if (!found || !isSame({ ...found.frame, revision: 0 }, { ...op.frame, revision: 0 })) return false;
      draft.removeFrame(found);
      return true;
    }
    case 'layer_move':
      return moveLayer(draft, was, op);
    case 'page_order_move': {
      const [page, before] = [findPageInDoc(doc, op.pageId), findPageInDoc(was, op.pageId)];
      const fromIndex = page ? pageOrder(page).indexOf(op.itemId) : -1;
      if (!page || !before || fromIndex < 0) return false;
      const others = (each: CanvasPage) => pageOrder(each).filter((id) => id !== op.itemId);
      draft.add({ ...op, fromIndex, toIndex: placeAmong(others(page), others(before), op.toIndex) });
      return true;
    }
    case 'tokens_set':
      draft.add({ ...op, before: doc.tokens, after: tokensAfter(doc.tokens, op) });
      return true;
  }
}

function addLayer(draft: Draft, was: CanvasDocument, op: LayerOp): boolean {
  const { pageId, frameId, parentId, layer } = op;
  const target = findTargetContainerList(draft.doc, pageId, frameId, parentId);
  const before = findTargetContainerList(was, pageId, frameId, parentId);
  if (!target || !before || isAnyIdInUse(draft.doc, layer)) return false;
  const known = new Set(idsOf(before.list));
  // An agent drew the section again meanwhile: it would be there twice.
  if (layer.sectionId && target.list.some((each) => each.sectionId === layer.sectionId && !known.has(each.id))) {
    return false;
  }
  const index = placeAmong(idsOf(target.list), idsOf(before.list), op.index);
  draft.addLayer(target, layer, index, orderIndexIn(target.page, before.page, op.orderIndex).orderIndex);
  return true;
}

function moveLayer(draft: Draft, was: CanvasDocument, op: LayerMoveOp): boolean {
  const { layerId, pageId, toFrameId, toParentId } = op;
  const found = findLayerInDoc(draft.doc, layerId);
  if (!found || !isIn(found, op.fromFrameId, op.fromParentId)) return false;
  // Its indexes count without the layer, and what lies in the layer by now can't hold it.
  const target = findTargetContainerList(removeLayer(draft.doc, layerId), pageId, toFrameId, toParentId);
  const before = findTargetContainerList(removeLayer(was, layerId), pageId, toFrameId, toParentId);
  if (!target || !before) return false;
  const index = placeAmong(idsOf(target.list), idsOf(before.list), op.toIndex);
  draft.moveLayer(found, target, index, orderIndexIn(target.page, before.page, op.toOrderIndex).orderIndex);
  return true;
}

/** What others set since stays. */
function tokensAfter(now: TokensOp['after'], { before, after }: TokensOp): TokensOp['after'] {
  const tokens = { ...now };
  for (const bucket of TOKEN_BUCKETS) {
    const names = Object.keys({ ...now[bucket], ...after[bucket] });
    const values = names.flatMap((name) => {
      const value = (now[bucket][name] === before[bucket][name] ? after : now)[bucket][name];
      return value === undefined ? [] : [[name, value] as const];
    });
    tokens[bucket] = Object.freeze(Object.fromEntries(values));
  }
  return Object.freeze(tokens);
}

/** The place in a list that others have changed: behind what something followed, or else in front of what followed it. */
function placeAmong(now: readonly string[], was: readonly string[], index: number): number {
  const before = was.slice(0, index).findLast((id) => now.includes(id));
  if (before !== undefined) return now.indexOf(before) + 1;
  const after = was.slice(index).find((id) => now.includes(id));
  return after === undefined ? index : now.indexOf(after);
}

function orderIndexIn(now: CanvasPage, was: CanvasPage, index: number | undefined): { orderIndex?: number } {
  return index === undefined ? {} : { orderIndex: placeAmong(pageOrder(now), pageOrder(was), index) };
}

const idsOf = (items: readonly { readonly id: string }[]) => items.map(({ id }) => id);

function isIn(location: LayerLocation, frameId: string | null, parentId: string | null): boolean {
  return (location.frame?.id ?? null) === frameId && parentIdOf(location) === parentId;
}

function isAnyIdInUse(doc: CanvasDocument, item: CanvasFrame | LayerNode): boolean {
  return [...itemsIn(item)].some(({ id }) => isIdInUse(doc, id));
}

/** The order of fields doesn't count, nor do the empty maps that undo leaves behind. */
function isSame(a: unknown, b: unknown): boolean {
  if (a === b) return true;
  if (Array.isArray(a) && Array.isArray(b)) return a.length === b.length && a.every((item, at) => isSame(item, b[at]));
  const [first, second] = [a ?? {}, b ?? {}];
  if (!isRecord(first) || !isRecord(second)) return false;
  return Object.keys({ ...first, ...second }).every((name) => isSame(first[name], second[name]));
}
