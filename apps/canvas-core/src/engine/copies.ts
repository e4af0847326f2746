import { CanvasError } from '../document/canvas-error';
import { frozenCopy, textOf } from '../document/fields';
import {
  type ContainerTarget,
  findFrameInDoc,
  findItemInDoc,
  findLayerInDoc,
  findPageInDoc,
  findTargetContainerList,
  isFrameLocation,
  parentIdOf,
} from '../document/find-layer';
import { makeId } from '../document/ids';
import { getLayerNumericBounds, parsePx, positionLayer } from '../document/layer-box';
import { pageOrder } from '../document/page-items';
import { isPageRoot } from '../document/revise';
import type { Actor, Box, CanvasDocument, CanvasFrame, CanvasPage, FieldMap, LayerNode } from '../document/types';
import type { Draft, Plan } from './draft';
import { copiedLayer, copyName, layerName } from './new-layers';
import { type LayerPatch, planEdits } from './plan-edits';

export interface DuplicateFrameInput {
  readonly frameId: string;
  readonly name?: string;
  readonly offsetX?: number;
  readonly offsetY?: number;
  /** The boxes of loose layers where a browser measured them; others are estimated. */
  readonly measured?: ReadonlyMap<string, Box>;
}

/** Something to copy, and where it lived; both may be gone from the document by the time it is pasted. */
export type CopyItem =
  | { readonly kind: 'frame'; readonly frame: CanvasFrame }
  | {
      readonly kind: 'layer';
      readonly frameId: string | null;
      readonly parentId: string | null;
      /** The copy stands right after the layer that has its id; before all others, if the container has it. */
      readonly layer: LayerNode;
    };

export interface Offset {
  readonly x?: number;
  readonly y?: number;
}

/** Places a copy by a patch instead of an offset. */
interface DropSpec {
  readonly patch: Omit<LayerPatch, 'layerId'>;
  /** The container that the copy is dropped into freely, which then has to be positioned itself. */
  readonly ensureRelativeId?: string;
}

/** Where the copies of layers go, by the layers' ids. */
export type Drops = Readonly<Record<string, DropSpec>>;

export interface DuplicateLayersInput {
  readonly ids: readonly string[];
  readonly offset?: Offset;
  readonly drops?: Drops;
}

const FRAME_GAP = 32;
/** From a layer to its copy, to the right and down. */
export const LAYER_OFFSET = 16;

export function planFrameCopy(draft: Draft, input: DuplicateFrameInput, actor: Actor): Plan<{ frame: CanvasFrame }> {
  const source = findFrameInDoc(draft.doc, input.frameId);
  if (!source) throw new CanvasError('NOT_FOUND', `Frame "${input.frameId}" not found.`);
  const name = input.name?.trim() || copyName(source.frame.name);
  // Whoever has locked a screen keeps that one; the copy is there to be changed.
  const original = { ...source.frame, locked: undefined };
  const frame = addFrameCopy(draft, original, name, { x: input.offsetX, y: input.offsetY }, actor, input.measured);
  return { changedIds: [frame.id], data: { frame } };
}

/** The selected items; a layer is left out when something around it is selected too and brings it along. */
export function copyItems(doc: CanvasDocument, ids: readonly string[]): CopyItem[] {
  const selected = new Set(ids);
  return [...selected].flatMap((id): CopyItem[] => {
    const item = findItemInDoc(doc, id);
    if (!item) return [];
    if (isFrameLocation(item)) return [{ kind: 'frame', frame: item.frame }];
    if (item.frame && selected.has(item.frame.id)) return [];
    for (let around = item.parent; around; around = around.parent) if (selected.has(around.layer.id)) return [];
    return [{ kind: 'layer', frameId: item.frame?.id ?? null, parentId: parentIdOf(item), layer: item.layer }];
  });
}

export function planCopies(
  draft: Draft,
  items: readonly CopyItem[],
  actor: Actor,
  offset: Offset = {},
  drops?: Drops,
): Plan<{ createdIds: readonly string[] }> {
  const anchoredIds: string[] = [];
  const createdIds = items.map((item) => {
    if (item.kind === 'frame') return addFrameCopy(draft, item.frame, copyName(item.frame.name), offset, actor).id;
    const drop = drops && Object.hasOwn(drops, item.layer.id) ? drops[item.layer.id] : undefined;
    const { id } = addLayerCopy(draft, item, drop ? undefined : offset, actor);
    if (drop?.ensureRelativeId) anchoredIds.push(...makeRelative(draft, drop.ensureRelativeId));
    // Before the next copy is made: the place in a row counts those that are there already.
    if (drop) planEdits(draft, [{ ...drop.patch, layerId: id }], actor);
    return id;
  });
  return { changedIds: [...createdIds, ...anchoredIds], data: { createdIds } };
}

/** Beside its source, or last on the first page when the source is gone. */
function addFrameCopy(
  draft: Draft,
  original: CanvasFrame,
  name: string,
  offset: Offset,
  actor: Actor,
  measured?: DuplicateFrameInput['measured'],
): CanvasFrame {
  const source = findFrameInDoc(draft.doc, original.id);
  const page = source?.page ?? findPageInDoc(draft.doc);
  if (!page) throw new CanvasError('NOT_FOUND', 'Missing target page.');
  const { variant: _variant, ...own } = original;
  const isPlaced = offset.x !== undefined || offset.y !== undefined;
  const frame: CanvasFrame = frozenCopy({
    ...own,
    id: makeId('frm'),
    name: layerName(name, actor, 'Frame'),
    x: isPlaced ? original.x + (offset.x ?? original.width + FRAME_GAP) : freeX(page, original, measured),
    y: original.y + (offset.y ?? 0),
    revision: 0,
    children: original.children.map((layer) => copiedLayer(layer, actor)),
  });
  draft.add({
    kind: 'frame_add',
    pageId: page.id,
    index: source ? source.index + 1 : page.frames.length,
    orderIndex: source ? pageOrder(page).indexOf(original.id) + 1 : pageOrder(page).length,
    frame,
  });
  return frame;
}

/** Beside the original, or right of everything when something lies there. */
function freeX(
  page: CanvasPage,
  { x, y, width, height }: CanvasFrame,
  measured?: DuplicateFrameInput['measured'],
): number {
  const beside = x + width + FRAME_GAP;
  const boxOf = (layer: LayerNode) => measured?.get(layer.id) ?? getLayerNumericBounds(layer);
  const others: Box[] = [...page.frames, ...(page.layers ?? []).map(boxOf)];
  const isTaken = others.some(
    (box) => box.x < beside + width && box.x + box.width > beside && box.y < y + height && box.y + box.height > y,
  );
  return isTaken ? Math.ceil(Math.max(...others.map((box) => box.x + box.width))) + FRAME_GAP : beside;
}

function addLayerCopy(
  draft: Draft,
  item: CopyItem & { readonly kind: 'layer' },
  offset: Offset | undefined,
  actor: Actor,
): LayerNode {
  const source = findLayerInDoc(draft.doc, item.layer.id);
  const target = copyTarget(draft.doc, item);
  const onPage = isPageRoot(target);
  // A copy is a piece of its own: writing the section of its source again must not take it away.
  const { sectionId: _section, ...copy } = copiedLayer(item.layer, actor);
  let layer: LayerNode = { ...copy, name: copyName(copy.name) };
  if (offset && (onPage || layer.style?.position === 'absolute')) {
    const { x: right = LAYER_OFFSET, y: down = LAYER_OFFSET } = offset;
    const { x, y } = getLayerNumericBounds(layer);
    const { style = {} } = layer;
    const isHeldElsewhere =
      [style.x ?? style.left, style.y ?? style.top].some((side) => parsePx(side) === null) ||
      [style.right, style.bottom].some((side) => side !== undefined);
    layer =
      isHeldElsewhere && !onPage ? movedLayer(layer, right, down) : positionLayer(layer, x + right, y + down, onPage);
  }
  layer = frozenCopy(layer);
  const beside = source ? target.list.indexOf(source.layer) : -1;
  const isFirst = item.layer.id === (parentIdOf(target) ?? target.frame?.id);
  const order = onPage && beside >= 0 ? pageOrder(target.page).indexOf(item.layer.id) + 1 : undefined;
  draft.addLayer(target, layer, beside >= 0 ? beside + 1 : isFirst ? 0 : target.list.length, order);
  return layer;
}

/** A placed layer further on, by whichever sides of its container hold it: badges hang on the right, others in the middle. */
function movedLayer(layer: LayerNode, right: number, down: number): LayerNode {
  const { inset, ...own } = layer.style ?? {};
  const style: Record<string, unknown> = { ...sidesOf(inset), ...own };
  const isHeld = (value: unknown) => !['', 'auto', undefined].includes(textOf(value));
  const move = (place: string, start: string, end: string, margin: string, by: number) => {
    const holding = [place, start, end].filter((side) => isHeld(style[side]));
    for (const side of holding) style[side] = further(style[side], side === end ? -by : by);
    if (holding.length > 0) return;
    // It lies where it would stand in its line, which no place can tell.
    const space = style[margin] ?? sidesOf(style.margin)[start];
    style[margin] = further(isHeld(space) ? space : '0px', by);
  };
  move('x', 'left', 'right', 'marginLeft', right);
  move('y', 'top', 'bottom', 'marginTop', down);
  return { ...layer, style };
}

/** What `inset` or `margin` says of each side. */
function sidesOf(inset: unknown): FieldMap {
  // Not at the blanks within calc(…).
  const [top, right = top, bottom = top, left = right] =
    textOf(inset)
      ?.trim()
      .split(/\s+(?![^(]*\))/) ?? [];
  return top ? { top, right, bottom, left } : {};
}

function further(value: unknown, by: number): unknown {
  const pixels = parsePx(value);
  if (pixels === null) return `calc(${textOf(value)} + ${by}px)`;
  return typeof value === 'number' ? pixels + by : `${pixels + by}px`;
}

/** The list that the original lives in; what is gone of the way there is left out, down to the page. */
function copyTarget(doc: CanvasDocument, { frameId, parentId, layer }: CopyItem & { kind: 'layer' }): ContainerTarget {
  const parent = parentId === null ? null : findLayerInDoc(doc, parentId);
  const frame = frameId === null ? null : findFrameInDoc(doc, frameId);
  const page = parent?.page ?? frame?.page ?? findLayerInDoc(doc, layer.id)?.page ?? findPageInDoc(doc);
  if (!page) throw new CanvasError('NOT_FOUND', 'Missing target page.');
  const inParent = parent?.layer.kind === 'frame' ? parent : null;
  const targetFrame = inParent ? inParent.frame : frame?.frame;
  const target = findTargetContainerList(doc, page.id, targetFrame?.id ?? null, inParent?.layer.id ?? null);
  if (!target) throw new CanvasError('NOT_FOUND', 'Missing target container.');
  return target;
}

/** Lets a container hold what lies freely in it. */
export function makeRelative(draft: Draft, containerId: string): string[] {
  const container = findLayerInDoc(draft.doc, containerId);
  if (container?.layer.kind !== 'frame') throw new CanvasError('NOT_FOUND', 'Missing drop container.');
  const { style } = container.layer;
  if (style?.position) return [];
  draft.add({
    kind: 'layer_prop',
    frameId: container.frame?.id ?? null,
    layerId: containerId,
    field: style ? 'style.position' : 'style',
    before: undefined,
    after: style ? 'relative' : Object.freeze({ position: 'relative' }),
  });
  draft.touch(container);
  return [containerId];
}
