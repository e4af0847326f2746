import type { PathLayerNode } from '@varnok/canvas-core/interface';
import { wheelDistance, wheelZoom, zoomAbout } from '@varnok/shell/lib/zoom';
import { type KeyboardEvent, type PointerEvent, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { useStore } from 'zustand';
import { lockAxis } from '../gestures/resize-box';
import type { Point, Viewport } from '../stage/viewport';
import type { PathEditor } from './path-editor';
import {
  addPoint,
  applied,
  bendSegment,
  dataOf,
  isSmooth,
  moveHandle,
  movePoints,
  type Nearest,
  nearestOn,
  type Outline,
  type PathPoint,
  turnCorner,
} from './path-points';
import { serializePathSvg } from './path-svg';

/** Pixels around a point from which it is caught, and around a line. */
const REACH = { point: 8, line: 6 };
const MARGIN = 56;
const WHEEL_ZOOM = 0.0022;

type Side = 'before' | 'after';
const SIDES: readonly Side[] = ['before', 'after'];

/** What the pointer does between press and release. Gets its way in screen pixels. */
type Drag = (way: Point, event: PointerEvent) => void;

interface PathStageProps {
  readonly editor: PathEditor;
  readonly layer: PathLayerNode;
  /** What "currentcolor" means in the design. */
  readonly color: string | undefined;
}

/** The drawing, large, with the points of one shape in sizes that don't change with the zoom. */
export function PathStage({ editor, layer, color }: PathStageProps) {
  const { shapes, current, chosen, tool } = useStore(editor.store);
  const stage = useRef<HTMLDivElement>(null);
  const [view, setView] = useFittedView(editor, stage);
  const drag = useRef<{ from: Point; move: Drag; end?: () => void }>(undefined);
  const [marquee, setMarquee] = useState<{ from: Point; to: Point }>();
  const [ghost, setGhost] = useState<Nearest>();
  const [isSpaceHeld, setSpaceHeld] = useState(false);

  const { fill = '#000000', stroke, strokeWidth, viewBox } = layer;
  const svg = useMemo(
    () => serializePathSvg({ viewBox, primitives: shapes, fill, stroke, strokeWidth }),
    [viewBox, shapes, fill, stroke, strokeWidth],
  );
  const { outline, matrix, box } = editor;
  const toScreen = (point: Point): Point => {
    const { x, y } = applied(matrix, point);
    return { x: view.x + x * view.zoom, y: view.y + y * view.zoom };
  };
  const toShape = (way: Point) => editor.toShape({ x: way.x / view.zoom, y: way.y / view.zoom });
  const shown = outline && onScreen(outline, toScreen);

  const pointerAt = ({ clientX, clientY }: { clientX: number; clientY: number }): Point => {
    const { left = 0, top = 0 } = stage.current?.getBoundingClientRect() ?? {};
    return { x: clientX - left, y: clientY - top };
  };
  const isNear = (a: Point | undefined, b: Point) => a !== undefined && distance(a, b) <= REACH.point;
  const lineNear = (point: Point) => {
    const nearest = shown && nearestOn(shown, point, distance);
    return nearest && nearest.distance <= REACH.line ? nearest : undefined;
  };

  const dragHandle = (from: Outline, index: number, side: Side): Drag => {
    const point = from.points[index] as PathPoint;
    const start = point[side] as Point;
    const smooth = isSmooth(point);
    let goesOn = false;
    return (way, { altKey }) => {
      const by = toShape(way);
      const to = { x: start.x + by.x, y: start.y + by.y };
      editor.change(moveHandle(from, index, side, to, smooth && !altKey), { goesOn });
      goesOn = true;
    };
  };
  const dragPoints = (from: Outline, moved: ReadonlySet<number>, isNew = false): Drag => {
    let goesOn = isNew;
    return (way, { shiftKey }) => {
      editor.change(movePoints(from, moved, toShape(lockAxis(way, shiftKey))), { goesOn });
      goesOn = true;
    };
  };
  const dragSegment = (from: Outline, { segment, share }: Nearest): Drag => {
    let goesOn = false;
    return (way, { shiftKey }) => {
      editor.change(bendSegment(from, segment, share, toShape(lockAxis(way, shiftKey))), { goesOn });
      goesOn = true;
    };
  };

  /** What a press takes hold of: a handle, a point, the line, another shape, or nothing. */
  const grab = (event: PointerEvent, at: Point): Drag | undefined => {
    if (outline && shown) {
      for (const index of chosen) {
        const side = SIDES.find((one) => isNear(shown.points[index]?.[one], at));
        if (side) return dragHandle(outline, index, side);
      }
      const index = shown.points.findIndex((point) => isNear(point, at));
      if (index >= 0 && tool === 'bend') {
        editor.change(turnCorner(outline, index), { chosen: [index] });
        return undefined;
      }
      if (index >= 0) {
        const others = event.shiftKey || chosen.has(index) ? chosen : [];
        const next = new Set([...others, index]);
        if (event.shiftKey && chosen.has(index)) next.delete(index);
        editor.choose(next);
        return dragPoints(outline, next);
      }
      const line = lineNear(at);
      if (line && tool === 'bend') return dragSegment(outline, line);
      if (line) {
        const added = addPoint(outline, line.segment, line.share);
        editor.change(added.outline, { chosen: [added.index] });
        return dragPoints(added.outline, new Set([added.index]), true);
      }
    }
    const { target } = event;
    const id = target instanceof Element ? target.closest('[id^="prim_"]')?.id : undefined;
    const shape = id === undefined ? current : Number(id.slice('prim_'.length));
    if (shape !== current) {
      editor.selectShape(shape);
      return undefined;
    }
    const before = event.shiftKey ? [...chosen] : [];
    editor.choose(before);
    return (way) => {
      const to = { x: at.x + way.x, y: at.y + way.y };
      setMarquee({ from: at, to });
      const inside = shown?.points.flatMap((point, index) => (isBetween(point, at, to) ? [index] : [])) ?? [];
      editor.choose([...before, ...inside]);
    };
  };

  const press = (event: PointerEvent<HTMLDivElement>) => {
    if (drag.current || event.button > 1) return;
    const from = pointerAt(event);
    setGhost(undefined);
    const pan: Drag = (way) => setView({ ...view, x: view.x + way.x, y: view.y + way.y });
    const move = event.button === 1 || isSpaceHeld ? pan : grab(event, from);
    if (event.button === 1) event.preventDefault();
    if (!move) return;
    drag.current = { from, move };
    event.currentTarget.setPointerCapture(event.pointerId);
  };
  const follow = (event: PointerEvent) => {
    const at = pointerAt(event);
    const running = drag.current;
    if (running) running.move({ x: at.x - running.from.x, y: at.y - running.from.y }, event);
    else {
      const isOnPoint = shown?.points.some((point) => isNear(point, at));
      setGhost(isOnPoint || isSpaceHeld ? undefined : lineNear(at));
    }
  };
  const release = () => {
    drag.current = undefined;
    setMarquee(undefined);
  };
  const pressKey = (event: KeyboardEvent) => {
    if (event.key === ' ') setSpaceHeld(true);
    else if (!pathKey(editor, event)) return;
    event.preventDefault();
    event.stopPropagation();
  };

  const place = {
    left: view.x + box.x * view.zoom,
    top: view.y + box.y * view.zoom,
    width: box.width * view.zoom,
    height: box.height * view.zoom,
  };
  return (
    <div
      ref={stage}
      className="cv-path-stage"
      role="application"
      aria-label="Points of the path"
      aria-description="Page Up and Page Down go through the points, arrow keys move them, Insert adds one and Delete removes them."
      // oxlint-disable-next-line no-noninteractive-tabindex -- it takes the keys of the editor
      tabIndex={0}
      data-tool={tool}
      data-pan={isSpaceHeld || undefined}
      onPointerDown={press}
      onPointerMove={follow}
      onPointerUp={release}
      onPointerCancel={release}
      onPointerLeave={() => setGhost(undefined)}
      onKeyDown={pressKey}
      onKeyUp={(event) => event.key === ' ' && setSpaceHeld(false)}
      onBlur={() => setSpaceHeld(false)}
    >
      <div className="cv-path-drawing" style={{ ...place, color }} dangerouslySetInnerHTML={{ __html: svg }} />
      {shown ? (
        <svg className="cv-path-marks" aria-hidden="true">
          <path className="line" d={dataOf(shown, 1)} />
          <Handles outline={shown} chosen={chosen} />
          <path className="point" d={squares(shown.points.filter((_, at) => !chosen.has(at)))} />
          <path className="point chosen" d={squares(shown.points.filter((_, at) => chosen.has(at)))} />
          {ghost && <circle className="ghost" cx={ghost.point.x} cy={ghost.point.y} r="4" />}
          {marquee && <rect className="marquee" {...boxBetween(marquee.from, marquee.to)} />}
        </svg>
      ) : (
        <p className="cv-path-none">This path has no points that can be edited here.</p>
      )}
    </div>
  );
}

const distance = (a: Point, b: Point) => Math.hypot(a.x - b.x, a.y - b.y);
const boxBetween = (a: Point, b: Point) => ({
  x: Math.min(a.x, b.x),
  y: Math.min(a.y, b.y),
  width: Math.abs(a.x - b.x),
  height: Math.abs(a.y - b.y),
});
function isBetween({ x, y }: Point, a: Point, b: Point): boolean {
  const box = boxBetween(a, b);
  return x >= box.x && x <= box.x + box.width && y >= box.y && y <= box.y + box.height;
}

function onScreen({ points, contours }: Outline, toScreen: (point: Point) => Point): Outline {
  return {
    contours,
    points: points.map(({ before, after, ...point }) => ({
      ...toScreen(point),
      ...(before && { before: toScreen(before) }),
      ...(after && { after: toScreen(after) }),
    })),
  };
}

/** All of them in one element: there may be thousands. */
const squares = (points: readonly Point[]) => points.map(({ x, y }) => `M${x - 4} ${y - 4}h8v8h-8Z`).join('');

function Handles({ outline, chosen }: { outline: Outline; chosen: ReadonlySet<number> }) {
  const handles = [...chosen].flatMap((index) => {
    const point = outline.points[index];
    return SIDES.flatMap((side) => (point?.[side] ? [{ key: `${index} ${side}`, point, handle: point[side] }] : []));
  });
  return handles.map(({ key, point, handle }) => (
    <g key={key}>
      <path className="line" d={`M${point.x} ${point.y}L${handle.x} ${handle.y}`} />
      <circle className="point" cx={handle.x} cy={handle.y} r="4" />
    </g>
  ));
}

const ARROWS: Readonly<Record<string, Point>> = {
  ArrowLeft: { x: -1, y: 0 },
  ArrowRight: { x: 1, y: 0 },
  ArrowUp: { x: 0, y: -1 },
  ArrowDown: { x: 0, y: 1 },
};

/** Does what a key asks for; answers whether it means anything here. */
function pathKey(editor: PathEditor, { key, shiftKey, ctrlKey, metaKey }: KeyboardEvent): boolean {
  const way = ARROWS[key];
  const step = editor.step * (shiftKey ? 10 : 1);
  if (way) editor.move({ x: way.x * step, y: way.y * step });
  else if (key === 'Delete' || key === 'Backspace') editor.remove();
  else if (key === 'Insert') editor.addBehind();
  else if (key === 'PageDown') editor.chooseBeside(1);
  else if (key === 'PageUp') editor.chooseBeside(-1);
  else if (key.toLowerCase() === 'a' && (ctrlKey || metaKey)) editor.choose(editor.outline?.points.keys() ?? []);
  else return false;
  return true;
}

/** Zoom and place of the drawing: all of it at first, then as one likes. */
function useFittedView({ box }: PathEditor, stage: React.RefObject<HTMLDivElement | null>) {
  const [view, setView] = useState<Viewport>({ x: 0, y: 0, zoom: 1 });
  useLayoutEffect(() => {
    const { clientWidth = 0, clientHeight = 0 } = stage.current ?? {};
    const room = (side: number) => Math.max(40, side - 2 * MARGIN);
    const zoom = Math.min(room(clientWidth) / box.width, room(clientHeight) / box.height);
    const start = (side: number, from: number, size: number) => side / 2 - (from + size / 2) * zoom;
    setView({ zoom, x: start(clientWidth, box.x, box.width), y: start(clientHeight, box.y, box.height) });
  }, [box, stage]);
  useEffect(() => {
    const element = stage.current;
    // React listens without the right to keep the page from scrolling.
    const wheel = (event: WheelEvent) => {
      event.preventDefault();
      const { left = 0, top = 0, width = 0, height = 0 } = element?.getBoundingClientRect() ?? {};
      setView((last) => {
        if (!event.ctrlKey && !event.metaKey) {
          const across = wheelDistance({ deltaY: event.deltaX, deltaMode: event.deltaMode }, width);
          return { ...last, x: last.x - across, y: last.y - wheelDistance(event, height) };
        }
        const wanted = wheelZoom(last.zoom, wheelDistance(event, height), { factor: WHEEL_ZOOM });
        const fit = Math.min(width / box.width, height / box.height);
        const point = { x: event.clientX - left, y: event.clientY - top };
        return zoomAbout(last, wanted, point, { least: fit / 10, most: fit * 50 });
      });
    };
    element?.addEventListener('wheel', wheel, { passive: false });
    return () => element?.removeEventListener('wheel', wheel);
  }, [box, stage]);
  return [view, setView] as const;
}
