import { type RefObject, useLayoutEffect, useRef, useState } from 'react';

/** Pixels; the style sheet of the rows says the same. */
export const ROW_HEIGHT = 24;
/** Rows are drawn by so many at once, with as many on either side, so that scrolling seldom draws. */
const STEP = 8;

/** The part of a long list that is drawn. */
export interface RowWindow {
  /** Goes to the element that scrolls. */
  readonly ref: RefObject<HTMLDivElement | null>;
  /** The rows to draw, in order, with those that have to be there in any case. */
  readonly shown: (kept: readonly number[]) => number[];
  /** Scrolls as little as it takes. Answers no while the list itself is out of sight. */
  readonly reveal: (row: number) => boolean;
}

/** For lists whose rows all have one height. */
export function useRowWindow(count: number): RowWindow {
  const ref = useRef<HTMLDivElement>(null);
  const [{ from, to }, setRange] = useState({ from: 0, to: 0 });
  const isShown = count > 0;
  useLayoutEffect(() => {
    const list = ref.current;
    if (!list || !isShown) return undefined;
    const measure = () => {
      const first = Math.floor(list.scrollTop / ROW_HEIGHT / STEP) * STEP;
      const last = Math.ceil((list.scrollTop + list.clientHeight) / ROW_HEIGHT / STEP) * STEP;
      const next = { from: Math.max(0, first - STEP), to: last + STEP };
      setRange((range) => (range.from === next.from && range.to === next.to ? range : next));
    };
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(list);
    list.addEventListener('scroll', measure, { passive: true });
    return () => {
      observer.disconnect();
      list.removeEventListener('scroll', measure);
    };
  }, [isShown]);
  return {
    ref,
    shown: (kept) => {
      const rows = new Set(kept.filter((row) => row < count));
      for (let row = from; row < Math.min(to, count); row += 1) rows.add(row);
      return [...rows].sort((a, b) => a - b);
    },
    reveal: (row) => {
      const list = ref.current;
      if (!list?.clientHeight) return false;
      const top = row * ROW_HEIGHT;
      list.scrollTop = Math.max(top + ROW_HEIGHT - list.clientHeight, Math.min(list.scrollTop, top));
      return true;
    },
  };
}
