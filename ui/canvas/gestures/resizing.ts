import {
  type Box,
  findFrameInDoc,
  findItemInDoc,
  findLayerInDoc,
  isFrameLocation,
  type LayerLocation,
  type LayerNode,
  type LayerPatch,
} from '@varnok/canvas-core/interface';
import { redrawLayer } from '../stage/layer';
import type { ResizeHandle } from '../stage/overlay';
import { isLayerLocked, isPositioned } from '../stage/tree-queries';
import { type Point, unionBounds } from '../stage/viewport';
import type { Canvas } from '../state/canvas-state';
import { localPlace } from './moving';
import type { Gesture, PointerInput } from './pointer';
import {
  LEAST_FRAME,
  LEAST_LAYER,
  LEAST_UNION,
  lineGeometry,
  resolveResize,
  scaleItemInUnion,
  snapAngle45,
  type UnionItem,
} from './resize-box';
import { snapCandidates, snapToGuides } from './snap-guides';

/** Starts at a handle of the box around what is selected. */
export function startResize(canvas: Canvas, start: PointerInput, handle: ResizeHandle): Gesture | undefined {
  const { doc, selection } = canvas.store.getState();
  const [id] = selection;
  if (!doc || id === undefined) return undefined;
  if (selection.length > 1) return startUnionResize(canvas, start, handle);
  const item = isLayerLocked(doc, id) ? null : findItemInDoc(doc, id);
  if (!item) return undefined;
  return isFrameLocation(item)
    ? startFrameResize(canvas, start, handle, id)
    : startLayerResize(canvas, start, handle, item);
}

/** Follows a dragged handle whose edges find those of other items. */
function handleWay(canvas: Canvas, start: PointerInput, handle: ResizeHandle, id: string, frameId?: string) {
  const { elements, overlay, live } = canvas;
  const box = elements.boxOf(id);
  const candidates = snapCandidates(canvas, [id], frameId);
  return (pointer: PointerInput): Point => {
    const way = { x: pointer.world.x - start.world.x, y: pointer.world.y - start.world.y };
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
    const { dx, dy, lines } = snapToGuides(moving, others, undefined, handle);
    overlay.mark({ guides: lines });
    const { zoom } = live.shown;
    return { x: way.x + dx / zoom, y: way.y + dy / zoom };
  };
}

/** Boxes follow at once; a layer's neighbours in its row may move too. */
function measureAgain({ elements, overlay }: Canvas) {
  elements.forgetBoxes();
  overlay.update();
}

function startFrameResize(
  canvas: Canvas,
  start: PointerInput,
  handle: ResizeHandle,
  frameId: string,
): Gesture | undefined {
  const { doc } = canvas.store.getState();
  const frame = doc && findFrameInDoc(doc, frameId)?.frame;
  if (!frame) return undefined;
  const { x, y, width, height } = frame;
  const box = { x, y, width, height };
  const wayOf = handleWay(canvas, start, handle, frameId);
  let next: Box = box;
  let takesChildren = false;
  return {
    move: (pointer) => {
      const way = wayOf(pointer);
      const { shift, alt } = pointer;
      takesChildren = pointer.command;
      next = resolveResize({ handle, box, dx: way.x, dy: way.y, least: LEAST_FRAME, shift, alt, positioned: true });
      const size = { width: next.width, height: next.height };
      canvas.elements.preview(frameId, { dx: next.x - x, dy: next.y - y, ...size });
      measureAgain(canvas);
    },
    release: () => {
      if (isSameBox(next, box)) return;
      const [dx, dy] = [x - next.x, y - next.y];
      const moved = dx !== 0 || dy !== 0;
      canvas.applyEdits([
        { layerId: frameId, move: { x: next.x, y: next.y }, resize: { width: next.width, height: next.height } },
        // What has a place of its own keeps it on the page.
        ...(moved && !takesChildren ? frame.children.flatMap((child) => movedBack(child, dx, dy)) : []),
      ]);
    },
  };
}

function movedBack({ id, style }: LayerNode, dx: number, dy: number): LayerPatch[] {
  if (style?.position !== 'absolute' || typeof style.x !== 'number' || typeof style.y !== 'number') return [];
  return [{ layerId: id, move: { x: Math.round(style.x + dx), y: Math.round(style.y + dy) } }];
}

function startLayerResize(
  canvas: Canvas,
  start: PointerInput,
  handle: ResizeHandle,
  location: LayerLocation,
): Gesture | undefined {
  const { layer, frame } = location;
  const drawn = canvas.elements.boxOf(layer.id);
  if (!drawn) return undefined;
  const positioned = isPositioned(location);
  const least = LEAST_LAYER;
  const box = {
    ...localPlace(canvas, location),
    width: Math.max(least, Math.round(drawn.width)),
    height: Math.max(least, Math.round(drawn.height)),
  };
  const isIcon = layer.kind === 'icon';
  const wayOf = handleWay(canvas, start, handle, layer.id, frame?.id);
  let next: Box = box;
  return {
    move: (pointer) => {
      const way = wayOf(pointer);
      const shift = pointer.shift || isIcon;
      next = resolveResize({ handle, box, dx: way.x, dy: way.y, least, shift, alt: pointer.alt, positioned });
      const size = isIcon ? { width: iconSize(next), height: iconSize(next) } : next;
      const { width, height } = size;
      canvas.elements.preview(layer.id, { dx: next.x - box.x, dy: next.y - box.y, width, height });
      measureAgain(canvas);
    },
    release: () => {
      if (isSameBox(next, box)) return;
      canvas.applyEdits([sizePatch(layer, box, next, positioned, handle)]);
    },
  };
}

const iconSize = ({ width, height }: Pick<Box, 'width' | 'height'>) =>
  Math.max(LEAST_LAYER, Math.round((width + height) / 2));

function sizePatch(layer: LayerNode, from: Box, to: Box, positioned: boolean, handle?: ResizeHandle): LayerPatch {
  const { x, y, width, height } = to;
  const isMoved = positioned && (x !== from.x || y !== from.y);
  const patch = { layerId: layer.id, ...(isMoved && { move: { x, y } }) };
  if (layer.kind === 'icon') return { ...patch, setIcon: { size: iconSize(to) } };
  if (layer.kind !== 'text' || !handle) return { ...patch, resize: { width, height } };
  const isTaller = handle !== 'l' && handle !== 'r' && height !== from.height;
  return {
    ...patch,
    resize: isTaller ? { width, height } : { width },
    // Its lines would not follow the new width.
    ...(layer.typography?.whiteSpace === 'pre' && { setTypography: { whiteSpace: 'pre-wrap' } }),
  };
}

interface ResizedItem extends UnionItem {
  readonly id: string;
  readonly positioned: boolean;
  /** Absent for frames. */
  readonly layer: LayerNode | undefined;
}

/** Scales everything selected with the box around it. */
function startUnionResize(canvas: Canvas, start: PointerInput, handle: ResizeHandle): Gesture | undefined {
  const { store, elements } = canvas;
  const { doc, selection } = store.getState();
  if (!doc) return undefined;
  const items = selection.flatMap((id): ResizedItem[] => {
    const item = isLayerLocked(doc, id) ? null : findItemInDoc(doc, id);
    const box = elements.boxOf(id);
    if (!item || !box) return [];
    if (isFrameLocation(item)) {
      return [{ id, isFrame: true, layer: undefined, positioned: true, box: item.frame, parent: { x: 0, y: 0 } }];
    }
    const place = localPlace(canvas, item);
    const size = { width: Math.max(LEAST_LAYER, box.width), height: Math.max(LEAST_LAYER, box.height) };
    return [
      {
        id,
        isFrame: false,
        layer: item.layer,
        positioned: isPositioned(item),
        box: { x: box.x, y: box.y, width: Math.round(size.width), height: Math.round(size.height) },
        parent: { x: box.x - place.x, y: box.y - place.y },
      },
    ];
  });
  const union = unionBounds(selection.flatMap((id) => elements.boxOf(id) ?? []));
  if (items.length === 0 || !union) return undefined;
  let next: Box = union;
  const scaled = (item: ResizedItem) => scaleItemInUnion(item, union, next);
  return {
    move: (pointer) => {
      const { world, shift, alt } = pointer;
      const [dx, dy] = [world.x - start.world.x, world.y - start.world.y];
      next = resolveResize({ handle, box: union, dx, dy, least: LEAST_UNION, shift, alt, positioned: true });
      for (const item of items) {
        const { x, y, width, height } = scaled(item);
        const size = item.layer?.kind === 'icon' ? iconSize({ width, height }) : undefined;
        elements.preview(item.id, {
          dx: item.positioned ? x + item.parent.x - item.box.x : 0,
          dy: item.positioned ? y + item.parent.y - item.box.y : 0,
          width: size ?? width,
          height: size ?? height,
        });
      }
      measureAgain(canvas);
    },
    release: () => {
      const hasChanged =
        Math.abs(next.width / union.width - 1) > 0.001 ||
        Math.abs(next.height / union.height - 1) > 0.001 ||
        next.x !== union.x ||
        next.y !== union.y;
      if (!hasChanged || next === union) return;
      canvas.applyEdits(
        items.map((item): LayerPatch => {
          const { x, y, width, height } = scaled(item);
          if (!item.layer) return { layerId: item.id, move: { x, y }, resize: { width, height } };
          const move = item.positioned && { move: { x, y } };
          if (item.layer.kind === 'icon') {
            return { layerId: item.id, ...move, setIcon: { size: iconSize({ width, height }) } };
          }
          return { layerId: item.id, ...move, resize: { width, height } };
        }),
      );
    },
  };
}

/** Drags one end of a line; the other stays. */
export function startLineEnd(canvas: Canvas, start: PointerInput, end: 'p1' | 'p2'): Gesture | undefined {
  const { store, elements, overlay } = canvas;
  const { doc, selection } = store.getState();
  const [id = ''] = selection;
  const location = doc && !isLayerLocked(doc, id) ? findLayerInDoc(doc, id) : null;
  const drawn = elements.boxOf(id);
  if (!location || !drawn || location.layer.kind !== 'shape') return undefined;
  const { layer } = location;
  const place = localPlace(canvas, location);
  const line = layer.line ?? { x1: 0, y1: 0.5, x2: 1, y2: 0.5 };
  const at = (x: number, y: number): Point => ({ x: place.x + x * drawn.width, y: place.y + y * drawn.height });
  const ends = { p1: at(line.x1, line.y1), p2: at(line.x2, line.y2) };
  const fixed = end === 'p1' ? ends.p2 : ends.p1;
  /** From the page to the layer's container. */
  const origin = { x: drawn.x - place.x, y: drawn.y - place.y };
  let next: ReturnType<typeof lineGeometry> | undefined;
  return {
    move: ({ world, shift }) => {
      if (!next && Math.hypot(world.x - start.world.x, world.y - start.world.y) === 0) return;
      const dragged = snapAngle45(fixed, { x: world.x - origin.x, y: world.y - origin.y }, shift);
      next = end === 'p1' ? lineGeometry(dragged, fixed) : lineGeometry(fixed, dragged);
      const { x, y, width, height } = next;
      elements.preview(id, { dx: x - place.x, dy: y - place.y, width, height });
      const drawing = elements.layerElement(id)?.querySelector('line');
      for (const [name, share] of Object.entries(next.line)) drawing?.setAttribute(name, String(share * 100));
      elements.forgetBoxes();
      overlay.mark({ line: next.line });
    },
    // Its drawing was changed too, not only its style.
    end: () => redrawLayer(id, canvas.drawing),
    release: () => {
      if (!next) return;
      const { x, y, width, height, line: setLine } = next;
      canvas.applyEdits([{ layerId: id, move: { x, y }, resize: { width, height }, setLine }]);
    },
  };
}

function isSameBox(a: Box, b: Box): boolean {
  return a.x === b.x && a.y === b.y && a.width === b.width && a.height === b.height;
}
