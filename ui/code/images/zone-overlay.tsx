import { clampNumber } from '@varnok/desktop/shared/values';
import { useNewest } from '@varnok/shell/lib/newest';
import { type KeyboardEvent, type PointerEvent, useEffect, useId, useRef, useState } from 'react';
import { useKeyboardFocus } from './keyboard-focus';
import type { MarkTool } from './mark-mode-bar';
import {
  isZoneMark,
  MARK_UNITS,
  type MarkItem,
  type MarkPoint,
  pointerToMarkPoint,
  type ZoneKind,
  zoneLetter,
  zonePath,
} from './marks-record';
import { StageNotice } from './stage-notice';
import { addedZone, extendLasso, zoneLabelAnchor } from './zone-drawing';
import './zone-overlay.css';

interface ZoneOverlayProps {
  tool: MarkTool;
  /** As shown; none while marks are hidden. */
  items: readonly MarkItem[];
  /** Of the picture on the screen. */
  width: number;
  height: number;
  /** Where notices stand. */
  stage: HTMLElement | null;
  /** Only where zones can be made and removed. */
  onAdd?: (zone: MarkItem) => void;
  onRemove?: (index: number) => void;
  /** Only where the message can name a zone. */
  reference?: (zone: MarkItem) => void;
}

/** Half the side of the gap that an outline leaves for its letter, in screen pixels. */
const LABEL_GAP = 10;
const CROSSHAIR = 150;

/** The marked regions of a picture, and the place to mark them. */
export function ZoneOverlay(props: ZoneOverlayProps) {
  const { tool, items, width, height, stage, onAdd, onRemove, reference } = props;
  const kind: ZoneKind | undefined = onAdd && (tool === 'rectangle' || tool === 'lasso') ? tool : undefined;
  const [drawn, setDrawn] = useState<MarkPoint[]>();
  const [cursor, setCursor] = useState<MarkPoint>([MARK_UNITS / 2, MARK_UNITS / 2]);
  const [corner, setCorner] = useState<MarkPoint>();
  const { isByKeyboard, setIsByKeyboard, handlers } = useKeyboardFocus();
  const [notice, setNotice] = useState<string>();
  const [menu, setMenu] = useState<number>();
  const stroke = useRef<{ pointer: number; points: MarkPoint[] }>(undefined);
  const frame = useRef(0);
  useEffect(() => () => cancelAnimationFrame(frame.current), []);

  const add = (points: MarkPoint[]) => {
    if (!kind) return;
    const added = addedZone({ kind, points }, items);
    if (typeof added === 'string') setNotice(added);
    else onAdd?.(added);
  };

  const cancel = () => {
    stroke.current = undefined;
    cancelAnimationFrame(frame.current);
    setDrawn(undefined);
    setCorner(undefined);
  };
  useEscape(drawn !== undefined || corner !== undefined, cancel);

  const press = (event: PointerEvent<HTMLDivElement>) => {
    if (!kind || !event.isPrimary || event.button !== 0 || event.target !== event.currentTarget) return;
    setIsByKeyboard(false);
    setNotice(undefined);
    setMenu(undefined);
    setCorner(undefined);
    event.currentTarget.setPointerCapture(event.pointerId);
    const point = pointerToMarkPoint(event, event.currentTarget.getBoundingClientRect());
    stroke.current = { pointer: event.pointerId, points: kind === 'lasso' ? [point] : [point, point] };
    setDrawn(stroke.current.points);
  };
  const extend = (event: PointerEvent<HTMLDivElement>, isLast: boolean) => {
    const drawing = stroke.current;
    if (!drawing || drawing.pointer !== event.pointerId) return undefined;
    const point = pointerToMarkPoint(event, event.currentTarget.getBoundingClientRect());
    drawing.points =
      kind === 'lasso' ? extendLasso(drawing.points, point, isLast) : [drawing.points[0] ?? point, point];
    return drawing;
  };
  const move = (event: PointerEvent<HTMLDivElement>) => {
    if (!extend(event, false)) return;
    cancelAnimationFrame(frame.current);
    frame.current = requestAnimationFrame(() => setDrawn(stroke.current?.points));
  };
  const release = (event: PointerEvent<HTMLDivElement>) => {
    const drawing = extend(event, true);
    if (!drawing) return;
    cancel();
    add(drawing.points);
  };

  const keys = (event: KeyboardEvent<HTMLDivElement>) => {
    if (kind !== 'rectangle' || event.target !== event.currentTarget) return;
    const [dx, dy] = ARROWS[event.key] ?? [0, 0];
    if (dx !== 0 || dy !== 0) {
      const step = event.shiftKey ? 500 : 100;
      setCursor(([x, y]) => [clampNumber(x + dx * step, 0, MARK_UNITS), clampNumber(y + dy * step, 0, MARK_UNITS)]);
    } else if (event.key === 'Enter' || event.key === ' ') {
      if (corner) add([corner, cursor]);
      else setNotice(undefined);
      setCorner(corner ? undefined : cursor);
    } else return;
    setIsByKeyboard(true);
    event.preventDefault();
    event.stopPropagation();
  };

  const zones = items.flatMap((item, index) => (isZoneMark(item) ? [{ item, index }] : []));
  const points = drawn ?? (corner && [corner, cursor]);
  const draft: MarkItem | undefined = kind && points && { kind, points };
  return (
    <div
      className="zones"
      data-active={kind && ''}
      data-keyboard={isByKeyboard ? '' : undefined}
      {...(kind === 'rectangle' && {
        tabIndex: 0,
        role: 'application',
        'aria-label': 'Rectangle selection. Move with arrow keys. Press Enter to set each corner.',
      })}
      onPointerDown={press}
      onPointerMove={move}
      onPointerUp={release}
      onPointerCancel={cancel}
      onLostPointerCapture={() => stroke.current && cancel()}
      onKeyDown={keys}
      {...handlers}
    >
      <ZoneOutlines
        zones={zones.map(({ item }) => item)}
        draft={draft}
        width={width}
        height={height}
        cursor={isByKeyboard && kind === 'rectangle' ? cursor : undefined}
      />
      {zones.map(({ item, index }) => (
        <ZoneLabel
          key={item.zone}
          item={item}
          isOpen={menu === item.zone}
          setOpen={(open) => setMenu(open ? item.zone : undefined)}
          reference={reference && (() => reference(item))}
          remove={onRemove && (() => onRemove(index))}
        />
      ))}
      <StageNotice stage={stage} text={notice} />
    </div>
  );
}

const ARROWS: Readonly<Record<string, MarkPoint>> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
};

/** While something is being drawn Escape drops it, wherever the focus is, and closes nothing. */
function useEscape(isDrawing: boolean, cancel: () => void) {
  const newest = useNewest(cancel);
  useEffect(() => {
    if (!isDrawing) return;
    const pressed = (event: globalThis.KeyboardEvent) => {
      if (event.key !== 'Escape') return;
      event.preventDefault();
      event.stopPropagation();
      newest()();
    };
    window.addEventListener('keydown', pressed, true);
    return () => window.removeEventListener('keydown', pressed, true);
  }, [isDrawing, newest]);
}

interface ZoneOutlinesProps {
  zones: readonly MarkItem[];
  draft: MarkItem | undefined;
  width: number;
  height: number;
  cursor: MarkPoint | undefined;
}

function ZoneOutlines({ zones, draft, width, height, cursor }: ZoneOutlinesProps) {
  const id = useId();
  const all = draft ? [...zones, draft] : zones;
  const whole = `M0 0H${MARK_UNITS}V${MARK_UNITS}H0Z`;
  const gapX = (LABEL_GAP * MARK_UNITS) / width;
  const gapY = (LABEL_GAP * MARK_UNITS) / height;
  /** All but the place of the letter; wider than the picture, whose edge may be the outline. */
  const besideLabel = (zone: MarkItem) => {
    const [x, y] = zoneLabelAnchor(zone);
    const far = 2 * MARK_UNITS;
    return `M${-far} ${-far}H${far}V${far}H${-far}ZM${x - gapX} ${y - gapY}H${x + gapX}V${y + gapY}H${x - gapX}Z`;
  };
  const canvas = {
    viewBox: `0 0 ${MARK_UNITS} ${MARK_UNITS}`,
    preserveAspectRatio: 'none',
    'aria-hidden': true,
  };
  return (
    <>
      {all.length > 0 && (
        <svg {...canvas}>
          <mask id={`${id}-outside`}>
            <path d={whole} fill="#fff" />
            {all.map((zone, at) => (
              <path key={at} d={zonePath(zone)} fill="#000" fillRule="evenodd" />
            ))}
          </mask>
          <path d={whole} className="zone-shade" mask={`url(#${id}-outside)`} />
        </svg>
      )}
      <svg {...canvas} className="zone-lines">
        {all.map((zone, at) => (
          <g key={at} clipPath={zone === draft ? undefined : `url(#${id}-${at})`}>
            {zone !== draft && (
              <clipPath id={`${id}-${at}`}>
                <path d={besideLabel(zone)} clipRule="evenodd" />
              </clipPath>
            )}
            <path d={zonePath(zone)} className="zone-outline under" />
            <path d={zonePath(zone)} className="zone-outline" />
          </g>
        ))}
        {cursor && <path d={crosshair(cursor)} className="zone-cursor" />}
      </svg>
    </>
  );
}

function crosshair([x, y]: MarkPoint): string {
  return `M${x - CROSSHAIR} ${y}h${2 * CROSSHAIR}M${x} ${y - CROSSHAIR}v${2 * CROSSHAIR}`;
}

interface ZoneLabelProps {
  item: MarkItem;
  isOpen: boolean;
  setOpen: (open: boolean) => void;
  reference: (() => void) | undefined;
  remove: (() => void) | undefined;
}

function ZoneLabel({ item, isOpen, setOpen, reference, remove }: ZoneLabelProps) {
  const button = useRef<HTMLButtonElement>(null);
  const [x, y] = zoneLabelAnchor(item);
  const letter = zoneLetter(item.zone ?? 0);
  const place = { left: `${x / 100}%`, top: `${y / 100}%` };
  if (!reference && !remove) {
    return (
      <span className="zone-label" style={place}>
        {letter}
      </span>
    );
  }
  return (
    <span
      className="zone-label"
      style={place}
      onBlur={({ currentTarget, relatedTarget }) => !currentTarget.contains(relatedTarget) && setOpen(false)}
      onKeyDown={(event) => {
        if (event.key !== 'Escape' || !isOpen) return;
        event.preventDefault();
        event.stopPropagation();
        setOpen(false);
        button.current?.focus();
      }}
    >
      <button
        ref={button}
        type="button"
        aria-label={`Zone ${letter}`}
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
      >
        {letter}
      </button>
      {isOpen && (
        <span
          className="menu"
          role="group"
          aria-label={`Zone ${letter} actions`}
          data-left={x > MARK_UNITS / 2 ? '' : undefined}
        >
          {reference && (
            <button type="button" className="row" onClick={reference}>
              Insert reference
            </button>
          )}
          {remove && (
            <button
              type="button"
              className="row danger"
              onClick={() => {
                setOpen(false);
                remove();
              }}
            >
              Remove zone
            </button>
          )}
        </span>
      )}
    </span>
  );
}
