import { type RefObject, useLayoutEffect, useState } from 'react';
import { type Following, setFollowing } from './following';
import { childrenBetween } from './shown-turns';

/** What somebody was reading when the thread went away. */
interface LeftPlace {
  /** Key of the conversation. */
  conversation: string;
  turn: string;
  /** How far the turn began below the top of the visible part, in pixels. */
  top: number;
}

/** Outlives the thread. Whoever opens another conversation meanwhile begins at its end. */
export interface Bookmark {
  place: LeftPlace | undefined;
}

interface Reading {
  conversation: string;
  bookmark: Bookmark;
}

/** The turn to go on with; nothing where a thread begins at its end. Each turn's element names it in `data-turn`. */
export function useLeftTurn({ conversation, bookmark }: Reading): string | undefined {
  const [turn] = useState(() => (bookmark.place?.conversation === conversation ? bookmark.place.turn : undefined));
  return turn;
}

/**
 * Leads back to the place that was left, before anything is painted, and notes the next one. Out of
 * sight a thread has no place, so it is left already when it is hidden.
 */
export function useLeftPlace(
  { conversation, bookmark }: Reading,
  scroller: RefObject<HTMLElement | null>,
  list: RefObject<HTMLElement | null>,
  following: Following,
  visible = true,
) {
  useLayoutEffect(() => {
    if (!visible) return undefined;
    const left = bookmark.place;
    bookmark.place = undefined;
    const area = scroller.current;
    const turns = list.current;
    if (!area || !turns) return undefined;
    const shown = Array.from(turns.children).filter((child) => child instanceof HTMLElement);
    const turn = left?.conversation === conversation && shown.find(({ dataset }) => dataset.turn === left.turn);
    if (turn) {
      setFollowing(following, area, false);
      area.scrollTop = turn.offsetTop - left.top;
      following.top = area.scrollTop;
    }
    const leave = () => {
      const { scrollTop } = area;
      const first = turns.children[childrenBetween(turns, scrollTop, scrollTop)[0]];
      if (following.current || area.clientHeight === 0 || !(first instanceof HTMLElement)) return;
      const { turn } = first.dataset;
      if (turn) bookmark.place = { conversation, turn, top: first.offsetTop - scrollTop };
    };
    return leave;
  }, [conversation, bookmark, scroller, list, following, visible]);
}
