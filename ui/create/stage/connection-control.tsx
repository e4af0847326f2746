import type { CreateEdge } from '@varnok/desktop/shared/service-records';
import { type KeyboardEvent, type PointerEvent, type Ref, useEffect, useRef } from 'react';
import { commitBend } from '../actions/node-actions';
import { edgeKey, type Point } from '../graph/graph-records';
import {
  bendFromDrag,
  type Curve,
  curvePoint,
  type Direction,
  measureCurve,
  nearestCurveT,
  pointAtLength,
} from '../scene/connection-curve';
import { type Scene, toStage, toWorld } from '../scene/scene';
import { type Studio, useStudio } from '../studio';

interface ConnectionControlProps {
  edge: CreateEdge;
  direction: Direction | undefined;
  name: string;
  /** The way to remove it is open. */
  expanded: boolean;
  disabled: boolean;
  /** Whoever lays the curve gives it to this path. */
  path: Ref<SVGPathElement>;
}

interface Drag {
  pointer: number;
  start: Point;
  curve: Curve;
  t: number;
  /** The press was long enough, or moved: it bends and is no click. */
  isHeld: boolean;
  bend: CreateEdge['bend'];
}

const HOLD_MS = 180;
const TREMBLE = 4;
/** Units for each press of an arrow key. */
const STEP = 8;
const LARGE_STEP = 24;
const ARROWS: Readonly<Record<string, Point>> = {
  ArrowLeft: { x: -1, y: 0 },
  ArrowRight: { x: 1, y: 0 },
  ArrowUp: { x: 0, y: -1 },
  ArrowDown: { x: 0, y: 1 },
};

/** Where a connection can be pressed: a click offers to remove it, a drag bends it, and so do the arrow keys. */
export function ConnectionControl({ edge, direction, name, expanded, disabled, path }: ConnectionControlProps) {
  const studio = useStudio();
  const { scene, store } = studio;
  const key = edgeKey(edge);
  const drag = useRef<Drag>(undefined);
  const keys = useRef<{ curve: Curve; delta: Point; bend: CreateEdge['bend'] }>(undefined);
  const hold = useRef<ReturnType<typeof setTimeout>>(undefined);
  const swallowsClick = useRef(false);
  useEffect(() => () => clearTimeout(hold.current), []);

  const bendBy = (curve: Curve, t: number, delta: Point) =>
    bendFromDrag(curve, t, delta, direction ?? (curve.to.x >= curve.from.x ? 1 : -1));
  const begin = () => {
    store.setState({ orbit: undefined, selection: undefined });
    scene.setNear(undefined);
  };
  const preview = (bend: CreateEdge['bend']) => {
    scene.bends.set(key, bend);
    scene.reshape(edge.to);
  };
  const dropPreview = () => {
    scene.bends.delete(key);
    scene.reshape(edge.to);
  };
  const commit = async (bend: CreateEdge['bend']) => {
    await commitBend(studio, edge, bend);
    dropPreview();
  };
  const pointOf = ({ clientX, clientY }: { clientX: number; clientY: number }): Point =>
    toWorld(scene.view, { x: clientX - scene.origin.x, y: clientY - scene.origin.y });

  const press = (event: PointerEvent<SVGPathElement>) => {
    event.stopPropagation();
    const curve = scene.threads.get(key);
    if (event.button !== 0 || disabled || drag.current || !curve) return;
    swallowsClick.current = false;
    const path = event.currentTarget;
    path.setPointerCapture(event.pointerId);
    begin();
    const start = pointOf(event);
    const pressed = { pointer: event.pointerId, start, curve, t: nearestCurveT(curve, start) };
    drag.current = { ...pressed, isHeld: false, bend: undefined };
    hold.current = setTimeout(() => {
      if (!drag.current) return;
      drag.current.isHeld = true;
      path.dataset.molding = '';
    }, HOLD_MS);
  };
  const move = (event: PointerEvent<SVGPathElement>) => {
    const { current } = drag;
    if (event.pointerId !== current?.pointer) return;
    event.stopPropagation();
    const point = pointOf(event);
    const delta = { x: point.x - current.start.x, y: point.y - current.start.y };
    if (!current.isHeld && Math.hypot(delta.x, delta.y) * scene.view.scale < TREMBLE) return;
    current.isHeld = true;
    event.currentTarget.dataset.molding = '';
    current.bend = bendBy(current.curve, current.t, delta);
    preview(current.bend);
  };
  const endDrag = (path: SVGPathElement, isCommitted: boolean) => {
    const { current } = drag;
    if (!current) return;
    drag.current = undefined;
    clearTimeout(hold.current);
    delete path.dataset.molding;
    swallowsClick.current = current.isHeld || !isCommitted;
    if (current.bend && isCommitted) void commit(current.bend);
    else dropPreview();
  };

  const endKeys = (isCommitted: boolean) => {
    const { current } = keys;
    keys.current = undefined;
    if (current?.bend && isCommitted) void commit(current.bend);
    else if (current) dropPreview();
  };
  const bendByKey = (arrow: Point, isLarge: boolean) => {
    const curve = keys.current?.curve ?? scene.threads.get(key);
    if (!curve) return;
    begin();
    const step = isLarge ? LARGE_STEP : STEP;
    const { x, y } = keys.current?.delta ?? { x: 0, y: 0 };
    const delta = { x: x + arrow.x * step, y: y + arrow.y * step };
    const bend = bendBy(curve, 0.5, delta);
    keys.current = { curve, delta, bend };
    preview(bend);
  };
  const pressKey = (event: KeyboardEvent<SVGPathElement>) => {
    const arrow = ARROWS[event.key];
    if (event.key === 'Escape') {
      if (!drag.current && !keys.current) return;
      endDrag(event.currentTarget, false);
      endKeys(false);
    } else if (disabled) {
      return;
    } else if (event.key === 'Home') {
      keys.current = undefined;
      begin();
      void commit(undefined);
    } else if (event.key === 'Enter' || event.key === ' ') {
      selectMiddle(studio, edge);
    } else if (arrow) {
      bendByKey(arrow, event.shiftKey);
    } else {
      return;
    }
    event.stopPropagation();
    event.preventDefault();
  };

  return (
    // oxlint-disable-next-line prefer-tag-over-role -- a curve can't be a button element
    <path
      ref={path}
      className="create-trajectory-hit"
      role="button"
      tabIndex={0}
      aria-label={name}
      aria-expanded={expanded}
      aria-controls="create-trajectory-control"
      aria-describedby="create-trajectory-help"
      aria-disabled={disabled}
      data-edge={key}
      onPointerDown={press}
      onPointerMove={move}
      onPointerUp={(event) => endDrag(event.currentTarget, true)}
      onPointerCancel={(event) => endDrag(event.currentTarget, false)}
      onLostPointerCapture={(event) => endDrag(event.currentTarget, false)}
      onClick={(event) => {
        event.stopPropagation();
        if (!disabled && !swallowsClick.current) selectConnection(studio, edge, pointOf(event));
      }}
      onKeyDown={pressKey}
      onKeyUp={(event) => {
        if (event.key in ARROWS) endKeys(true);
      }}
      onBlur={() => endKeys(true)}
    />
  );
}

function selectMiddle(studio: Studio, edge: CreateEdge): void {
  const curve = studio.scene.threads.get(edgeKey(edge));
  if (!curve) return;
  const measured = measureCurve(curve);
  selectConnection(studio, edge, pointAtLength(measured, measured.length / 2));
  requestAnimationFrame(() =>
    document.querySelector<HTMLElement>('#create-trajectory-control button')?.focus({ preventScroll: true }),
  );
}

/** Offers to remove a connection, at the point of it that is nearest and has room for the button. */
function selectConnection({ scene, store }: Studio, edge: CreateEdge, point: Point): void {
  const curve = scene.threads.get(edgeKey(edge));
  store.setState({ orbit: undefined, selection: { edge, point: curve ? pointInSight(scene, curve, point) : point } });
}

const SAMPLES = 200;

function pointInSight({ view, size }: Scene, curve: Curve, point: Point): Point {
  const samples = Array.from({ length: SAMPLES + 1 }, (_, at) => curvePoint(curve, at / SAMPLES));
  const far = ({ x, y }: Point) => Math.hypot(x - point.x, y - point.y);
  const hasRoom = (sample: Point) => {
    const { x, y } = toStage(view, sample);
    const [besideX, besideY] = [56 * view.scale, 26 * view.scale];
    return x >= besideX && y >= besideY && x <= size.width - besideX && y <= size.height - besideY;
  };
  const seen = samples.filter(hasRoom);
  return (seen.length > 0 ? seen : samples).reduce((best, sample) => (far(sample) < far(best) ? sample : best));
}
