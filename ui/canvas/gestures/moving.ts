import {
  type Box,
  type CanvasDocument,
  type CanvasFrame,
  findItemInDoc,
  isFrameLocation,
  type LayerLocation,
  type LayerPatch,
} from '@varnok/canvas-core/interface';
import {
  hasGround,
  type MeasuredLayer,
  measureLayer,
  middleOf,
  placeInside,
  tidy,
  wayInside,
  wayOutside,
} from '../stage/measured-box';
import { type Point, unionBounds } from '../stage/viewport';
import type { Canvas } from '../state/canvas-state';
import { documentOrder, isPositioned, movableItems } from '../state/tree-queries';
import { isInside, liesIn } from './dragged-layers';
import { blockedFrames } from './drawing';
import { DropFinder, type DropTarget } from './drop-target';
import { flowIndexes } from './flow-insertion';
import type { Gesture, PointerInput } from './pointer';
import { buildMovePatch, buildReparentPatch } from './reparent';
import { lockAxis } from './resize-box';
import { type Snap, snapCandidates, snapToGuides } from './snap-guides';
import { hasGroundsColor, textColorAt } from './text-color';

interface MovedFrame {
  readonly id: string;
  readonly frame: CanvasFrame;
  /** Where it stood on the page. */
  readonly from: Point;
}
interface MovedLayer {
  readonly id: string;
  readonly frame?: undefined;
  readonly location: LayerLocation;
  readonly measured: MeasuredLayer;
  /** Where it stood in its container. */
  readonly from: Point;
  /** As it is seen on the page. */
  readonly seen: Box;
}
type Moved = MovedFrame | MovedLayer;

const NO_SNAP: Snap = { dx: 0, dy: 0, lines: [] };

/**
 * Moves a frame or layer, and with it all that is selected when it is, too:
 * along its page or container, into another one or a place in its flow, or out
 * onto the page.
 */
export function startMove(
  canvas: Canvas,
  start: PointerInput,
  id: string,
  click: NonNullable<Gesture['click']>,
): Gesture | undefined {
  const { store, elements, overlay } = canvas;
  const { doc } = store.getState();
  if (!doc || !findItemInDoc(doc, id)) return undefined;
  let drag: ReturnType<typeof beginDrag> | undefined;
  /** How far everything is moved, in the world. */
  let way: Point = { x: 0, y: 0 };
  let drop: DropTarget | undefined;
  let isCopy = false;
  let isStaying = true;

  return {
    waits: true,
    click,
    move: (pointer) => {
      drag ??= beginDrag(canvas, start, id);
      const last = { isCopy, isStaying };
      isCopy = pointer.alt;
      const { items, box, drops } = drag;
      if (!box) return;
      way = lockAxis({ x: pointer.world.x - start.world.x, y: pointer.world.y - start.world.y }, pointer.shift);
      drop = drops?.find({ x: start.world.x + way.x, y: start.world.y + way.y }, pointer.command, isCopy);
      isStaying = items.every((item) => staysIn(item, drop));
      if (isCopy !== last.isCopy || isStaying !== last.isStaying) elements.endPreviews();
      if (isStaying) {
        const aligned = alignedWay(canvas, drag, pointer, way, isCopy);
        way = aligned.way;
        for (const item of items) {
          const { x, y } = movedBy(item, way);
          elements.preview(item.id, {
            dx: x - item.from.x,
            dy: y - item.from.y,
            opacity: item.frame ? undefined : 1,
            isCopy,
          });
        }
        overlay.mark({ guides: aligned.guides, shift: way });
        return;
      }
      for (const item of items) elements.preview(item.id, { opacity: isCopy ? 1 : 0.32 });
      overlay.mark({ drop: dropIndicator(canvas, drag, drop, way, isCopy) });
    },
    release: () => {
      const now = store.getState().doc;
      // An agent may have deleted something under the pointer.
      const items = drag?.items.filter((item) => now && findItemInDoc(now, item.id) && elements.elementOf(item.id));
      if (items?.length) dropItems(canvas, items, drop, way, isCopy);
    },
  };
}

function beginDrag(canvas: Canvas, start: PointerInput, id: string) {
  const { store, elements } = canvas;
  const { doc, selection } = store.getState();
  if (!doc) return { items: [], box: undefined, candidates: [] };
  if (!selection.includes(id)) canvas.select([id]);
  const isAlone = start.shift || !selection.includes(id);
  const items = itemsToMove(canvas, doc, isAlone ? [id] : selection, id);
  const box = unionBounds(items.flatMap((item) => elements.boxOf(item.id) ?? []));
  const layers = items.flatMap((item) => (item.frame ? [] : [item.location]));
  const context = layers.length === items.length ? layers[0]?.frame?.id : undefined;
  const candidates = snapCandidates(
    canvas,
    items.map((item) => item.id),
    context,
  );
  // Frames stay on the page, and what is moved with them goes nowhere else.
  const drops =
    layers.length === items.length ? new DropFinder(canvas, layers, blockedFrames(canvas), start.world) : undefined;
  return { items, box, candidates, drops };
}

type Drag = ReturnType<typeof beginDrag>;

/** The listed items that can be moved; beside frames only those with a place of their own, unless the pressed one has none. */
function itemsToMove(canvas: Canvas, doc: CanvasDocument, ids: readonly string[], pressed: string): Moved[] {
  const found = movableItems(doc, ids);
  const hasFrame = found.some(isFrameLocation);
  const items = found.flatMap((item): Moved[] => {
    if (isFrameLocation(item)) return [{ id: item.frame.id, frame: item.frame, from: item.frame }];
    const { id } = item.layer;
    const measured = hasFrame && !isPositioned(item) ? undefined : measureLayer(canvas, item);
    const seen = canvas.elements.boxOf(id);
    return measured && seen ? [{ id, location: item, measured, from: measured.box, seen }] : [];
  });
  const isLeftOut = found.some((item) => !isFrameLocation(item) && item.layer.id === pressed && !isPositioned(item));
  return hasFrame && isLeftOut ? itemsToMove(canvas, doc, [pressed], pressed) : inOrder(doc, items);
}

/** As they lie in the document: this is how they follow each other in a new row. */
function inOrder(doc: CanvasDocument, items: readonly Moved[]): Moved[] {
  if (items.length < 2) return [...items];
  const places = documentOrder(doc);
  return items.toSorted((a, b) => (places.get(a.id) ?? 0) - (places.get(b.id) ?? 0));
}

/** Whether an item only changes its coordinates. */
function staysIn(item: Moved, drop: DropTarget | undefined): boolean {
  if (!drop || item.frame) return true;
  const { location } = item;
  if (!isPositioned(location) || drop.kind === 'flow') return false;
  if (drop.kind === 'page') return !location.frame && !location.parent;
  return liesIn(location, drop);
}

/** The way of the pointer, put right by the guides that it meets, and so that the first item stands on whole units. */
function alignedWay({ elements, live }: Canvas, drag: Drag, pointer: PointerInput, way: Point, isCopy: boolean) {
  const { box, items, candidates } = drag;
  const [first] = items;
  if (!box || !first) return { way, guides: [] };
  const { zoom } = live.shown;
  const moved = elements.toStageRect({ ...box, x: box.x + way.x, y: box.y + way.y });
  const place = movedBy(first, way);
  const snap = pointer.command
    ? NO_SNAP
    : snapToGuides(
        moved,
        // A copy is aligned with what it is a copy of before all others.
        [...(isCopy ? [box] : []), ...candidates].map((candidate) => elements.toStageRect(candidate)),
        { isWhole: (axis, delta) => isWhole(place[axis] + delta / zoom) },
      );
  // An axis that Shift holds still stays where it is.
  const guided = {
    x: pointer.shift && way.x === 0 ? 0 : way.x + snap.dx / zoom,
    y: pointer.shift && way.y === 0 ? 0 : way.y + snap.dy / zoom,
  };
  const { x, y } = movedBy(first, guided);
  const whole = { x: Math.round(x) - first.from.x, y: Math.round(y) - first.from.y };
  return { way: first.frame ? whole : wayOutside(first.measured.inside, whole), guides: snap.lines };
}

const isWhole = (value: number) => Math.abs(value - Math.round(value)) < 0.01;

/** Where an item stands, in its container, once it is moved by a way in the world. */
function movedBy(item: Moved, way: Point): Point {
  const { x, y } = item.frame ? way : wayInside(item.measured.inside, way);
  return { x: tidy(item.from.x + x), y: tidy(item.from.y + y) };
}

function dropIndicator(
  { elements }: Canvas,
  { items }: Drag,
  drop: DropTarget | undefined,
  way: Point,
  isCopy: boolean,
) {
  const ghosts = items.flatMap((item) =>
    item.frame ? [] : elements.toStageRect({ ...item.seen, x: item.seen.x + way.x, y: item.seen.y + way.y }),
  );
  if (!drop || drop.kind === 'page') {
    return { mode: 'detach', badge: isCopy ? 'Duplicate' : 'Move to page', ghosts } as const;
  }
  const containerRing = drop.isSource ? undefined : elements.toStageRect(drop.look.box);
  if (drop.kind === 'flow') return { mode: 'reorder', ghosts, containerRing, indicator: drop.indicator } as const;
  const isFree = items.every((item) => item.frame || isPositioned(item.location));
  const [mode, badge] = isFree ? (['reparent', 'Move in'] as const) : (['detach', 'Detach'] as const);
  return { mode, badge: isCopy ? 'Duplicate' : badge, ghosts, containerRing };
}

function dropItems(canvas: Canvas, items: readonly Moved[], drop: DropTarget | undefined, way: Point, isCopy: boolean) {
  const stay = items.every((item) => staysIn(item, drop));
  if (stay && way.x === 0 && way.y === 0) return;
  const ids = items.map(({ id }) => id);
  if (isCopy && items.some(({ frame }) => frame)) {
    void canvas.duplicateItems(ids, way);
    return;
  }
  const patches = dropPatches(canvas, items, drop, way, isCopy);
  const ensureRelativeId = drop?.kind === 'free' && !stay ? drop.ensureRelativeId : undefined;
  if (isCopy) {
    const drops = patches.map(({ layerId, ...patch }) => [layerId, { patch, ensureRelativeId }]);
    void canvas.duplicateItems(ids, undefined, Object.fromEntries(drops));
    return;
  }
  const holder = ensureRelativeId ? [{ layerId: ensureRelativeId, setStyle: { position: 'relative' } }] : [];
  if (patches.length > 0) canvas.applyEdits([...holder, ...patches]);
}

/** What puts each item where it was seen last. */
function dropPatches(
  canvas: Canvas,
  items: readonly Moved[],
  drop: DropTarget | undefined,
  way: Point,
  isCopy: boolean,
): LayerPatch[] {
  const isInRow = (item: Moved) =>
    !item.frame && drop?.kind === 'flow' && liesIn(item.location, drop) && !isPositioned(item.location);
  const ids = items.map(({ id }) => id);
  const { indexes, isSame } = drop?.kind === 'flow' ? flowIndexes(drop, ids, isCopy) : { indexes: [], isSame: false };
  if (isSame && items.every(isInRow)) return [];
  return items.map((item, at): LayerPatch => {
    const { id: layerId } = item;
    if (item.frame) return { layerId, move: movedBy(item, way) };
    const { location, measured, seen } = item;
    const middle = middleOf({ ...seen, x: seen.x + way.x, y: seen.y + way.y });
    const colored = (patch: LayerPatch) => readable(canvas, item, items.slice(0, at), middle, patch);
    if (!drop || staysIn(item, drop)) return colored(buildMovePatch(measured, movedBy(item, way)));
    const isHere = drop.kind !== 'page' && liesIn(location, drop);
    if (drop.kind === 'flow') {
      const reorder = { frameId: drop.frameId, parentId: drop.parentId, index: indexes[at] ?? 0 };
      if (isInRow(item)) return { layerId, reorder };
      return colored(buildReparentPatch(measured, drop.container, reorder));
    }
    const { frameId, parentId } = drop.kind === 'page' ? { frameId: null, parentId: null } : drop;
    const reorder = isHere ? undefined : { frameId, parentId, index: drop.appendIndex + at };
    const container = drop.kind === 'page' ? undefined : drop.container;
    const place = placeInside(canvas, measured, container, middle);
    return colored(buildReparentPatch(measured, container, reorder, place));
  });
}

/**
 * A text that was written on the canvas gets a colour for what lies where it is put, unless somebody gave it one.
 * What it lies on may be its own, or be moved with it.
 */
function readable(
  canvas: Canvas,
  { location, measured, seen }: MovedLayer,
  below: readonly Moved[],
  place: Point,
  patch: LayerPatch,
): LayerPatch {
  if (!hasGroundsColor(location.layer) || hasGround(getComputedStyle(measured.element))) return patch;
  if (below.some((other) => isInside(middleOf(seen), other.frame ?? other.seen))) return patch;
  // Beyond the edge of the stage nothing can be asked for its colour.
  const { left: x, top: y } = canvas.elements.toStageRect({ ...place, width: 0, height: 0 });
  const { width = 0, height = 0 } = canvas.live.stageRect() ?? {};
  if (!isInside({ x, y }, { x: 0, y: 0, width, height })) return patch;
  return { ...patch, setTypography: { ...patch.setTypography, color: textColorAt(canvas, place) } };
}
