/*
 * Draws a slider from plain elements for the ticks and the thumb, with a native range input for
 * keyboard and screen reader use. A pointer drag is followed by hand: `grab` captures the pointer,
 * `follow` moves the thumb by pixels and `release` rounds its place to the nearest level. At rest
 * the thumb stands where `value` puts it, so the parent has to pass back what `choose` reported,
 * or the thumb returns to the old level.
 */
import { type KeyboardEvent, type PointerEvent, useRef, useState } from 'react';
import { effortLabel } from './efforts';
import './effort-rail.css';

interface EffortRailProps {
  values: readonly string[];
  value: string;
  choose: (value: string) => void;
  name: string;
  /** Nothing is chosen yet: `value` is only where the scale stands. */
  isDefault?: boolean;
  /** A drag chooses at every step, not only where it ends. */
  eager?: boolean;
}

interface Drag {
  pointer: number;
  /** From the pointer to the thumb's middle. */
  grip: number;
}

/** Room for half of the widest thumb. */
const RAIL_END = 40;

/** A scale with one tick a level. */
export function EffortRail({ values, value, choose, name, isDefault = false, eager = false }: EffortRailProps) {
  const rail = useRef<HTMLDivElement>(null);
  const thumb = useRef<HTMLElement>(null);
  const [drag, setDrag] = useState<Drag>();
  const [byPointer, setByPointer] = useState(false);
  /** Middle of the thumb in pixels from the rail's left edge. */
  const [position, setPosition] = useState(0);
  // A value that is not in the list gives -1 and stands at the first level.
  const at = Math.max(0, values.indexOf(value));
  const last = values.length - 1;

  const chooseAt = (index: number) => {
    const next = values[index];
    // With `isDefault` even the level already shown can be chosen, since it was not a choice
    // before. An index outside the list, as in an empty one, does nothing.
    if (next !== undefined && (next !== value || isDefault)) choose(next);
  };
  const track = () => {
    const { left = 0, width = 0 } = rail.current?.getBoundingClientRect() ?? {};
    return { left, start: RAIL_END, end: width - RAIL_END };
  };
  const place = (x: number) => {
    const { left, start, end } = track();
    // In a rail 300 px wide the middle of the thumb stays between 40 and 260.
    return Math.max(start, Math.min(end, x - left));
  };

  const grab = (event: PointerEvent<HTMLInputElement>) => {
    if (drag || event.button !== 0) return;
    // The press is handled here and not by the input, so focus is given by hand too, without
    // scrolling.
    event.preventDefault();
    event.currentTarget.focus({ preventScroll: true });
    event.currentTarget.setPointerCapture(event.pointerId);
    const box = thumb.current?.getBoundingClientRect();
    const isOnThumb = box && event.clientX >= box.left && event.clientX <= box.right;
    // A thumb from 100 to 140 pressed at 130 has a grip of -10: its middle stays at 120 instead of
    // jumping to the pointer. A press beside the thumb brings the middle to the pointer.
    const grip = isOnThumb ? (box.left + box.right) / 2 - event.clientX : 0;
    setDrag({ pointer: event.pointerId, grip });
    setByPointer(true);
    setPosition(place(event.clientX + grip));
  };
  /** Under the middle of the thumb. */
  const chooseUnder = (x: number) => {
    const { start, end } = track();
    // Five levels on a 480 px rail run from 40 to 440: x = 250 gives 210 / 400 * 4 = 2.1, so index
    // 2. The lower bound of 1 avoids dividing by zero on a rail too narrow for both ends.
    chooseAt(Math.round(((x - start) / Math.max(1, end - start)) * last));
  };
  const follow = (event: PointerEvent) => {
    // A second finger has another id and can't move the thumb.
    if (event.pointerId !== drag?.pointer) return;
    const x = place(event.clientX + drag.grip);
    setPosition(x);
    if (eager) chooseUnder(x);
  };
  const release = (event: PointerEvent) => {
    if (event.pointerId !== drag?.pointer) return;
    setDrag(undefined);
    chooseUnder(place(event.clientX + drag.grip));
  };
  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    if (!drag) {
      setByPointer(false);
      return;
    }
    // During a drag no key may change the value as well, and Escape must not reach handlers
    // further up. It ends the drag without choosing; levels an eager rail has already chosen stay.
    event.preventDefault();
    event.stopPropagation();
    if (event.key !== 'Escape') return;
    event.currentTarget.releasePointerCapture(drag.pointer);
    setDrag(undefined);
  };

  // Index 1 of five levels is a share of 0.25. A single level would divide by zero, so it stands
  // at the start.
  const share = last > 0 ? at / last : 0;
  const rest = `calc(${RAIL_END}px + ${share} * (100% - ${2 * RAIL_END}px))`;
  return (
    <div
      ref={rail}
      className="effort-rail"
      data-dragging={drag ? '' : undefined}
      data-pointer={byPointer ? '' : undefined}
      data-default={isDefault ? '' : undefined}
    >
      <span className="effort-ticks" aria-hidden="true" style={{ inset: `0 ${RAIL_END}px` }}>
        {values.map((level, index) => (
          <i key={level} style={{ left: `${(100 * index) / Math.max(1, last)}%` }} />
        ))}
      </span>
      <b ref={thumb} aria-hidden="true" style={{ left: drag ? position : rest }}>
        {effortLabel(value)}
      </b>
      <input
        type="range"
        min={0}
        max={last}
        step={1}
        value={at}
        aria-label={name}
        aria-valuetext={effortLabel(isDefault ? 'default' : value)}
        onChange={(event) => !drag && chooseAt(Number(event.target.value))}
        onPointerDown={grab}
        onPointerMove={follow}
        onPointerUp={release}
        onPointerCancel={() => setDrag(undefined)}
        onLostPointerCapture={() => setDrag(undefined)}
        onKeyDown={onKeyDown}
        onBlur={() => setByPointer(false)}
      />
    </div>
  );
}
