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

/** Where a turn stands that isn't drawn; nothing for one that is. */
export interface TurnPlace {
  /** Pixels. */
  height?: number;
}

/** About as high as a turn, until it was drawn once. */
const USUAL_HEIGHT = 320;
/** Turns this many screens away are let go of. */
const FAR = 3;
/** Milliseconds without any movement after which that begins. */
const REST = 500;
const AT_ONCE = 8;
/** What would be lost: text in a field, something unfolded or played. */
const IN_USE = 'details[open] > summary:not([hidden]), [aria-expanded="true"], input, textarea, video, audio';

/** Marks a turn to which the user will come back. */
export const KEPT_TURN = 'data-kept';

function isInUse(turn: Element): boolean {
  if (turn.hasAttribute(KEPT_TURN)) return true;
  const selection = document.getSelection();
  const isSelected = selection?.isCollapsed === false && selection.containsNode(turn, true);
  return isSelected || turn.contains(document.activeElement) || turn.querySelector(IN_USE) !== null;
}

/**
 * Which turns of a long session are drawn: the newest ones and those near what is
 * seen. The others stand as empty sections until they come near, one each frame.
 */
export function useShownTurns(
  ids: readonly string[],
  scroller: RefObject<HTMLElement | null>,
  list: RefObject<HTMLElement | null>,
  /** Drawn from the beginning, too. */
  first?: string,
): { placeOf: (id: string) => TurnPlace; look: () => void } {
  const shown = useRef(new Set(first === undefined ? [] : [first]));
  const heights = useRef(new Map<string, number>());
  const [, redraw] = useReducer((count: number) => count + 1, 0);
  const frame = useRef<number>(undefined);
  const tidying = useRef<ReturnType<typeof setTimeout>>(undefined);
  const current = useRef(ids);
  current.current = ids;
  for (const id of ids.slice(-FIRST)) shown.current.add(id);

  /** Positions of the turns at most so many pixels from what is seen. */
  const near = useCallback(
    (margin: number): [number, number] => {
      if (!scroller.current || !list.current) return [0, -1];
      const { scrollTop, clientHeight } = scroller.current;
      return childrenBetween(list.current, scrollTop - margin, scrollTop + clientHeight + margin);
    },
    [scroller, list],
  );
  const missing = useCallback(
    (margin: number): string[] => {
      const [first, last] = near(margin);
      return current.current.slice(first, last + 1).filter((id) => !shown.current.has(id));
    },
    [near],
  );
  /** Answers whether there was one to let go of. */
  const letGo = useCallback((): boolean => {
    const height = scroller.current?.clientHeight ?? 0;
    // Out of sight nothing has the height that it will have.
    const isSeen = scroller.current?.checkVisibility({ visibilityProperty: true }) === true;
    if (!isSeen || shown.current.size <= FIRST) return false;
    const [first, last] = near(Math.max(FAR * height, 2 * MARGIN));
    const end = current.current.length - FIRST;
    const at = current.current.findIndex((id, place) => {
      if (place >= end || (place >= first && place <= last) || !shown.current.has(id)) return false;
      const turn = list.current?.children[place];
      return turn !== undefined && !isInUse(turn);
    });
    const turn = list.current?.children[at];
    const id = current.current[at];
    if (!turn || id === undefined) return false;
    heights.current.set(id, turn.getBoundingClientRect().height);
    shown.current.delete(id);
    return true;
  }, [near, scroller, list]);

  /** Once nothing moves: while a panel opens, turns have heights that they will not keep. */
  const tidySoon = useCallback(() => {
    clearTimeout(tidying.current);
    tidying.current = setTimeout(() => {
      let count = 0;
      while (count < AT_ONCE && letGo()) count += 1;
      if (count === 0) return;
      redraw();
      tidySoon();
    }, REST);
  }, [letGo]);

  /** Draws what is in sight at once and what is near little by little. */
  const look = useCallback(() => {
    tidySoon();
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
  }, [missing, tidySoon]);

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
      clearTimeout(tidying.current);
    };
  }, [look]);

  return {
    placeOf: (id) => ({ height: shown.current.has(id) ? undefined : (heights.current.get(id) ?? USUAL_HEIGHT) }),
    look,
  };
}
