/*
 * Shows a picture's marks on a canvas and turns presses on the surface above it into new or
 * changed marks. A press starts a gesture in a ref, moves update it and ask for a repaint in the
 * next frame, and the release passes the result through `commit` to `replace`. A fill has no
 * gesture: the click sets a point, and a preview is worked out from it until it is applied or
 * cancelled. Changing the tool or switching drawing off drops whatever is under way.
 */
import {
  type KeyboardEvent,
  type PointerEvent,
  useCallback,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import { createPortal } from 'react-dom';
import {
  extendStroke,
  handleAt,
  hasRoomFor,
  isWorthKeeping,
  moveHandle,
  moveShape,
  newMark,
  type PointerSample,
  pullShape,
  shapeAt,
  strokeRoom,
} from './draw-gestures';
import { type DrawSettings, fillReferenceOf, isShapeTool } from './draw-settings';
import { createDrawingPainter, type DrawnArea } from './drawing-painter';
import { floodFillMask } from './flood-fill';
import { useKeyboardFocus } from './keyboard-focus';
import { isFreehandKind, type MarkItem, type MarkPoint, pointerToMarkPoint } from './marks-record';
import { StageNotice } from './stage-notice';
import './drawing-layer.css';

interface MarkDrawingLayerProps {
  settings: DrawSettings;
  items: readonly MarkItem[];
  area: DrawnArea;
  /** The shown picture, for fills. */
  image: HTMLImageElement;
  /** Presses draw. */
  active: boolean;
  /** Takes what is said and asked about the drawing. */
  stage: HTMLElement | null;
  /**
   * Gets a whole new list. The result is shown once it comes back as `items`.
   */
  replace: (items: MarkItem[]) => void;
}

/** The mark that the pointer makes or changes. */
interface DrawGesture {
  /**
   * Moves and releases of other pointers are ignored while this one draws.
   */
  pointer: number;
  /**
   * A freehand stroke grows inside this one object; a shape is replaced by a new object at each
   * move.
   */
  item: MarkItem;
  pressed: MarkPoint;
  /** Points that a stroke may have. */
  room: number;
  /**
   * Set only by the edit tool. `before` is the stored object itself, compared by identity to
   * notice that the list has changed meanwhile. Without a `handle` the whole shape moves.
   */
  changed?: { index: number; before: MarkItem; handle: number | undefined };
}

/** What is drawn on a picture, and the surface to draw on. */
export function MarkDrawingLayer(props: MarkDrawingLayerProps) {
  const { settings, items, area, image, active, stage, replace } = props;
  const { display, natural } = area;
  const { tool } = settings;
  const canvas = useRef<HTMLCanvasElement>(null);
  const surface = useRef<HTMLDivElement>(null);
  const outline = useRef<HTMLSpanElement>(null);
  const painter = useRef<ReturnType<typeof createDrawingPainter>>(undefined);
  const { isByKeyboard, setIsByKeyboard, handlers } = useKeyboardFocus();
  // A ref and not state, because the next pointer event needs the latest value without waiting for
  // a render.
  const gesture = useRef<DrawGesture>(undefined);
  const frame = useRef(0);
  /** A shape that is being moved, in place of the stored one. */
  const [moving, setMoving] = useState<{ index: number; before: MarkItem; item: MarkItem }>();
  const [selected, setSelected] = useState<number>();
  const [fillPoint, setFillPoint] = useState<MarkPoint>();
  const [notice, setNotice] = useState<string>();
  const use = active ? tool : undefined;
  const [lastUse, setLastUse] = useState(use);
  // Setting state while rendering makes React start over at once, so nothing of the former tool
  // reaches the screen. `lastUse` has to be set along with the rest, or this would repeat without
  // end.
  if (use !== lastUse) {
    setLastUse(use);
    setMoving(undefined);
    setSelected(undefined);
    setFillPoint(undefined);
    setNotice(undefined);
  }
  // An undo in the middle of it takes the shape away.
  const moved = moving && items[moving.index] === moving.before ? moving : undefined;
  const chosen = selected === undefined ? undefined : items[selected];
  // After an undo something else may stand at this place.
  const selectedShape = chosen && isShapeTool(chosen.kind) ? chosen : undefined;

  // Filling is costly, so it runs again only when one of these changes. A new tolerance or colour
  // therefore updates the preview at the same point.
  const fill = useMemo(
    () =>
      fillPoint ? floodFillMask({ image, point: fillPoint, marks: items, ...fillOptions(settings, items) }) : undefined,
    [fillPoint, image, items, settings],
  );

  useLayoutEffect(() => {
    if (!canvas.current) return;
    painter.current ??= createDrawingPainter(canvas.current);
    // `finish` wipes the live mark, so `show` has to come after it. A shape being edited is
    // already in the list in place of its stored version; only a new mark or the fill preview is
    // laid on top.
    painter.current.finish(moved ? items.with(moved.index, moved.item) : items, area);
    painter.current.show(gesture.current && !gesture.current.changed ? gesture.current.item : fill);
  }, [items, area, moved, fill]);

  // Leaves `items` alone, so calling this without `commit` abandons the mark. The pending frame is
  // cancelled along with it. The function must stay the same between renders, or the effect below
  // would end each gesture at the next render.
  const endGesture = useCallback(() => {
    gesture.current = undefined;
    cancelAnimationFrame(frame.current);
    painter.current?.show(undefined);
    setMoving(undefined);
  }, []);
  // `endGesture` serves as the cleanup, so it runs when the use changes and when the layer is
  // removed.
  useEffect(() => endGesture, [use, endGesture]);

  const commit = (item: MarkItem, changed?: DrawGesture['changed']) => {
    if (changed) {
      // If an undo has put something else at this index, the change is dropped and does not
      // overwrite it.
      if (items[changed.index] === changed.before) replace(items.with(changed.index, item));
    } else if (hasRoomFor(items, item)) replace([...items, item]);
    else setNotice('Drawing limit reached. Undo a mark to continue.');
  };

  // Each call replaces the frame that is waiting, so many moves cost one repaint. The gesture is
  // read inside the callback because it may have changed by then. An edited shape goes through
  // state, since the finished marks must be painted without its old version; a new mark goes
  // straight to the painter.
  const showSoon = () => {
    cancelAnimationFrame(frame.current);
    frame.current = requestAnimationFrame(() => {
      const current = gesture.current;
      if (current?.changed) setMoving({ ...current.changed, item: current.item });
      else painter.current?.show(current?.item);
    });
  };

  const sampleOf = (event: globalThis.PointerEvent, rect: DOMRect): PointerSample => {
    const point = pointerToMarkPoint(event, rect);
    const isPen = event.pointerType === 'pen' && tool === 'ink' && settings.pressure;
    // Pressure is kept to two decimals: 0.4567 becomes 0.46. Other samples have no `pressure` at
    // all.
    return isPen ? { point, pressure: Math.round(event.pressure * 100) / 100 } : { point };
  };

  const press = (event: PointerEvent<HTMLDivElement>) => {
    // Further fingers, other mouse buttons and presses during a gesture start nothing.
    if (!event.isPrimary || event.button !== 0 || gesture.current) return;
    setIsByKeyboard(false);
    setNotice(undefined);
    const sample = sampleOf(event.nativeEvent, event.currentTarget.getBoundingClientRect());
    const { point } = sample;
    // Another click just moves the point of the preview.
    if (tool === 'fill') return setFillPoint(point);
    if (tool === 'edit') {
      // A handle of the selected shape goes before any shape under the pointer. A press that hits
      // neither clears the selection.
      const handle = selectedShape && handleAt(selectedShape, point, display);
      const index = handle === undefined ? shapeAt(items, point, display) : selected;
      const before = index === undefined ? undefined : items[index];
      setSelected(index);
      if (index === undefined || !before) return;
      gesture.current = {
        pointer: event.pointerId,
        item: before,
        pressed: point,
        room: 0,
        changed: { index, before, handle },
      };
    } else {
      const room = strokeRoom(items);
      if (isFreehandKind(tool) && room <= 0) return setNotice('Drawing limit reached. Undo a stroke to continue.');
      const item = newMark(settings, sample);
      if (!item) return;
      gesture.current = { pointer: event.pointerId, item, pressed: point, room };
      painter.current?.show(item);
    }
    // Capture keeps the moves and the release coming here after the pointer has left the surface.
    event.currentTarget.setPointerCapture(event.pointerId);
  };

  const follow = (current: DrawGesture, event: PointerEvent<HTMLDivElement>) => {
    const rect = event.currentTarget.getBoundingClientRect();
    const { item, changed, pressed, room } = current;
    const point = pointerToMarkPoint(event, rect);
    if (changed) {
      const { before, handle } = changed;
      // Worked out from the shape as it was at the press, not from the last step, so rounding does
      // not add up during a long drag.
      current.item = handle === undefined ? moveShape(before, pressed, point) : moveHandle(before, handle, point);
    } else if (isFreehandKind(item.kind)) {
      // Browsers merge several pointer positions into one event. The merged ones keep a fast
      // stroke from turning angular; the list can be empty, and then the event itself counts.
      const events = event.nativeEvent.getCoalescedEvents();
      const samples = (events.length > 0 ? events : [event.nativeEvent]).map((each) => sampleOf(each, rect));
      if (!extendStroke(item, samples, room)) setNotice('Stroke limit reached. Lift to continue drawing.');
    } else current.item = pullShape(item, point, event.shiftKey, natural);
  };

  const move = (event: PointerEvent<HTMLDivElement>) => {
    // Written straight to the element, which saves a render for each move. This also runs while
    // nothing is pressed.
    if (outline.current) {
      const rect = event.currentTarget.getBoundingClientRect();
      outline.current.style.translate = `${event.clientX - rect.left}px ${event.clientY - rect.top}px`;
      outline.current.hidden = false;
    }
    const current = gesture.current;
    if (current?.pointer !== event.pointerId) return;
    follow(current, event);
    showSoon();
  };

  const release = (event: PointerEvent<HTMLDivElement>) => {
    const current = gesture.current;
    if (current?.pointer !== event.pointerId) return;
    // A shape ends where the pointer is lifted; a stroke already has its points from the moves.
    if (!isFreehandKind(current.item.kind)) follow(current, event);
    const { item, changed } = current;
    // The gesture ends before the commit, so the new list is not painted with the same mark still
    // live on top.
    endGesture();
    if (isWorthKeeping(item, changed?.before)) commit(item, changed);
  };

  // The preview's buttons vanish with the point, so focus returns to the surface and its keys go
  // on working.
  const leaveFill = () => {
    setFillPoint(undefined);
    surface.current?.focus({ preventScroll: true });
  };
  const applyFill = () => {
    if (!fill) return;
    commit(fill);
    leaveFill();
  };

  // Enter without a fill and Escape with nothing under way are left to outer handlers.
  const keys = (event: KeyboardEvent) => {
    if (event.key === 'Enter' && fill) applyFill();
    else if (event.key === 'Escape' && (fillPoint || gesture.current)) {
      setFillPoint(undefined);
      endGesture();
    } else return;
    event.preventDefault();
    event.stopPropagation();
  };

  const isBrush = isFreehandKind(tool);
  // A stroke 20 wide on a picture of 4000 pixels shown at 1000 gives an outline of 5. Below 4 it
  // would be hard to see.
  const brush = Math.max(4, (settings.width * display.width) / natural.width);
  const shape = moved?.item ?? selectedShape;
  return (
    <>
      <canvas
        ref={canvas}
        className="drawing"
        style={{ left: area.left, top: area.top, width: area.width, height: area.height }}
      />
      {active && (
        <div
          ref={surface}
          className="drawing-surface"
          role="application"
          aria-label="Drawing canvas"
          tabIndex={0}
          data-tool={isBrush ? 'brush' : tool}
          data-keyboard={isByKeyboard ? '' : undefined}
          {...handlers}
          onPointerDown={press}
          onPointerMove={move}
          onPointerUp={release}
          onPointerCancel={endGesture}
          onLostPointerCapture={() => gesture.current && endGesture()}
          onPointerLeave={() => outline.current && (outline.current.hidden = true)}
          onKeyDown={keys}
        >
          {isBrush && (
            <span
              ref={outline}
              hidden
              className="brush-outline"
              style={{ width: brush, height: brush, margin: -brush / 2 }}
            />
          )}
          {tool === 'edit' &&
            shape?.points.map(([x, y], at) => (
              <span key={at} className="shape-handle" style={{ left: `${x / 100}%`, top: `${y / 100}%` }} />
            ))}
        </div>
      )}
      {fillPoint &&
        stage &&
        createPortal(
          <div className="fill-preview" role="group" aria-label="Fill preview">
            {!fill && <span>No area to fill</span>}
            <button type="button" className="button low quiet" onClick={leaveFill}>
              Cancel
            </button>
            <button type="button" className="button low primary" disabled={!fill} onClick={applyFill}>
              Apply fill
            </button>
          </div>,
          stage,
        )}
      <StageNotice stage={stage} text={notice} />
    </>
  );
}

function fillOptions({ color, width, opacity, tolerance, source }: DrawSettings, items: readonly MarkItem[]) {
  const reference = fillReferenceOf(source, items);
  // Marks without a zone give `zone:undefined`, which matches no numbered reference.
  const selection = items.find(({ zone }) => reference === `zone:${zone}`);
  return {
    style: { color, width, opacity },
    tolerance,
    source: selection ? ('selection' as const) : reference === 'image' ? ('image' as const) : ('drawing' as const),
    selection,
  };
}
