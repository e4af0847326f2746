import { type Following, setFollowing } from '@varnok/shell/thread/following';
import { childrenBetween } from '@varnok/shell/thread/shown-turns';
import { type RefObject, useLayoutEffect, useState } from 'react';

/** Before the id of a turn in that of its element. */
export const TURN_ID = 'code-turn-';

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

/** The turn to go on with; nothing where a thread begins at its end. */
export function useLeftTurn({ conversation, bookmark }: Reading): string | undefined {
  const [turn] = useState(() => (bookmark.place?.conversation === conversation ? bookmark.place.turn : undefined));
  return turn;
}

/** Leads back to the place that was left, before anything is painted, and notes the next one. */
export function useLeftPlace(
  { conversation, bookmark }: Reading,
  scroller: RefObject<HTMLElement | null>,
  list: RefObject<HTMLElement | null>,
  following: Following,
) {
  useLayoutEffect(() => {
    const left = bookmark.place;
    bookmark.place = undefined;
    const area = scroller.current;
    const turns = list.current;
    if (!area || !turns) return undefined;
    const turn = left?.conversation === conversation && document.getElementById(TURN_ID + left.turn);
    if (turn) {
      setFollowing(following, area, false);
      area.scrollTop = turn.offsetTop - left.top;
      following.top = area.scrollTop;
    }
    const leave = () => {
      const { scrollTop } = area;
      const first = turns.children[childrenBetween(turns, scrollTop, scrollTop)[0]];
      if (following.current || !(first instanceof HTMLElement)) return;
      bookmark.place = { conversation, turn: first.id.slice(TURN_ID.length), top: first.offsetTop - scrollTop };
    };
    return leave;
  }, [conversation, bookmark, scroller, list, following]);
}
