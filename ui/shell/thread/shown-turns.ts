import { type RefObject, useCallback, useEffect, useLayoutEffect, useReducer, useRef } from 'react';
import { flushSync } from 'react-dom';

/** Turns at the end that are there from the beginning. */
const FIRST = 3;
/** How far beyond the visible part turns are made ready, in pixels. */
const MARGIN = 1200;

/** Positions of the first and last child that lie at least partly between two heights. */
export function childrenBetween(list: Element, from: number, to: number): [first: number, last: number] {
  const { children } = list;
  const topOf = (at: number) => (children[at] as HTMLElement).offsetTop;
  const lastAbove = (height: number) => {
    let low = 0;
    let high = children.length - 1;
    while (low < high) {
      const middle = Math.ceil((low + high) / 2);
      if (topOf(middle) <= height) low = middle;
      else high = middle - 1;
    }
    return low;
  };
  return children.length === 0 ? [0, -1] : [lastAbove(from), lastAbove(to)];
}

/**
 * Which turns of a long session are drawn. It begins with the newest ones; the
 * others stand as empty sections until they come near, one each frame.
 */
export function useShownTurns(
  ids: readonly string[],
  scroller: RefObject<HTMLElement | null>,
  list: RefObject<HTMLElement | null>,
): { isShown: (id: string) => boolean; look: () => void } {
  const shown = useRef(new Set<string>());
  const [, redraw] = useReducer((count: number) => count + 1, 0);
  const frame = useRef<number>(undefined);
  const current = useRef(ids);
  current.current = ids;
  for (const id of ids.slice(-FIRST)) shown.current.add(id);

  const missing = useCallback(
    (margin: number): string[] => {
      if (!scroller.current || !list.current) return [];
      const { scrollTop, clientHeight } = scroller.current;
      const [first, last] = childrenBetween(list.current, scrollTop - margin, scrollTop + clientHeight + margin);
      return current.current.slice(first, last + 1).filter((id) => !shown.current.has(id));
    },
    [scroller, list],
  );

  /** Draws what is in sight at once and what is near little by little. */
  const look = useCallback(() => {
    const inSight = missing(0);
    if (inSight.length > 0) {
      for (const id of inSight) shown.current.add(id);
      flushSync(redraw);
    }
    frame.current ??= requestAnimationFrame(() => {
      frame.current = undefined;
      // The nearest above is the last of those before the visible part.
      const next = missing(MARGIN).at(-1);
      if (next === undefined) return;
      shown.current.add(next);
      redraw();
      look();
    });
  }, [missing]);

  // Short turns may leave room for more before anything is painted.
  useLayoutEffect(() => {
    const inSight = missing(0);
    if (inSight.length === 0) return;
    for (const id of inSight) shown.current.add(id);
    redraw();
  });
  useEffect(() => {
    look();
    return () => {
      if (frame.current !== undefined) cancelAnimationFrame(frame.current);
      frame.current = undefined;
    };
  }, [look]);

  return { isShown: (id) => shown.current.has(id), look };
}
