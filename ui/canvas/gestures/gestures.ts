import { type CanvasDocument, findItemInDoc, isFrameLocation } from '@varnok/canvas-core/interface';
import { wheelDistance, wheelZoom } from '@varnok/shell/lib/zoom';
import { openMenu } from '@varnok/shell/menu/menu-store';
import { drillDownTarget, resolveClickTarget } from '../stage/click-targets';
import { elementAt } from '../stage/element-at';
import type { ResizeHandle } from '../stage/overlay';
import { beginTextEdit } from '../stage/text-editing';
import { clampZoom, zoomAtPoint } from '../stage/viewport';
import type { Canvas } from '../state/canvas-state';
import { contextMenuItems } from '../state/context-menu';
import { isLayerLocked, nameOf, outwards } from '../state/tree-queries';
import { blockedFrames, startFrame, startMarquee, startPan, startShape, startText } from './drawing';
import { startLineEnd } from './line-end';
import { startMove } from './moving';
import { type Gesture, type PointerInput, readPointer } from './pointer';
import { startResize } from './resizing';

/** Pixels on screen that the pointer has to go before a press becomes a drag. */
const THRESHOLD = 3;
/** How much a pixel of the wheel changes the zoom. */
const WHEEL_ZOOM = 0.0022;

/** They belong to what is selected. */
const HANDLES = '.cv-handle, .cv-line-endpoint';

/** Parts of the stage that take presses themselves. */
const OWN_PRESSES = '.cv-zoom-float, .cv-status-wrap, .cv-notice, .cv-draft-text, .cv-retry-btn, .cv-drawing-bar';

interface Running {
  readonly gesture: Gesture;
  readonly start: PointerInput;
  readonly pointerId: number;
  /** A gesture that waits has gone beyond the threshold. */
  moved: boolean;
}

/** Turns what the pointer does on the stage into selections, drags and drawings. Answers what ends it. */
export function followPointer(canvas: Canvas, stage: HTMLElement): () => void {
  const { live, store, elements, overlay } = canvas;
  let running: Running | undefined;

  const begin = (event: PointerEvent, start: PointerInput, gesture: Gesture | undefined) => {
    if (!gesture) return;
    running = { gesture, start, pointerId: event.pointerId, moved: !gesture.waits };
    store.setState({ gesturing: true, hoverId: undefined });
    if (!gesture.waits) capture(stage, event.pointerId);
  };
  const end = (): Running | undefined => {
    const ended = running;
    running = undefined;
    if (!ended) return undefined;
    elements.endPreviews();
    overlay.mark({});
    if (stage.hasPointerCapture(ended.pointerId)) stage.releasePointerCapture(ended.pointerId);
    if (ended.moved) ended.gesture.end?.();
    elements.forgetBoxes();
    store.setState({ gesturing: false });
    return ended;
  };
  const cancel = () => {
    if (end()) overlay.update();
  };

  const press = (event: PointerEvent) => {
    if (running) return;
    live.forgetPlace();
    const path = event.composedPath();
    const target = path[0];
    if (!(target instanceof Element) || target.closest(OWN_PRESSES)) return;
    const start = readPointer(event, live);
    const { tool, spaceHeld, draftText, shapesOpen, editingId } = store.getState();
    if (editingId && path.includes(elements.layerElement(editingId) ?? stage.ownerDocument)) return;
    live.focusStage();
    // Words selected elsewhere would get the keys for copying.
    document.getSelection()?.removeAllRanges();
    if (draftText) {
      event.preventDefault();
      canvas.commitDraftText();
      return;
    }
    if (shapesOpen) store.setState({ shapesOpen: false });
    canvas.commitTextEdit();
    if (event.button === 1 || spaceHeld || tool === 'hand') {
      event.preventDefault();
      begin(event, start, startPan(canvas, start));
      return;
    }
    if (event.button !== 0) return;
    const handle = target.closest<HTMLElement>(HANDLES)?.dataset;
    if (handle) begin(event, start, pressHandle(canvas, start, event, handle));
    else if (tool === 'frame') begin(event, start, startFrame(canvas, start));
    else if (tool === 'text') begin(event, start, startText(canvas, start));
    else if (tool !== 'select') begin(event, start, startShape(canvas, start, tool));
    else begin(event, start, pressItem(canvas, start, event, target));
  };

  const move = (event: PointerEvent) => {
    if (!running) {
      hover(canvas, event);
      return;
    }
    if (event.pointerId !== running.pointerId) return;
    // The button was released where nobody told us.
    if (event.buttons === 0) return cancel();
    const pointer = readPointer(event, live);
    if (!running.moved) {
      const { clientX, clientY } = running.start;
      if (Math.hypot(event.clientX - clientX, event.clientY - clientY) < THRESHOLD) return;
      running.moved = true;
      capture(stage, event.pointerId);
    }
    running.gesture.move(pointer);
  };
  const release = (event: PointerEvent) => {
    if (!running || event.pointerId !== running.pointerId) return;
    const pointer = readPointer(event, live);
    const ended = end();
    if (ended?.moved) ended.gesture.release(pointer);
    else ended?.gesture.click?.(pointer);
    overlay.update();
  };

  /** Escape takes back what the pointer is doing, and nothing else. */
  const escape = (event: KeyboardEvent) => {
    if (!running || event.key !== 'Escape') return;
    event.preventDefault();
    event.stopPropagation();
    cancel();
  };

  const wheel = (event: WheelEvent) => {
    event.preventDefault();
    live.takeFreeKeys();
    const { x, y, zoom } = live.current;
    const { width = 0, height = 0 } = live.stageRect() ?? {};
    if (event.ctrlKey || event.metaKey) {
      const wanted = wheelZoom(zoom, wheelDistance(event, height), { factor: WHEEL_ZOOM });
      const point = live.toStage(event.clientX, event.clientY);
      live.set(zoomAtPoint(live.current, clampZoom(wanted), point.x, point.y));
    } else {
      const { deltaX, deltaY, deltaMode, shiftKey } = event;
      const [across, down] = shiftKey && deltaX === 0 ? [deltaY, 0] : [deltaX, deltaY];
      live.set({
        x: x - wheelDistance({ deltaY: across, deltaMode }, width),
        y: y - wheelDistance({ deltaY: down, deltaMode }, height),
        zoom,
      });
    }
    live.noteZoomChange(live.current.zoom, false);
  };

  /** A drawn button must not get the keys that the stage just got. */
  const keepFocus = (event: MouseEvent) => {
    const [target] = event.composedPath();
    const isWriting = target instanceof HTMLElement && target.isContentEditable;
    if (!isWriting && !(target instanceof Element && target.closest(OWN_PRESSES))) event.preventDefault();
  };

  const stop = new AbortController();
  const { signal } = stop;
  stage.addEventListener('mousedown', keepFocus, { signal });
  stage.addEventListener('pointerdown', press, { signal });
  stage.addEventListener('pointermove', move, { signal });
  stage.addEventListener('pointerup', release, { signal });
  stage.addEventListener('pointercancel', cancel, { signal });
  window.addEventListener('keydown', escape, { signal, capture: true });
  const leave = (event: PointerEvent) => {
    // Near the edge the first move may end outside, where only a captured pointer is heard.
    if (running) move(event);
    else store.setState({ hoverId: undefined });
  };
  stage.addEventListener('pointerleave', leave, { signal });
  stage.addEventListener('dblclick', (event) => openItem(canvas, event), { signal });
  stage.addEventListener('contextmenu', (event) => openItemMenu(canvas, event), { signal });
  stage.addEventListener('wheel', wheel, { signal, passive: false });
  return () => {
    cancel();
    stop.abort();
  };
}

function capture(stage: HTMLElement, pointerId: number) {
  try {
    stage.setPointerCapture(pointerId);
  } catch {
    // The pointer is gone already; its release ends the gesture all the same.
  }
}

function hover(canvas: Canvas, event: PointerEvent) {
  const { store, elements } = canvas;
  const { tool, spaceHeld, editingId, draftText, doc, selection, hoverId } = store.getState();
  const isFree = tool === 'select' && !spaceHeld && !editingId && !draftText;
  const command = event.ctrlKey || event.metaKey;
  const next = isFree ? resolveClickTarget(doc, elements.itemAt(event), selection, command) : undefined;
  if (next !== hoverId) store.setState({ hoverId: next });
}

/** What is selected changes by a drag. Its handles reach beyond what is seen of them, so a click is for the layer below. */
function pressHandle(canvas: Canvas, start: PointerInput, event: PointerEvent, handle: DOMStringMap): Gesture {
  const gesture = handle.lineEndpoint
    ? startLineEnd(canvas, start, handle.lineEndpoint as 'p1' | 'p2')
    : startResize(canvas, start, handle.handle as ResizeHandle);
  const click = () => {
    const below = elementAt(start.clientX, start.clientY, HANDLES);
    const layer = below?.closest('[data-layer-id]');
    const { selection } = canvas.store.getState();
    // Whoever only touched a handle keeps what it belongs to, and doesn't get what that lies in.
    const isAround = selection.some((id) => layer?.contains(canvas.elements.layerElement(id) ?? null));
    if (!below || !layer || isAround) return;
    for (const type of ['pointerdown', 'pointerup']) below.dispatchEvent(new PointerEvent(type, event));
  };
  return { move: () => undefined, release: () => undefined, ...gesture, waits: true, click };
}

/** A press of the select tool: on a layer, a frame's name, a frame's ground or the page. */
function pressItem(canvas: Canvas, start: PointerInput, event: PointerEvent, target: Element): Gesture | undefined {
  const { store, elements } = canvas;
  const { doc, selection } = store.getState();
  const { shift, alt, command } = start;
  const id = elements.itemAt(event);
  const item = doc && id !== undefined ? findItemInDoc(doc, id) : null;
  const select = resolveClickTarget(doc, id, selection, command);

  if (item && !isFrameLocation(item) && select !== undefined) {
    const click = () => {
      if (alt && shift) canvas.addSelectionToComposer(select);
      else canvas.toggleSelection(select, shift);
    };
    return startMove(canvas, start, select, click);
  }

  const { frame } = item ?? {};
  const isFree = doc && frame && !isLayerLocked(doc, frame.id) && !blockedFrames(canvas).has(frame.id);
  // On what is locked a marquee begins, as beside everything.
  if (!isFree || !item || !isFrameLocation(item)) {
    if (!shift) canvas.select([]);
    return startMarquee(canvas, start, isFree ? frame.id : undefined);
  }
  const isSelected = selection.includes(frame.id);
  const isOnName = Boolean(target.closest('.cv-frame-label'));
  if (isOnName || (isSelected && !shift) || (alt && shift)) {
    if (shift && !alt) {
      canvas.toggleSelection(frame.id, true);
      return undefined;
    }
    if (!isSelected && !shift) canvas.select([frame.id]);
    return startMove(canvas, start, frame.id, (release) => {
      if (release.alt && release.shift) canvas.addSelectionToComposer(frame.id);
      else if (!release.shift) canvas.select([frame.id]);
    });
  }
  if (!shift) canvas.select([frame.id]);
  return startMarquee(canvas, start, frame.id, () => shift && canvas.toggleSelection(frame.id, true));
}

/** A double-click goes one level further in, down to a text that can be written in. */
function openItem(canvas: Canvas, event: MouseEvent) {
  const { store, elements } = canvas;
  const { target: pressed, clientX, clientY } = event;
  // Near the edge of what the first press selected, the second one meets its handle.
  if (pressed instanceof Element && pressed.closest(HANDLES)) {
    const below = elementAt(clientX, clientY, HANDLES);
    below?.dispatchEvent(new MouseEvent('dblclick', { bubbles: true, composed: true, clientX, clientY }));
    return;
  }
  const { doc, selection, tool, spaceHeld, editingId } = store.getState();
  const clicked = elements.itemAt(event);
  if (!doc || !clicked || tool !== 'select' || spaceHeld || editingId) return;
  const item = findItemInDoc(doc, clicked);
  if (!item || isFrameLocation(item)) return;
  const target = drillDownTarget(doc, selection.length === 1 ? selection[0] : undefined, clicked);
  if (target === undefined) return;
  canvas.select([target]);
  if (target !== clicked) return;
  if (item.layer.kind === 'path') store.setState({ pathTargetId: target });
  else openLayer(canvas, target);
}

/** Lets the user write in a text. */
export function openLayer(canvas: Canvas, id: string): boolean {
  const { doc } = canvas.store.getState();
  const item = doc && findItemInDoc(doc, id);
  if (!doc || !item || isFrameLocation(item) || isLayerLocked(doc, id)) return false;
  if (item.layer.kind !== 'text') return false;
  beginTextEdit(canvas, id, canvas.commitTextEdit);
  return true;
}

/** What is selected and holds the item, else the item itself. */
function selectedAround(doc: CanvasDocument, id: string, selection: readonly string[]): string {
  const item = findItemInDoc(doc, id);
  if (!item || isFrameLocation(item)) return id;
  const around = [...Array.from(outwards(item), (layer) => layer.id), item.frame?.id ?? ''];
  return around.find((one) => selection.includes(one)) ?? id;
}

function openItemMenu(canvas: Canvas, event: MouseEvent) {
  const { store, elements, live } = canvas;
  const { doc, selection, editingId } = store.getState();
  // From the keyboard it is for what is selected, and at its handles.
  const isByKey = event.clientX === 0 && event.clientY === 0;
  const isSelected = isByKey || (event.target instanceof Element && event.target.closest(HANDLES) !== null);
  const id = isSelected ? selection[0] : elements.itemAt(event);
  if (!doc || id === undefined || id === editingId) return;
  event.preventDefault();
  const target = isSelected ? id : selectedAround(doc, id, selection);
  if (!selection.includes(target)) canvas.select([target]);
  const rect = elements.elementOf(target)?.getBoundingClientRect();
  openMenu({
    label: nameOf(doc, target),
    items: contextMenuItems(canvas, target),
    place: isByKey && rect ? { rect, align: 'start' } : { x: event.clientX, y: event.clientY },
    from: live.stage,
  });
}
