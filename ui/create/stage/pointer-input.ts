import type { CreateNode } from '@varnok/desktop/shared/service-records';
import { prefersReducedMotion } from '@varnok/shell/lib/use-reduced-motion';
import { wheelDistance } from '@varnok/shell/lib/zoom';
import { addNodeAt, connectTo } from '../actions/new-nodes';
import { isLocked, moveNode, nodeOf, openActionsOf } from '../actions/node-actions';
import { clampNodePosition, onWholeUnits, type Point } from '../graph/graph-records';
import { bodyDistance } from '../scene/bubble-shape';
import { toWorld } from '../scene/scene';
import { clampStageView } from '../scene/stage-view';
import type { Studio } from '../studio';
import { hasRim, nearestNode, pullAt, pullToward, rimHit } from './hit-tests';
import { beginWriting, isResting } from './stage-keys';
import { zoomStage } from './zoom-stage';

interface Gesture {
  kind: 'pan' | 'move' | 'connect';
  pointer: number;
  node: CreateNode | undefined;
  /** Where it began, on the stage. */
  start: Point;
  last: Point;
  hasMoved: boolean;
  /** A finger that only taps the empty stage adds a bubble. */
  isTap: boolean;
}

/** Pixels that a pointer may tremble. */
const TREMBLE = 4;
/** A press on a text that is being written moves the bubble after so long. */
const HOLD_MS = 220;
/** Pixels from an outline in which it comes to meet a connection, which ends there. */
const CONNECTS = 40;
const WHEEL_FACTOR = 0.0016;

/** Where a connection can be bent: it lies below the rims that it comes out of. */
const WIRE = '.create-trajectory-hit';
/** Parts of the stage that answer the pointer themselves. */
const OWN = '.create-orbit, .create-trajectory-control, .create-inspector, .create-zoom, .create-error';

/** Has the stage follow pointer and wheel. Answers the function that ends it. */
export function followPointer(studio: Studio, stage: HTMLElement): () => void {
  const { scene, store, work } = studio;
  let gesture: Gesture | undefined;
  let swallowsClick = false;
  let hold: ReturnType<typeof setTimeout> | undefined;

  const pointOf = ({ clientX, clientY }: MouseEvent): Point => ({
    x: clientX - scene.origin.x,
    y: clientY - scene.origin.y,
  });
  const bubbleOf = (target: EventTarget | null) => {
    const bubble = target instanceof Element ? target.closest<HTMLElement>('[data-bubble]') : null;
    return nodeOf(store.getState(), bubble?.dataset.bubble);
  };
  const isWithin = (target: EventTarget | null, selector: string) =>
    target instanceof Element && target.closest(selector) !== null;
  /** A press here draws a connection out of this bubble. */
  const isDrawnOut = (event: MouseEvent, node: CreateNode) => {
    const state = store.getState();
    const { session } = state;
    if (!session || isLocked(state, node.id)) return false;
    if (isWithin(event.target, '.create-port')) return true;
    return hasRim(session, node) && rimHit(scene, session, node, toWorld(scene.view, pointOf(event)));
  };
  /** The bubble whose rim is at the pointer. It may only be about to grow so far, and the stage lie there. */
  const rimAt = (event: MouseEvent) => store.getState().session?.graph.nodes.find((node) => isDrawnOut(event, node));
  const isGround = (target: EventTarget | null) => target === stage || isWithin(target, WIRE);
  /** A bubble that is nothing yet has the ring, and would go with it. */
  const hasNewRing = () => nodeOf(store.getState(), store.getState().orbit?.node)?.kind === undefined;

  /** A press elsewhere puts away what belongs to a bubble or connection. */
  const closeOthers = (event: PointerEvent) => {
    const { target, button } = event;
    const { orbit, selection } = store.getState();
    if (selection && !isWithin(target, '.create-trajectory-control')) store.setState({ selection: undefined });
    if (!orbit || button === 2 || isWithin(target, '.create-orbit')) return;
    const pressed = isGround(target) ? rimAt(event) : bubbleOf(target);
    const mayEndThere = hasNewRing() && pressed && isDrawnOut(event, pressed);
    if (pressed?.id !== orbit.node && !mayEndThere) store.setState({ orbit: undefined });
  };

  const press = (event: PointerEvent) => {
    swallowsClick = false;
    const { target, button, pointerType, isPrimary } = event;
    const { session, orbit, selection, inspected } = store.getState();
    // Or the text would have the keyboard before it is known that its bubble's actions are wanted.
    if (button === 2 && isWithin(target, 'textarea') && !isBeingWritten(target)) event.preventDefault();
    // A second finger would take over from the first, whose bubble would stay where nothing is saved.
    if (button !== 0 || !isPrimary || isWithin(target, OWN) || !session) return;
    if (target instanceof HTMLTextAreaElement) beginWriting(target);
    const node = bubbleOf(target);
    if (node) {
      if (isBeingWritten(target) && !event.altKey) return holdToMove(event, node);
      if (isWithin(target, 'textarea') || event.altKey) event.preventDefault();
      begin(event, isDrawnOut(event, node) ? 'connect' : 'move', node);
    } else if (isGround(target)) {
      const rim = rimAt(event);
      if (target !== stage) {
        if (!rim) return;
        // It would be bent.
        event.stopPropagation();
      }
      begin(event, rim ? 'connect' : 'pan', rim);
      if (gesture) gesture.isTap = pointerType === 'touch' && !rim && !orbit && !selection && !inspected;
    }
  };

  const begin = (event: PointerEvent, kind: Gesture['kind'], node?: CreateNode) => {
    if (kind !== 'pan' && work.busy) return;
    const start = pointOf(event);
    gesture = { kind, pointer: event.pointerId, node, start, last: start, hasMoved: false, isTap: false };
    if (kind === 'move') scene.setNear(undefined);
    if (kind === 'connect') drawOut(start);
  };

  const holdToMove = (event: PointerEvent, node: CreateNode) => {
    const { target, pointerId } = event;
    hold = setTimeout(() => {
      begin(event, 'move', node);
      if (gesture && target instanceof HTMLTextAreaElement) {
        target.dataset.dragging = '';
        stage.setPointerCapture(pointerId);
      }
    }, HOLD_MS);
  };

  const move = (event: PointerEvent) => {
    const point = pointOf(event);
    if (!gesture) {
      clearHold(event);
      hover(event, point);
      return;
    }
    if (event.pointerId !== gesture.pointer) return;
    const { start, last, kind } = gesture;
    if (!gesture.hasMoved) {
      if (Math.hypot(point.x - start.x, point.y - start.y) < TREMBLE) return;
      gesture.hasMoved = true;
      swallowsClick = true;
      stage.setPointerCapture(event.pointerId);
      if (!hasNewRing()) store.setState({ orbit: undefined });
    }
    if (kind === 'pan') {
      const { view } = scene;
      const moved = { ...view, x: view.x + point.x - last.x, y: view.y + point.y - last.y };
      scene.setView(clampStageView(moved, scene.size));
      gesture.last = point;
    } else if (kind === 'move' && gesture.node) {
      scene.moves.set(gesture.node.id, draggedPlace(gesture.node, start, point));
      scene.reshape(gesture.node.id);
    } else {
      drawOut(point);
    }
  };

  /** A bubble leans toward the pointer, but not while that is about to bend a connection. */
  const hover = (event: PointerEvent, point: Point) => {
    const { pointerType, target, buttons } = event;
    const wire = target instanceof Element && target.closest(WIRE);
    const isBent = wire && !rimAt(event);
    if (wire) wire.toggleAttribute('data-covered', !isBent);
    const isStill = pointerType === 'touch' || prefersReducedMotion();
    if (isStill || isBent || buttons !== 0 || isWithin(target, OWN)) scene.setNear(undefined);
    else scene.setNear(pullToward(scene, store.getState(), toWorld(scene.view, point)));
  };

  const draggedPlace = (node: CreateNode, start: Point, point: Point): Point => {
    const { scale } = scene.view;
    const x = node.x + (point.x - start.x) / scale;
    return clampNodePosition({ x, y: node.y + (point.y - start.y) / scale });
  };

  const drawOut = (point: Point) => {
    const state = store.getState();
    const { session } = state;
    const source = gesture?.node;
    if (!session || !source) return;
    const tip = toWorld(scene.view, point);
    scene.setTip({ ...tip, source: source.id });
    const felt = nearestNode(scene, session, tip, source.id, CONNECTS);
    const centre = felt && !isLocked(state, felt.node.id) && scene.centres.get(felt.node.id);
    const strength = felt ? 1 - (felt.distance * scene.view.scale) / CONNECTS : 0;
    scene.setNear(felt && centre ? pullAt(felt.node.id, centre, tip, strength) : undefined);
  };

  const release = async (event: PointerEvent) => {
    clearTimeout(hold);
    for (const text of stage.querySelectorAll('[data-dragging]')) text.removeAttribute('data-dragging');
    if (event.pointerId !== gesture?.pointer) return;
    const ended = gesture;
    gesture = undefined;
    scene.setNear(undefined);
    const { node, kind, start, hasMoved } = ended;
    const isCancelled = event.type === 'pointercancel';
    if (!hasMoved && !isCancelled) tap(event, ended);
    if (node && hasMoved && !isCancelled) {
      const point = pointOf(event);
      if (kind === 'move') {
        const place = onWholeUnits(draggedPlace(node, start, point));
        scene.moves.set(node.id, place);
        await moveNode(studio, node.id, place);
      } else if (kind === 'connect') {
        await connectAt(node, point);
      }
    }
    if (node && !isDragged(node)) {
      scene.moves.delete(node.id);
      scene.setTip(undefined);
      scene.reshape(node.id);
    }
  };

  /** Another drag may begin while the last one is being saved. */
  const isDragged = ({ id }: CreateNode) => gesture?.node?.id === id;

  const tap = ({ target }: PointerEvent, { isTap, start }: Gesture) => {
    if (isTap) void addNodeAt(studio, start);
    else if (target instanceof HTMLTextAreaElement && target !== document.activeElement) {
      target.focus({ preventScroll: true });
      // With words still selected from the last time, a double click would select no others.
      target.setSelectionRange(target.selectionEnd, target.selectionEnd);
    }
  };

  const connectAt = async (node: CreateNode, point: Point) => {
    const { session } = store.getState();
    const { width, height } = scene.size;
    if (!session || point.x < 0 || point.y < 0 || point.x > width || point.y > height) return;
    const tip = toWorld(scene.view, point);
    const own = scene.bodies.get(node.id);
    if (own && bodyDistance(tip, own) < 0) return;
    await connectTo(studio, node, nearestNode(scene, session, tip, node.id, CONNECTS)?.node, tip);
  };

  /** Who moves at once selects a part of the text. */
  const clearHold = ({ buttons, movementX, movementY }: PointerEvent) => {
    if (buttons !== 0 && Math.hypot(movementX, movementY) > 1) clearTimeout(hold);
  };

  const click = (event: MouseEvent) => {
    if (!swallowsClick) return;
    swallowsClick = false;
    event.stopPropagation();
    event.preventDefault();
  };

  const menu = (event: MouseEvent) => {
    if (isBeingWritten(event.target) && !isResting(event.target)) return;
    event.preventDefault();
    if (isWithin(event.target, OWN)) return;
    if (gesture) gesture.isTap = false;
    const node = bubbleOf(event.target);
    if (node) openActionsOf(studio, node.id, true);
    else void addNodeAt(studio, pointOf(event));
  };

  const wheel = (event: WheelEvent) => {
    if (isWithin(event.target, '.create-inspector') || isBeingWritten(event.target)) return;
    // The window would zoom as well.
    event.preventDefault();
    if (isWithin(event.target, '.create-orbit')) return;
    const factor = Math.exp(-wheelDistance(event, scene.size.height) * WHEEL_FACTOR);
    zoomStage(studio, factor, pointOf(event));
  };

  const leave = () => {
    if (!gesture) scene.setNear(undefined);
  };
  const end = (event: PointerEvent) => void release(event);

  const listening = new AbortController();
  const { signal } = listening;
  stage.addEventListener('pointerdown', closeOthers, { capture: true, signal });
  stage.addEventListener('pointerdown', press, { signal });
  stage.addEventListener('pointermove', move, { signal });
  stage.addEventListener('pointerleave', leave, { signal });
  stage.addEventListener('click', click, { capture: true, signal });
  stage.addEventListener('contextmenu', menu, { signal });
  stage.addEventListener('wheel', wheel, { passive: false, signal });
  window.addEventListener('pointerup', end, { signal });
  window.addEventListener('pointercancel', end, { signal });
  return () => {
    clearTimeout(hold);
    listening.abort();
  };
}

/** The text has the keyboard: the pointer selects in it and the wheel scrolls it. */
const isBeingWritten = (target: EventTarget | null): target is HTMLTextAreaElement =>
  target instanceof HTMLTextAreaElement && target === document.activeElement;
