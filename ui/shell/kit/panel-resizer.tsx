import { type CSSProperties, type KeyboardEvent, type PointerEvent, useRef } from 'react';
import './panel-resizer.css';

interface PanelResizerProps {
  /** Current width of the panel; all widths are in pixels. */
  value: number;
  min: number;
  /** Largest width at this moment. */
  max: () => number;
  /** Width after a double click. */
  fallback: number;
  /** 1 when dragging to the right widens the panel, -1 when dragging to the left does. */
  direction: 1 | -1;
  /** Applies a width, at every step of a drag. */
  set: (width: number) => void;
  /** Stores a width, once a gesture is over. */
  save?: (width: number) => void;
  hidden?: boolean;
  /** Given, the panel is put away while it is dragged below half of its width. */
  setHidden?: (hidden: boolean) => void;
  /** Given, the panel is put away when it is let go below half of `fallback`, or when keys make it narrower than `min`. */
  putAway?: () => void;
  label: string;
  /** Id of the panel. */
  controls?: string;
  className?: string;
  style?: CSSProperties;
}

interface Drag {
  x: number;
  /** Width at the start; 0 when the panel was put away. */
  width: number;
  max: number;
  hidden: boolean;
  /** Width applied last, stored at the end. */
  last: number;
  /** Where the pointer is, beyond all limits. */
  asked: number;
}

const STEP = 16;
const BIG_STEP = 64;

function clampWidth(width: number, min: number, max: number): number {
  return Math.round(Math.min(Math.max(width, min), Math.max(min, max)));
}

/** The edge between two columns: dragged, double-clicked or moved with keys. */
export function PanelResizer(props: PanelResizerProps) {
  const { value, min, max, fallback, direction, set, save, hidden = false, setHidden, putAway, label } = props;
  const drag = useRef<Drag | null>(null);

  /** In a window that has become smaller the panel is narrower than it was made. */
  const shownWidth = (most: number) => Math.min(value, Math.max(min, most));
  const settle = (width: number) => {
    const next = clampWidth(width, min, max());
    setHidden?.(false);
    set(next);
    save?.(next);
  };

  const start = (event: PointerEvent<HTMLDivElement>) => {
    if (event.button !== 0) return;
    event.preventDefault();
    const most = max();
    const width = hidden ? 0 : shownWidth(most);
    drag.current = { x: event.clientX, width, max: most, hidden, last: value, asked: width };
    event.currentTarget.setPointerCapture(event.pointerId);
    event.currentTarget.dataset.dragging = '';
  };

  const move = (event: PointerEvent<HTMLDivElement>) => {
    const now = drag.current;
    if (!now) return;
    const width = now.width + (event.clientX - now.x) * direction;
    now.asked = width;
    if (setHidden) {
      if (width < (now.width || fallback) / 2) {
        if (now.hidden) return;
        now.hidden = true;
        if (now.width) {
          // It comes back at the width it had.
          now.last = now.width;
          set(now.width);
        }
        setHidden(true);
        return;
      }
      if (now.hidden) {
        now.hidden = false;
        setHidden(false);
      }
    }
    now.last = clampWidth(width, min, now.max);
    set(now.last);
  };

  const end = (event: PointerEvent<HTMLDivElement>) => {
    const now = drag.current;
    if (!now) return;
    drag.current = null;
    delete event.currentTarget.dataset.dragging;
    if (putAway && event.type === 'pointerup' && now.asked <= fallback / 2) {
      now.last = now.width;
      set(now.width);
      putAway();
    }
    save?.(now.last);
  };

  const press = (event: KeyboardEvent) => {
    const step = (event.shiftKey ? BIG_STEP : STEP) * direction;
    const widths: Record<string, () => number> = {
      ArrowLeft: () => shownWidth(max()) - step,
      ArrowRight: () => shownWidth(max()) + step,
      Home: () => min,
      End: max,
    };
    const width = widths[event.key];
    if (!width) return;
    event.preventDefault();
    const isAtEnd = event.key === 'Home' || (width() < min && shownWidth(max()) <= min);
    if (putAway && isAtEnd) putAway();
    else settle(width());
  };

  return (
    <div
      className={`panel-resizer ${props.className ?? ''}`}
      style={props.style}
      role="separator"
      tabIndex={0}
      aria-orientation="vertical"
      aria-label={label}
      aria-controls={props.controls}
      aria-valuemin={setHidden ? 0 : min}
      aria-valuemax={Math.round(max())}
      aria-valuenow={hidden ? 0 : shownWidth(max())}
      onPointerDown={start}
      onPointerMove={move}
      onPointerUp={end}
      onPointerCancel={end}
      onLostPointerCapture={end}
      onDoubleClick={() => settle(fallback)}
      onKeyDown={press}
    />
  );
}
