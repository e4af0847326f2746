import {
  findFrameInDoc,
  findItemInDoc,
  getPageItems,
  isFrameLocation,
  type ShapeLayerNode,
} from '@varnok/canvas-core/interface';
import type { DrawPreview } from '../stage/overlay';
import type { Point } from '../stage/viewport';
import type { Canvas } from '../state/canvas-state';
import { isLayerHidden, isLayerLocked } from '../state/tree-queries';
import type { Gesture, PointerInput } from './pointer';
import { drawBox, LEAST_FRAME, LEAST_LAYER, lineGeometry, snapAngle45 } from './resize-box';
import { pickTextColor } from './text-color';

/** Below this many world units a drawn box or line counts as a click. */
const CLICK = 4;
const NEW_FRAME = { width: 360, height: 240 };
const NEW_SHAPE = { rect: { width: 120, height: 80 }, ellipse: { width: 100, height: 100 } };
const NEW_LINE = 120;
/** Pixels on screen beside a frame; from there inwards one means to begin at its edge. */
const EDGE = 4;
/** A text drawn at least this wide wraps. */
const LEAST_TEXT = 8;
const SHAPE_COLOR = '#71717a';

export function startPan({ store, live }: Canvas, start: PointerInput): Gesture {
  const from = live.current;
  store.setState({ panning: true, hoverId: undefined });
  live.noteZoomChange(from.zoom, true);
  return {
    move: ({ clientX, clientY }) =>
      live.set({ x: from.x + clientX - start.clientX, y: from.y + clientY - start.clientY, zoom: live.current.zoom }),
    end: () => {
      store.setState({ panning: false });
      live.settleZoom(live.current.zoom);
    },
    release: () => undefined,
  };
}

/** Selects what the box touches: on the page, or with a frame what lies in it. */
export function startMarquee(
  canvas: Canvas,
  start: PointerInput,
  frameId?: string,
  click: () => void = () => undefined,
): Gesture {
  const { store, elements, overlay } = canvas;
  let box = { left: start.stage.x, top: start.stage.y, width: 0, height: 0 };
  overlay.mark({ marquee: box });
  return {
    move: ({ stage }) => {
      const left = Math.min(start.stage.x, stage.x);
      const top = Math.min(start.stage.y, stage.y);
      box = { left, top, width: Math.abs(stage.x - start.stage.x), height: Math.abs(stage.y - start.stage.y) };
      overlay.mark({ marquee: box });
    },
    release: () => {
      const { doc, selection } = store.getState();
      const hits = candidatesIn(canvas, frameId).filter((id) => {
        const rect = doc && !isLayerLocked(doc, id) && !isLayerHidden(doc, id) ? elements.stageRectOf(id) : undefined;
        return (
          rect &&
          rect.left < box.left + box.width &&
          rect.left + rect.width > box.left &&
          rect.top < box.top + box.height &&
          rect.top + rect.height > box.top
        );
      });
      if (hits.length > 0) canvas.select(start.shift ? [...new Set([...selection, ...hits])] : hits);
      else if (box.width < 3 && box.height < 3) click();
    },
  };
}

function candidatesIn({ store }: Canvas, frameId: string | undefined): string[] {
  const { doc } = store.getState();
  if (!doc) return [];
  if (frameId === undefined) return doc.pages.flatMap(getPageItems).map(({ id }) => id);
  const children = findFrameInDoc(doc, frameId)?.frame.children ?? [];
  const [only] = children;
  // One container around everything is not what anybody means.
  const meant = children.length === 1 && only?.kind === 'frame' ? only.children : children;
  return meant.map(({ id }) => id);
}

/** Follows the pointer from a first point, which Space lets go along. */
function drawnFrom(canvas: Canvas, start: PointerInput) {
  let from = start.world;
  let to = start.world;
  return {
    follow: ({ world }: PointerInput) => {
      if (canvas.store.getState().spaceHeld) from = { x: from.x + world.x - to.x, y: from.y + world.y - to.y };
      to = world;
      return { from, to };
    },
    points: () => ({ from, to }),
  };
}

export function startFrame(canvas: Canvas, start: PointerInput): Gesture {
  const line = drawnFrom(canvas, start);
  let box = drawBox(start.world, start.world, false, false);
  return {
    move: (pointer) => {
      const { from, to } = line.follow(pointer);
      box = drawBox(from, to, pointer.shift, pointer.alt);
      canvas.overlay.mark({ draw: { kind: 'frame', ...box } });
    },
    release: () => {
      const isClick = box.width < CLICK && box.height < CLICK;
      const { x, y } = isClick ? rounded(line.points().from) : box;
      const { doc } = canvas.store.getState();
      const count = doc?.pages.reduce((sum, { frames }) => sum + frames.length, 0) ?? 0;
      canvas.addFrame({
        name: `Frame ${count + 1}`,
        x,
        y,
        width: isClick ? NEW_FRAME.width : Math.max(LEAST_FRAME, box.width),
        height: isClick ? NEW_FRAME.height : Math.max(LEAST_FRAME, box.height),
        background: '#ffffff',
      });
    },
  };
}

export function startShape(canvas: Canvas, start: PointerInput, shape: ShapeLayerNode['shape']): Gesture {
  const line = drawnFrom(canvas, start);
  let target = drawTargetFrameAt(canvas, start.world);
  let end = start.world;
  let box = drawBox(start.world, start.world, false, false);
  const local = ({ x, y }: Point) => ({ x: x - (target?.x ?? 0), y: y - (target?.y ?? 0) });
  const add = (name: string, style: Record<string, unknown>, more: Partial<ShapeLayerNode> = {}) =>
    canvas.addLayer({
      frameId: target?.id ?? null,
      layer: {
        id: '',
        kind: 'shape',
        name,
        shape,
        ...more,
        style: { ...(target && { position: 'absolute' }), ...style },
      },
    });

  return {
    move: (pointer) => {
      const { from, to } = line.follow(pointer);
      end = shape === 'line' ? snapAngle45(from, to, pointer.shift) : to;
      box = drawBox(from, to, pointer.shift, pointer.alt);
      const draw: DrawPreview =
        shape === 'line' ? { kind: 'line', x1: from.x, y1: from.y, x2: end.x, y2: end.y } : { kind: shape, ...box };
      canvas.overlay.mark({ draw });
    },
    release: () => {
      const { from, to } = line.points();
      target ??= frameDrawnInto(canvas, from, to);
      const first = local(from);
      const isClick = Math.hypot(to.x - from.x, to.y - from.y) < CLICK;
      if (shape === 'line') {
        const geometry = lineGeometry(first, isClick ? { x: first.x + NEW_LINE, y: first.y } : local(end));
        const { x, y, width, height, line: ends } = geometry;
        const stroke = { color: SHAPE_COLOR, width: 2, align: 'center' };
        add('Line', { x, y, width: `${width}px`, height: `${height}px`, stroke }, { line: ends });
        return;
      }
      const { x, y } = rounded(isClick ? first : local(box));
      const size = isClick ? NEW_SHAPE[shape] : box;
      add(shape === 'rect' ? 'Rectangle' : 'Ellipse', {
        x,
        y,
        width: `${Math.max(LEAST_LAYER, size.width)}px`,
        height: `${Math.max(LEAST_LAYER, size.height)}px`,
        fill: SHAPE_COLOR,
        radius: shape === 'rect' ? '4px' : '50%',
      });
    },
  };
}

export function startText(canvas: Canvas, start: PointerInput): Gesture {
  const line = drawnFrom(canvas, start);
  const frameAtStart = drawTargetFrameAt(canvas, start.world);
  const color = pickTextColor(canvas.live.stage, start.clientX, start.clientY);
  return {
    move: (pointer) => {
      const { from, to } = line.follow(pointer);
      const width = Math.abs(to.x - from.x);
      const height = Math.max(24, Math.abs(to.y - from.y));
      const corner = rounded({ x: Math.min(from.x, to.x), y: Math.min(from.y, to.y) });
      const draw = { kind: 'text', ...corner, width: Math.round(width), height: Math.round(height) } as const;
      canvas.overlay.mark(width >= LEAST_TEXT ? { draw } : {});
    },
    release: () => {
      const { from, to } = line.points();
      const target = frameAtStart ?? frameDrawnInto(canvas, from, to);
      const width = Math.abs(to.x - from.x);
      const isWide = width >= LEAST_TEXT;
      const { x, y } = rounded(isWide ? { x: Math.min(from.x, to.x), y: Math.min(from.y, to.y) } : from);
      canvas.store.setState({
        draftText: {
          targetFrameId: target?.id ?? null,
          x: x - (target?.x ?? 0),
          y: y - (target?.y ?? 0),
          pageX: x,
          pageY: y,
          ...(isWide && { width: Math.max(40, Math.round(width)) }),
          color,
          text: '',
        },
      });
    },
  };
}

const rounded = ({ x, y }: Point): Point => ({ x: Math.round(x), y: Math.round(y) });

/** Frames that an agent is at, or that wait for one: nothing is drawn or dropped into them. */
export function blockedFrames({ store }: Pick<Canvas, 'store'>): Set<string> {
  const { previews, batch } = store.getState();
  const blocked = new Set(previews.keys());
  for (const { frameId, status } of batch?.items ?? []) {
    if (status === 'drawing' || status === 'queued' || status === 'failed') blocked.add(frameId);
  }
  return blocked;
}

/** The frame that a line from just outside of it leads into. */
function frameDrawnInto(canvas: Canvas, from: Point, to: Point) {
  const reach = EDGE / canvas.live.current.zoom;
  const further = (start: number, end: number) => start + Math.max(-reach, Math.min(reach, end - start));
  return drawTargetFrameAt(canvas, { x: further(from.x, to.x), y: further(from.y, to.y) });
}

/** The topmost frame at a point of the world that takes new things. */
function drawTargetFrameAt(canvas: Canvas, { x, y }: Point) {
  const { doc } = canvas.store.getState();
  const blocked = blockedFrames(canvas);
  const item = doc?.pages.flatMap(getPageItems).findLast((candidate) => {
    if (candidate.kind !== 'frame' || blocked.has(candidate.id)) return false;
    const { frame } = candidate;
    const isInside = x >= frame.x && x <= frame.x + frame.width && y >= frame.y && y <= frame.y + frame.height;
    return isInside && frame.visible !== false && !isLayerLocked(doc, frame.id);
  });
  const found = doc && item ? findItemInDoc(doc, item.id) : null;
  return found && isFrameLocation(found) ? found.frame : undefined;
}
