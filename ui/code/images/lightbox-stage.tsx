import { Icon } from '@varnok/shell/kit/icon';
import { IconButton } from '@varnok/shell/kit/icon-button';
import { useNewest } from '@varnok/shell/lib/newest';
import { type Offset, wheelDistance, wheelZoom } from '@varnok/shell/lib/zoom';
import { type MouseEvent, type PointerEvent, useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { type DrawSettings, turnStrokeWidth } from './draw-settings';
import { MarkDrawingLayer } from './drawing-layer';
import type { DrawnArea } from './drawing-painter';
import type { LightboxChange, LightboxState } from './lightbox-state';
import {
  canZoom,
  clampView,
  type LightboxFrame,
  pictureBox,
  REST_ABOVE_CENTRE,
  stageOf,
  zoomOf,
  zoomTo,
} from './lightbox-view';
import { type ImageSize, isZoneMark, type MarkItem } from './marks-record';
import { StageNotice } from './stage-notice';
import type { MarkEditing } from './use-mark-editing';
import { ZoneOverlay } from './zone-overlay';

interface LightboxStageProps {
  id: string;
  /** Address of the picture. */
  source: string;
  alt: string;
  hasLostMarks: boolean;
  /** Marks that belong to what is looked at, hidden or not. */
  items: readonly MarkItem[];
  state: LightboxState;
  update: (change: LightboxChange) => void;
  frame: LightboxFrame;
  setStageSize: (size: ImageSize) => void;
  settings: DrawSettings;
  change: (settings: Partial<DrawSettings>) => void;
  /** Absent where marks are only shown. */
  editing: MarkEditing | undefined;
  reference: ((zone: MarkItem) => void) | undefined;
  zoneRemoved: () => void;
  previous: (() => void) | undefined;
  next: (() => void) | undefined;
  zoomStep: (direction: 1 | -1) => void;
  close: () => void;
}

interface PanGesture {
  pointer: number;
  /** Where the pointer was last. */
  x: number;
  y: number;
  /** Where it was pressed; it has to leave this place before the picture moves. */
  pressed?: Offset;
}

const MAIN_BUTTON = 0;
const SECOND_BUTTON = 2;
/** Pixels. */
const DRAG_START = 4;
/** Height of a page for devices that turn by pages. */
const PAGE = 100;
const WHEEL = { factor: 0.0018, most: 150 };
const NONE: never[] = [];

/** The picture with what lies on it, moved by dragging and zoomed by the wheel. */
export function LightboxStage(props: LightboxStageProps) {
  const { id, source, alt, items, state, update, frame, setStageSize, settings, change, editing, close } = props;
  const { tool, showsMarks, size, isHolding, hasFailed } = state;
  const [stage, setStage] = useState<HTMLDivElement | null>(null);
  const [image, setImage] = useState<HTMLImageElement | null>(null);
  const [isDragging, setIsDragging] = useState(false);
  const pan = useRef<PanGesture>(undefined);
  /** Where a press beside the picture began; a click there closes. */
  const pressedBeside = useRef<Offset>(undefined);
  const turned = useRef(0);

  useEffect(() => {
    if (!stage) return;
    const measure = () => setStageSize({ width: stage.clientWidth, height: stage.clientHeight });
    measure();
    const sizes = new ResizeObserver(measure);
    sizes.observe(stage);
    return () => sizes.disconnect();
  }, [stage, setStageSize]);

  const view = clampView(state.view, frame);
  const zoom = zoomOf(view, frame);
  const box = pictureBox(view, frame);
  const area = useVisibleArea(box, frame);

  const wheel = useNewest((event: WheelEvent) => {
    if (event.deltaY === 0) return;
    event.preventDefault();
    if (pan.current || event.buttons !== 0 || !size || !stage) return;
    const distance = wheelDistance(event, PAGE);
    if (tool === 'draw' && settings.tool === 'ink' && (event.ctrlKey || event.metaKey)) {
      const { width, rest } = turnStrokeWidth(settings.width, turned.current - distance);
      turned.current = rest;
      change({ width });
      return;
    }
    turned.current = 0;
    const { left, top, width, height } = stage.getBoundingClientRect();
    const anchor = {
      x: event.clientX - left - width / 2,
      y: event.clientY - top - height / 2 + REST_ABOVE_CENTRE,
    };
    update((now) => {
      const from = clampView(now.view, frame);
      return { view: zoomTo(from, frame, wheelZoom(zoomOf(from, frame), distance, WHEEL), anchor) };
    });
  });
  useEffect(() => {
    const turn = (event: WheelEvent) => wheel()(event);
    // React's own wheel handlers can't keep the page from scrolling.
    stage?.addEventListener('wheel', turn, { passive: false });
    return () => stage?.removeEventListener('wheel', turn);
  }, [stage, wheel]);

  const press = (event: PointerEvent<HTMLDivElement>) => {
    const { button, pointerId, clientX: x, clientY: y, currentTarget, target } = event;
    pressedBeside.current = button === MAIN_BUTTON && target === currentTarget && !isHolding ? { x, y } : undefined;
    if (!size || pan.current) return;
    const isOnControl = target instanceof Element && target.closest('button, a') !== null;
    const isMainPan = button === MAIN_BUTTON && (isHolding || tool === 'view') && !isOnControl;
    if (!isMainPan && button !== SECOND_BUTTON) return;
    // What lies on the picture must not draw.
    event.stopPropagation();
    currentTarget.setPointerCapture(pointerId);
    pan.current = { pointer: pointerId, x, y, ...(isMainPan && { pressed: { x, y } }) };
    if (!isMainPan) setIsDragging(true);
  };
  const move = ({ pointerId, clientX, clientY }: PointerEvent) => {
    // Whoever draws may begin beside the picture.
    if (pressedBeside.current && isFarFrom(pressedBeside.current, clientX, clientY)) pressedBeside.current = undefined;
    const gesture = pan.current;
    if (gesture?.pointer !== pointerId) return;
    if (gesture.pressed) {
      if (!isFarFrom(gesture.pressed, clientX, clientY)) return;
      gesture.pressed = undefined;
      setIsDragging(true);
    }
    const dx = clientX - gesture.x;
    const dy = clientY - gesture.y;
    Object.assign(gesture, { x: clientX, y: clientY });
    update((now) => {
      const from = clampView(now.view, frame);
      return { view: clampView({ ...from, x: from.x + dx, y: from.y + dy }, frame) };
    });
  };
  const endPan = useCallback(() => {
    pan.current = undefined;
    setIsDragging(false);
  }, []);
  // The next picture doesn't go on where this one was dragged.
  useEffect(() => endPan, [id, endPan]);
  const click = ({ target, currentTarget }: MouseEvent) => {
    if (pressedBeside.current && target === currentTarget) close();
    pressedBeside.current = undefined;
  };

  const visible = showsMarks ? items : NONE;
  const isDrawing = editing !== undefined && tool === 'draw';
  const hasDrawing = visible.some((item) => !isZoneMark(item));
  const canMove = size !== undefined && (isHolding || tool === 'view');
  return (
    <div
      ref={setStage}
      className="lightbox-stage"
      data-hand={isDragging ? 'closed' : canMove ? 'open' : undefined}
      data-drawing={isDrawing ? '' : undefined}
      onPointerDownCapture={press}
      onPointerMove={move}
      onPointerUp={endPan}
      onPointerCancel={endPan}
      onLostPointerCapture={endPan}
      onClick={click}
      onContextMenu={(event) => event.preventDefault()}
    >
      {hasFailed && (
        <div className="blank">
          <Icon name="image-off" />
          <p role="alert">This picture can't be shown.</p>
        </div>
      )}
      <div
        className="lightbox-picture"
        style={{
          left: box.x,
          top: box.y,
          width: box.width,
          height: box.height,
          visibility: size ? undefined : 'hidden',
        }}
      >
        <img
          key={id}
          ref={setImage}
          src={source}
          alt={alt}
          draggable={false}
          onLoad={({ currentTarget: { naturalWidth: width, naturalHeight: height } }) =>
            update({ size: { width, height } })
          }
          onError={() => update({ hasFailed: true })}
        />
        {area && image && (
          <>
            {(editing || items.length > 0) && (
              <ZoneOverlay
                key={`${id} ${tool} ${showsMarks}`}
                tool={tool}
                items={visible}
                width={box.width}
                height={box.height}
                stage={stage}
                onAdd={editing && ((zone) => editing.set([...visible, zone]))}
                onRemove={
                  editing &&
                  ((index) => {
                    editing.set(visible.filter((_, at) => at !== index));
                    props.zoneRemoved();
                  })
                }
                reference={props.reference}
              />
            )}
            {showsMarks && (isDrawing || hasDrawing) && (
              <MarkDrawingLayer
                settings={settings}
                items={visible}
                area={area}
                image={image}
                active={isDrawing}
                stage={stage}
                replace={editing?.set ?? ignore}
              />
            )}
          </>
        )}
      </div>
      <StageNotice stage={stage} text={props.hasLostMarks ? "The marks on this picture can't be read." : undefined} />
      {props.previous && (
        <IconButton
          className="lightbox-step"
          label="Previous"
          icon="chevron-left"
          shortcut="Left"
          onClick={props.previous}
        />
      )}
      {props.next && (
        <IconButton className="lightbox-step" label="Next" icon="chevron-right" shortcut="Right" onClick={props.next} />
      )}
      <div className="lightbox-zoom" role="group" aria-label="Zoom">
        <IconButton
          label="Zoom out"
          icon="minus"
          shortcut="-"
          disabled={!size || !canZoom(view, frame, -1)}
          onClick={() => props.zoomStep(-1)}
        />
        <button
          type="button"
          className="chip number"
          aria-label="Actual size"
          aria-description={`${Math.round(zoom * 100)} %`}
          data-tooltip="Actual size"
          data-tooltip-shortcut="0"
          onClick={() => update({ view: { zoom: 1, x: 0, y: 0 } })}
        >
          {Math.round(zoom * 100)} %
        </button>
        <IconButton
          label="Zoom in"
          icon="plus"
          shortcut="+"
          disabled={!size || !canZoom(view, frame, 1)}
          onClick={() => props.zoomStep(1)}
        />
      </div>
    </div>
  );
}

const ignore = () => undefined;

function isFarFrom({ x, y }: Offset, toX: number, toY: number): boolean {
  return Math.hypot(toX - x, toY - y) >= DRAG_START;
}

/** The part of the picture that the stage shows; the same object as long as it is the same part. */
function useVisibleArea({ x, y, width, height }: Offset & ImageSize, { natural, viewport }: LightboxFrame) {
  const stage = stageOf(viewport);
  const left = Math.max(0, -x);
  const top = Math.max(0, -y);
  const right = Math.max(left + 1, Math.min(width, stage.width - x));
  const bottom = Math.max(top + 1, Math.min(height, stage.height - y));
  return useMemo(
    (): DrawnArea | undefined =>
      natural && { left, top, width: right - left, height: bottom - top, display: { width, height }, natural },
    [natural, left, top, right, bottom, width, height],
  );
}
