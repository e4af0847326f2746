import { CanvasError } from '../document/canvas-error';
import { frozenCopy } from '../document/fields';
import { findItemInDoc, findPageInDoc, findTargetContainerList, isFrameLocation } from '../document/find-layer';
import { makeId } from '../document/ids';
import { mergeCanvasTokens, type PartialTokens } from '../document/new-document';
import { getPageItems } from '../document/page-items';
import { clamp, isPageRoot } from '../document/revise';
import type { Actor, CanvasFrame, CanvasTokens, LayerNode } from '../document/types';
import { makeRelative } from './copies';
import type { Draft, Plan } from './draft';
import { freeIds, insertedLayer, layerName } from './new-layers';

type FrameMembers =
  'name' | 'x' | 'y' | 'width' | 'height' | 'background' | 'direction' | 'layout' | 'style' | 'variant';

export interface CreateFrameInput
  extends Pick<CanvasFrame, FrameMembers>,
    Partial<Pick<CanvasFrame, 'id' | 'children'>> {
  readonly pageId?: string;
  readonly tokens?: PartialTokens;
}

export interface CreateLayerInput {
  readonly pageId?: string | null;
  readonly frameId?: string | null;
  readonly parentId?: string | null;
  readonly index?: number;
  readonly layer: LayerNode;
}

export function planFrame(draft: Draft, input: CreateFrameInput, actor: Actor): Plan<{ frame: CanvasFrame }> {
  const page = findPageInDoc(draft.doc, input.pageId);
  if (!page) throw new CanvasError('NOT_FOUND', `Page "${input.pageId ?? 'default'}" not found.`);
  const { x, y, width, height, background, direction, layout, style, variant, children = [] } = input;
  if (![x, y, width, height].every(Number.isFinite)) {
    throw new CanvasError('INVALID_INPUT', 'Frame coordinates and dimensions must be finite.');
  }
  const takeId = freeIds(draft.doc);
  const frame: CanvasFrame = frozenCopy({
    id: input.id && takeId(input.id) ? input.id : makeId('frm'),
    name: layerName(input.name.trim() || 'Frame', actor, 'Frame'),
    x,
    y,
    width: Math.max(1, width),
    height: Math.max(1, height),
    // In its pictures an agent sees a bare frame on white; on a dark stage its black words would vanish.
    background: background || (actor === 'agent' ? '#ffffff' : undefined),
    direction: direction || undefined,
    layout,
    style,
    revision: 0,
    variant,
    children: children.map((layer) => insertedLayer(layer, actor, takeId)),
  });
  const orderIndex = getPageItems(page).length;
  draft.add({ kind: 'frame_add', pageId: page.id, index: page.frames.length, orderIndex, frame });
  return { changedIds: [frame.id], data: { frame } };
}

export interface CreatedLayer {
  readonly layer: LayerNode;
  readonly frameId: string | null;
  readonly pageId: string;
}

export function planLayer(draft: Draft, input: CreateLayerInput, actor: Actor): Plan<CreatedLayer> {
  const { pageId, frameId = null, parentId = null } = input;
  const target = findTargetContainerList(draft.doc, pageId, frameId, parentId);
  if (!target) {
    const missing = frameId === null ? `page "${pageId ?? 'default'}"` : `frame "${frameId}"`;
    throw new CanvasError('NOT_FOUND', `Target ${missing} or parent "${parentId}" not found.`);
  }
  const layer = insertedLayer(input.layer, actor, freeIds(draft.doc));
  const index = clamp(input.index ?? target.list.length, target.list.length);
  draft.addLayer(target, layer, index, isPageRoot(target) ? getPageItems(target.page).length : undefined);
  // Else its place would count from somewhere outside of the container.
  const isFree = actor === 'agent' && layer.style?.position === 'absolute';
  const around = isFree && target.parent ? makeRelative(draft, target.parent.layer.id) : [];
  return { changedIds: [layer.id, ...around], data: { layer, frameId, pageId: target.page.id } };
}

/** Ids that are found nowhere, or went with a container before their turn, are passed over. */
export function planDeletion(draft: Draft, ids: readonly string[]): Plan<{ deletedIds: readonly string[] }> {
  const deletedIds: string[] = [];
  for (const id of new Set(ids)) {
    const item = findItemInDoc(draft.doc, id);
    if (!item) continue;
    if (isFrameLocation(item)) draft.removeFrame(item);
    else draft.removeLayer(item);
    deletedIds.push(id);
  }
  return { changedIds: deletedIds, data: { deletedIds } };
}

export function planTokens(draft: Draft, tokens: PartialTokens): Plan<{ tokens: CanvasTokens }> {
  const before = draft.doc.tokens;
  const after = frozenCopy(mergeCanvasTokens(before, tokens));
  draft.add({ kind: 'tokens_set', before, after });
  return { changedIds: ['tokens'], data: { tokens: after } };
}
