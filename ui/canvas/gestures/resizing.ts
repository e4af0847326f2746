import {
  type Box,
  type CanvasFrame,
  findItemInDoc,
  isFrameLocation,
  type LayerLocation,
  type LayerNode,
  type LayerPatch,
} from '@varnok/canvas-core/interface';
import {
  type MeasuredLayer,
  measureLayer,
  middleOf,
  placeOfMiddle,
  wayInside,
  wayOutside,
} from '../stage/measured-box';
import type { ResizeHandle } from '../stage/overlay';
import { type Point, unionBounds } from '../stage/viewport';
import type { Canvas } from '../state/canvas-state';
import { isLayerLocked, isPositioned, movableItems } from '../state/tree-queries';
import type { Gesture, PointerInput } from './pointer';
import { LEAST_FRAME, LEAST_LAYER, LEAST_UNION, resolveResize } from './resize-box';
import {
  changedSides,
  groupContents,
  type HeldSize,
  heldSize,
  iconSize,
  previewScaled,
  restyled,
  scalable,
  scaledPatches,
  sizeAlone,
} from './scaling';
import { limitsOf } from './size-limits';
import { snapCandidates, snapToGuides } from './snap-guides';
import { startWholeResize } from './whole-resizing';

/** How far a handle is dragged. */
type WayOf = (pointer: PointerInput) => Point;

/** Starts at a handle of the box around what is selected. */
export function startResize(canvas: Canvas, start: PointerInput, handle: ResizeHandle): Gesture | undefined {
  const gesture = resizeSelection(canvas, start, handle);
  if (!gesture) return undefined;
  return {
    ...gesture,
    move: (pointer) => {
      gesture.move(pointer);
      // Boxes follow at once; a layer's neighbours in its row may move too.
      canvas.elements.forgetBoxes();
      canvas.overlay.update();
    },
  };
}

function resizeSelection(canvas: Canvas, start: PointerInput, handle: ResizeHandle): Gesture | undefined {
  const { doc, selection } = canvas.store.getState();
  const [id] = selection;
  if (!doc || id === undefined) return undefined;
  if (selection.length > 1) {
    const wayOf = wayFrom(start);
    return wholeByShift(canvas, handle, wayOf, startUnionResize(canvas, handle, wayOf));
  }
  const item = isLayerLocked(doc, id) ? null : findItemInDoc(doc, id);
  if (!item) return undefined;
  if (isFrameLocation(item)) {
    return startFrameResize(canvas, handle, wayToEdges(canvas, start, handle, id), item.frame);
  }
  const wayOf = wayToEdges(canvas, start, handle, id, item.frame?.id);
  const gesture = startLayerResize(canvas, handle, wayOf, item);
  const isGroup = item.layer.kind === 'frame' && item.layer.children.length > 0;
  return isGroup ? wholeByShift(canvas, handle, wayOf, gesture) : gesture;
}

/** With Shift at a corner one wants the same, larger or smaller. The key may be pressed and let go on the way. */
function wholeByShift(
  canvas: Canvas,
  handle: ResizeHandle,
  wayOf: WayOf,
  free: Gesture | undefined,
): Gesture | undefined {
  if (!free) return undefined;
  const whole = handle.length === 2 ? startWholeResize(canvas, handle, wayOf) : undefined;
  let current = free;
  return {
    move: (pointer) => {
      // Not everything that was shown a moment ago changes with this size, too.
      canvas.elements.endPreviews();
      const next = (pointer.shift && whole) || free;
      if (next !== current) current.end?.();
      current = next;
      next.move(pointer);
    },
    end: () => current.end?.(),
    release: (pointer) => current.release(pointer),
  };
}

const wayFrom =
  (start: PointerInput): WayOf =>
  ({ world }) => ({ x: world.x - start.world.x, y: world.y - start.world.y });

/** The same for a handle whose edges find those of other items. */
function wayToEdges(canvas: Canvas, start: PointerInput, handle: ResizeHandle, id: string, frameId?: string): WayOf {
  const { elements, overlay, live } = canvas;
  const box = elements.boxOf(id);
  const candidates = snapCandidates(canvas, [id], frameId);
  return (pointer) => {
    const way = wayFrom(start)(pointer);
    if (pointer.command || !box) {
      overlay.mark({});
      return way;
    }
    const { x, y, width, height } = box;
    const moving = elements.toStageRect({
      x: handle.includes('l') ? x + way.x : x,
      y: handle.includes('t') ? y + way.y : y,
      width: handle.includes('r') ? width + way.x : handle.includes('l') ? width - way.x : width,
      height: handle.includes('b') ? height + way.y : handle.includes('t') ? height - way.y : height,
    });
    const others = candidates.map((candidate) => elements.toStageRect(candidate));
    const { dx, dy, lines } = snapToGuides(moving, others, { handle });
    overlay.mark({ guides: lines });
    const { zoom } = live.shown;
    return { x: way.x + dx / zoom, y: way.y + dy / zoom };
  };
}

function startFrameResize(canvas: Canvas, handle: ResizeHandle, wayOf: WayOf, frame: CanvasFrame): Gesture {
  const { id, x, y, width, height } = frame;
  const box = { x, y, width, height };
  let next: Box = box;
  let takesChildren = false;
  return {
    move: (pointer) => {
      const way = wayOf(pointer);
      const { shift, alt } = pointer;
      takesChildren = pointer.command;
      next = resolveResize({ handle, box, dx: way.x, dy: way.y, least: LEAST_FRAME, shift, alt, positioned: true });
      const size = { width: next.width, height: next.height };
      canvas.elements.preview(id, { dx: next.x - x, dy: next.y - y, ...size });
      const [dx, dy] = takesChildren ? [0, 0] : [x - next.x, y - next.y];
      for (const { layerId } of frame.children.flatMap((child) => movedBack(child, dx, dy))) {
        canvas.elements.preview(layerId, { dx, dy });
      }
    },
    release: () => {
      if (isSameBox(next, box)) return;
      const [dx, dy] = [x - next.x, y - next.y];
      const moved = dx !== 0 || dy !== 0;
      canvas.applyEdits([
        { layerId: id, move: { x: next.x, y: next.y }, resize: { width: next.width, height: next.height } },
        // What has a place of its own keeps it on the page, unless it is locked.
        ...(moved && !takesChildren ? frame.children.flatMap((child) => movedBack(child, dx, dy)) : []),
      ]);
    },
  };
}

function movedBack({ id, locked, style }: LayerNode, dx: number, dy: number): LayerPatch[] {
  if (locked || style?.position !== 'absolute' || typeof style.x !== 'number' || typeof style.y !== 'number') return [];
  return [{ layerId: id, move: { x: Math.round(style.x + dx), y: Math.round(style.y + dy) } }];
}

function startLayerResize(
  canvas: Canvas,
  pressed: ResizeHandle,
  wayOf: WayOf,
  location: LayerLocation,
): Gesture | undefined {
  const { layer } = location;
  const measured = measureLayer(canvas, location);
  const seen = canvas.elements.boxOf(layer.id);
  if (!measured || !seen) return undefined;
  const positioned = isPositioned(location);
  const least = LEAST_LAYER;
  const box = {
    ...measured.box,
    width: Math.max(least, Math.round(measured.box.width)),
    height: Math.max(least, Math.round(measured.box.height)),
  };
  const isIcon = layer.kind === 'icon';
  // Its own sides, which may stand otherwise than those of the box around it.
  const turn = measured.inside.multiply(measured.own);
  const handle = handleAlong(turn, pressed);
  const held = positioned ? heldSize(measured) : undefined;
  const limits = limitsOf(isIcon ? undefined : measured.element);
  const contents = groupContents(canvas, measured);
  let next: Box = box;
  return {
    move: (pointer) => {
      const { x: dx, y: dy } = wayAlong(turn, pressed, handle, wayOf(pointer));
      const shift = pointer.shift || isIcon;
      const resized = resolveResize({ handle, box, dx, dy, least, shift, alt: pointer.alt, positioned });
      const wanted = isIcon && positioned ? iconBox(resized, handle, pointer.alt) : resized;
      next = positioned ? { ...wanted, ...placeOfResized(measured, middleOf(seen), box, wanted) } : wanted;
      const size = isIcon ? { width: iconSize(next), height: iconSize(next) } : changedSides(box, next, held);
      const place = held && measured.box;
      canvas.elements.preview(layer.id, {
        dx: next.x - box.x,
        dy: next.y - box.y,
        ...size,
        place,
        freed: limits(size),
      });
      previewScaled(canvas, contents, sizeAlone(box), sizeAlone(next));
    },
    release: () => {
      if (isSameBox(next, box)) return;
      const style = restyled(limits(changedSides(box, next, held)), held && next);
      canvas.applyEdits([
        { ...sizePatch(layer, box, next, positioned, held), ...style },
        ...scaledPatches(contents, sizeAlone(box), sizeAlone(next)),
      ]);
    },
  };
}

/** The handle of a layer's own that points most nearly to where the pressed one does. */
function handleAlong(turn: DOMMatrix, pressed: ResizeHandle): ResizeHandle {
  const towards = (first: string, last: string) => (pressed.includes(first) ? -1 : pressed.includes(last) ? 1 : 0);
  const { x, y } = wayInside(turn, { x: towards('l', 'r'), y: towards('t', 'b') });
  const isCorner = pressed.length === 2;
  const isAcross = Math.abs(x) >= Math.abs(y);
  const down = isCorner || !isAcross ? (y < 0 ? 't' : 'b') : '';
  const across = isCorner || isAcross ? (x < 0 ? 'l' : 'r') : '';
  return `${down}${across}` as ResizeHandle;
}

/** How far the layer's own handle goes for the pressed one to stay under the pointer. */
function wayAlong(turn: DOMMatrix, pressed: ResizeHandle, own: ResizeHandle, way: Point): Point {
  if (pressed.length === 2) return wayInside(turn, way);
  const isAcross = own === 'l' || own === 'r';
  const side = wayOutside(turn, isAcross ? { x: 1, y: 0 } : { x: 0, y: 1 });
  const length = pressed === 'l' || pressed === 'r' ? way.x / side.x : way.y / side.y;
  return isAcross ? { x: length, y: 0 } : { x: 0, y: length };
}

/** What isn't dragged stays where it is seen, though a turned or centred layer is drawn about its middle. */
function placeOfResized(measured: MeasuredLayer, middle: Point, from: Box, to: Box): Point {
  const [before, after] = [middleOf(from), middleOf(to)];
  const way = wayOutside(measured.inside.multiply(measured.own), { x: after.x - before.x, y: after.y - before.y });
  const size = {
    width: measured.size.width + to.width - measured.box.width,
    height: measured.size.height + to.height - measured.box.height,
  };
  const { x, y } = placeOfMiddle(measured, { x: middle.x + way.x, y: middle.y + way.y }, size);
  // Rounded only when it has moved: a handle changes the side that it belongs to.
  const whole = (now: number, was: number) => (Math.abs(now - was) < 0.51 ? was : Math.round(now));
  return { x: whole(x, from.x), y: whole(y, from.y) };
}

/** An icon is square, and stays where it isn't pulled. */
function iconBox(to: Box, handle: ResizeHandle, isFromCentre: boolean): Box {
  const side = iconSize(to);
  const startOf = (start: number, length: number, isPulled: boolean) =>
    start + (isFromCentre ? (length - side) / 2 : isPulled ? length - side : 0);
  return {
    x: startOf(to.x, to.width, handle.includes('l')),
    y: startOf(to.y, to.height, handle.includes('t')),
    width: side,
    height: side,
  };
}

function sizePatch(layer: LayerNode, from: Box, to: Box, positioned: boolean, held?: HeldSize): LayerPatch {
  const { x, y } = to;
  const isMoved = positioned && (x !== from.x || y !== from.y);
  const patch = {
    layerId: layer.id,
    ...(!held && isMoved && { move: { x, y } }),
  };
  if (layer.kind === 'icon') return { ...patch, setIcon: { size: iconSize(to) } };
  const resize = changedSides(from, to, held);
  // Its lines would not follow the new width.
  const wraps =
    layer.kind === 'text' &&
    resize.width !== undefined &&
    /^(?:pre|nowrap)$/.test(String(layer.typography?.whiteSpace));
  return { ...patch, resize, ...(wraps && { setTypography: { whiteSpace: 'pre-wrap' } }) };
}

/** Scales everything selected with the box around it. */
function startUnionResize(canvas: Canvas, handle: ResizeHandle, wayOf: WayOf): Gesture | undefined {
  const { store, elements } = canvas;
  const { doc, selection } = store.getState();
  if (!doc) return undefined;
  const items = movableItems(doc, selection).flatMap((item) => scalable(canvas, item) ?? []);
  const union = unionBounds(selection.flatMap((id) => elements.boxOf(id) ?? []));
  if (items.length === 0 || !union) return undefined;
  let next: Box = union;
  return {
    move: (pointer) => {
      const { shift, alt } = pointer;
      const { x: dx, y: dy } = wayOf(pointer);
      next = resolveResize({ handle, box: union, dx, dy, least: LEAST_UNION, shift, alt, positioned: true });
      previewScaled(canvas, items, union, next);
    },
    release: () => {
      const hasChanged =
        Math.abs(next.width / union.width - 1) > 0.001 ||
        Math.abs(next.height / union.height - 1) > 0.001 ||
        next.x !== union.x ||
        next.y !== union.y;
      if (hasChanged) canvas.applyEdits(scaledPatches(items, union, next));
    },
  };
}

function isSameBox(a: Box, b: Box): boolean {
  return a.x === b.x && a.y === b.y && a.width === b.width && a.height === b.height;
}
