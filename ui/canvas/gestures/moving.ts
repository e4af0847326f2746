import {
  type Box,
  findFrameInDoc,
  findItemInDoc,
  findLayerInDoc,
  getLayerNumericBounds,
  isFrameLocation,
  type LayerLocation,
  type LayerPatch,
} from '@varnok/canvas-core/interface';
import { localRect } from '../stage/stage-elements';
import { isLayerLocked, isPositioned } from '../stage/tree-queries';
import { type Point, unionBounds } from '../stage/viewport';
import type { Canvas, CanvasParts } from '../state/canvas-state';
import { blockedFrames } from './drawing';
import { type DropTarget, dropFinder } from './drop-target';
import type { Gesture, PointerInput } from './pointer';
import { buildReparentPatch } from './reparent';
import { lockAxis } from './resize-box';
import { type Snap, snapCandidates, snapToGuides } from './snap-guides';

/** An item whose place has two coordinates of its own. */
interface MovedItem {
  readonly id: string;
  readonly isFrame: boolean;
  readonly from: Point;
}

const NO_SNAP: Snap = { dx: 0, dy: 0, lines: [] };
/** Other ways of placing a layer would fight with its coordinates. */
const NO_SIDES = { left: null, top: null, right: null, bottom: null, inset: null };

/** Way of the pointer in the world, put right by the guides that it meets. */
function alignedWay(canvas: Canvas, start: PointerInput, pointer: PointerInput, box: Box, candidates: readonly Box[]) {
  const { elements, live } = canvas;
  const { zoom } = live.shown;
  const way = lockAxis({ x: pointer.world.x - start.world.x, y: pointer.world.y - start.world.y }, pointer.shift);
  const moved = elements.toStageRect({ ...box, x: box.x + way.x, y: box.y + way.y });
  const snap = pointer.command
    ? NO_SNAP
    : snapToGuides(
        moved,
        candidates.map((candidate) => elements.toStageRect(candidate)),
      );
  // An axis that Shift holds still stays where it is.
  const x = pointer.shift && way.x === 0 ? 0 : way.x + snap.dx / zoom;
  const y = pointer.shift && way.y === 0 ? 0 : way.y + snap.dy / zoom;
  return { way: { x, y }, guides: snap.lines };
}

/** Moves frames, and layers that have a place of their own, together. */
function moveItems(
  canvas: Canvas,
  start: PointerInput,
  items: readonly MovedItem[],
  box: Box,
  others: readonly string[],
) {
  const { elements, overlay } = canvas;
  const [first] = items;
  const context = first && !first.isFrame ? frameOf(canvas, first.id) : undefined;
  const candidates = snapCandidates(canvas, others, context);
  let moved: Point = { x: 0, y: 0 };
  let isCopy = false;
  return {
    waits: true,
    move: (pointer) => {
      isCopy = pointer.alt;
      const { way, guides } = alignedWay(canvas, start, pointer, box, candidates);
      // Frames and layers come to stand on whole units, as the first of them does.
      const { x, y } = first?.from ?? { x: 0, y: 0 };
      moved = { x: Math.round(x + way.x) - x, y: Math.round(y + way.y) - y };
      for (const { id } of items) elements.preview(id, { dx: moved.x, dy: moved.y });
      overlay.mark({ guides, shift: moved });
    },
    release: () => {
      if (moved.x === 0 && moved.y === 0) return;
      const ids = items.map(({ id }) => id);
      if (isCopy) void canvas.duplicateItems(ids, moved);
      else canvas.applyEdits(items.map((item) => movePatch(item, moved)));
    },
  } satisfies Gesture;
}

function movePatch({ id, isFrame, from }: MovedItem, by: Point): LayerPatch {
  const [x, y] = [from.x + by.x, from.y + by.y];
  return isFrame ? { layerId: id, move: { x, y } } : { layerId: id, setStyle: { x, y, ...NO_SIDES } };
}

function frameOf({ store }: CanvasParts, id: string): string | undefined {
  const { doc } = store.getState();
  return (doc && findLayerInDoc(doc, id)?.frame?.id) ?? undefined;
}

export function startFrameMove(canvas: Canvas, start: PointerInput, frameId: string): Gesture | undefined {
  const { doc } = canvas.store.getState();
  const frame = doc && findFrameInDoc(doc, frameId)?.frame;
  if (!frame) return undefined;
  return {
    ...moveItems(canvas, start, [{ id: frameId, isFrame: true, from: { x: frame.x, y: frame.y } }], frame, [frameId]),
    click: ({ alt, shift }) => {
      if (alt && shift) canvas.addSelectionToComposer(frameId);
      else if (!shift) canvas.select([frameId]);
    },
  };
}

/** All selected items at once; nothing when fewer than two of them can be moved. */
export function startMultiMove(
  canvas: Canvas,
  start: PointerInput,
  click: NonNullable<Gesture['click']>,
): Gesture | undefined {
  const { store, elements } = canvas;
  const { doc, selection } = store.getState();
  if (!doc || selection.length < 2) return undefined;
  const selected = selection.flatMap((id) => {
    const item = isLayerLocked(doc, id) ? null : findItemInDoc(doc, id);
    return item ? [{ id, item }] : [];
  });
  const items = selected.flatMap(({ id, item }): MovedItem[] => {
    if (isFrameLocation(item)) return [{ id, isFrame: true, from: { x: item.frame.x, y: item.frame.y } }];
    return isPositioned(item) ? [{ id, isFrame: false, from: localPlace(canvas, item) }] : [];
  });
  const union = unionBounds(selected.flatMap(({ id }) => elements.boxOf(id) ?? []));
  if (items.length < 2 || !union) return undefined;
  return { ...moveItems(canvas, start, items, union, selection), click };
}

/** A layer's coordinates in its container, measured where it has none. */
export function localPlace({ elements, live }: CanvasParts, location: LayerLocation): Point {
  const { frame, parent, layer } = location;
  const estimate = getLayerNumericBounds(layer);
  const element = elements.layerElement(layer.id);
  const container = parent ? elements.layerElement(parent.layer.id) : frame && elements.frameContent(frame.id);
  if (!element || !container) return { x: estimate.x, y: estimate.y };
  const { x, y } = localRect(element, container, live.shown.zoom);
  return { x, y };
}

/** Moves one layer: within its container, into another one or a place in its flow, or out onto the page. */
export function startLayerMove(
  canvas: Canvas,
  start: PointerInput,
  layerId: string,
  click: NonNullable<Gesture['click']>,
): Gesture | undefined {
  const { store, elements, overlay } = canvas;
  const location = () => {
    const { doc } = store.getState();
    return doc && findLayerInDoc(doc, layerId);
  };
  const source = location();
  if (!source) return undefined;
  const isFree = isPositioned(source);
  const isOnPage = !source.frame && !source.parent;
  const from = localPlace(canvas, source);
  let box: Box | undefined;
  let candidates: Box[] = [];
  let findDrop: ReturnType<typeof dropFinder> | undefined;
  let drop: DropTarget | undefined;
  let place = from;
  let isCopy = false;

  /** Whether a free layer only changes its coordinates. */
  const staysIn = (target: DropTarget) => {
    if (!isFree) return false;
    if (target.kind === 'page') return isOnPage;
    return target.kind === 'free' && target.isSource;
  };
  const begin = () => {
    box = elements.boxOf(layerId);
    candidates = isFree ? snapCandidates(canvas, [layerId], source.frame?.id) : [];
    findDrop = dropFinder(canvas, source, blockedFrames(canvas));
    if (!store.getState().selection.includes(layerId)) canvas.select([layerId]);
  };

  return {
    waits: true,
    click,
    move: (pointer) => {
      if (!findDrop) begin();
      if (!box || !findDrop) return;
      isCopy = pointer.alt;
      const way = lockAxis({ x: pointer.world.x - start.world.x, y: pointer.world.y - start.world.y }, pointer.shift);
      const pointed = { x: start.world.x + way.x, y: start.world.y + way.y };
      drop = findDrop(pointed, pointer.command);
      if (staysIn(drop)) {
        const aligned = alignedWay(canvas, start, pointer, box, candidates);
        place = { x: Math.round(from.x + aligned.way.x), y: Math.round(from.y + aligned.way.y) };
        const shift = { x: place.x - from.x, y: place.y - from.y };
        elements.preview(layerId, { dx: shift.x, dy: shift.y, opacity: 1 });
        overlay.mark({ guides: aligned.guides, shift });
        return;
      }
      elements.preview(layerId, { opacity: 0.32 });
      const ghostBox = { ...box, x: box.x + way.x, y: box.y + way.y };
      const ghost = elements.toStageRect(ghostBox);
      const ring = drop.kind === 'page' || drop.isSource ? undefined : elements.toStageRect(drop.containerBox);
      if (drop.kind === 'flow') {
        overlay.mark({ drop: { layerId, mode: 'reorder', ghost, containerRing: ring, indicator: drop.indicator } });
        return;
      }
      const copy = isCopy ? 'Duplicate' : undefined;
      if (drop.kind === 'page') {
        place = { x: Math.round(ghostBox.x), y: Math.round(ghostBox.y) };
        overlay.mark({ drop: { layerId, mode: 'detach', badge: copy ?? 'Move to page', ghost } });
        return;
      }
      const border = getComputedStyle(drop.container);
      place = {
        x: Math.round(ghostBox.x - drop.containerBox.x - (Number.parseFloat(border.borderLeftWidth) || 0)),
        y: Math.round(ghostBox.y - drop.containerBox.y - (Number.parseFloat(border.borderTopWidth) || 0)),
      };
      const [mode, badge] = isFree ? (['reparent', 'Move in'] as const) : (['detach', 'Detach'] as const);
      overlay.mark({ drop: { layerId, mode, badge: copy ?? badge, ghost, containerRing: ring } });
    },
    release: () => {
      const element = elements.layerElement(layerId);
      // An agent may have deleted the layer under the pointer.
      if (!drop || !element || !location()) return;
      if (staysIn(drop)) {
        const offset = { x: place.x - from.x, y: place.y - from.y };
        if (offset.x === 0 && offset.y === 0) return;
        if (isCopy) void canvas.duplicateItems([layerId], offset);
        else canvas.applyEdits([{ layerId, setStyle: { ...place, ...NO_SIDES } }]);
        return;
      }
      const patch = dropPatch(canvas, source, element, drop, place, isCopy);
      const ensureRelativeId = drop.kind === 'free' ? drop.ensureRelativeId : undefined;
      if (!patch) return;
      if (isCopy) {
        const { layerId: _layerId, ...change } = patch;
        void canvas.duplicateItems([layerId], undefined, {
          patch: change,
          ...(ensureRelativeId && { ensureRelativeId }),
        });
        return;
      }
      const holder: LayerPatch[] = ensureRelativeId
        ? [{ layerId: ensureRelativeId, setStyle: { position: 'relative' } }]
        : [];
      canvas.applyEdits([...holder, patch]);
    },
  };
}

function dropPatch(
  { live }: Canvas,
  source: LayerLocation,
  element: Element,
  drop: DropTarget,
  place: Point,
  isCopy: boolean,
): LayerPatch | undefined {
  const { layer, index } = source;
  const { zoom } = live.shown;
  if (drop.kind === 'flow') {
    const reorder = { frameId: drop.frameId, parentId: drop.parentId, index: drop.index };
    const staysInFlow = drop.isSource && !isPositioned(source);
    if (!staysInFlow) return buildReparentPatch(layer, element, drop.container, zoom, reorder);
    return !isCopy && drop.index === index ? undefined : { layerId: layer.id, reorder };
  }
  const to = drop.kind === 'page' ? { frameId: null, parentId: null } : drop;
  const isElsewhere = to.frameId !== (source.frame?.id ?? null) || to.parentId !== (source.parent?.layer.id ?? null);
  const reorder = isElsewhere ? { frameId: to.frameId, parentId: to.parentId, index: drop.appendIndex } : undefined;
  return buildReparentPatch(layer, element, drop.kind === 'page' ? undefined : drop.container, zoom, reorder, place);
}
