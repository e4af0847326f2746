import { Component, type ReactNode, type RefObject } from 'react';
import { type Following, noteScroll, scrollToEnd } from './following';

interface HoldPlaceProps {
  scroller: RefObject<HTMLElement | null>;
  following: Following;
  /** After every change. */
  settled: () => void;
  children: ReactNode;
}

/** An element that the user sees, and how far below the top of the visible part it stands. */
interface Place {
  element: Element;
  top: number;
}

/**
 * Keeps what the user reads where it is when something above it changes, or
 * stays at the end of the thread. Only a class can look at the page in the
 * moment before React changes it.
 */
export class HoldPlace extends Component<HoldPlaceProps> {
  override componentDidMount() {
    this.componentDidUpdate(this.props, undefined, null);
  }

  override getSnapshotBeforeUpdate(): Place | null {
    const scroller = this.props.scroller.current;
    if (!scroller) return null;
    const { following } = this.props;
    // No event may have told yet that the user is on the way up.
    noteScroll(following, scroller);
    return following.current ? null : readingPlace(scroller);
  }

  override componentDidUpdate(_: HoldPlaceProps, __: unknown, place: Place | null) {
    const scroller = this.props.scroller.current;
    // While it is hidden nothing has a place; the old one will be needed again.
    if (!scroller || scroller.clientHeight === 0) return;
    const { following } = this.props;
    if (following.current) scrollToEnd(following, scroller);
    else if (place?.element.isConnected) {
      returnTo(scroller, place);
      following.top = scroller.scrollTop;
    }
    this.props.settled();
  }

  override render() {
    return this.props.children;
  }
}

function topIn(scroller: Element, element: Element): number {
  return element.getBoundingClientRect().top - scroller.getBoundingClientRect().top;
}

/** Scrolls so that the element stands where it stood. */
export function returnTo(scroller: Element, { element, top }: Place) {
  const moved = topIn(scroller, element) - top;
  if (moved !== 0) scroller.scrollTop += moved;
}

/** What the user reads; nothing while that can't be seen. */
export function readingPlace(scroller: Element): Place | null {
  const area = scroller.getBoundingClientRect();
  const middle = area.left + area.width / 2;
  // Between two turns there is nothing to hold on to, so look a little further down.
  for (const below of [8, 48, 96]) {
    const found = document.elementFromPoint(middle, area.top + below);
    const turn = found?.closest('.turn');
    if (!found || !turn || !scroller.contains(turn)) continue;
    const element = nextIfWaiting(turn, area.top) ?? found;
    return { element, top: topIn(scroller, element) };
  }
  return null;
}

/** Whoever scrolls up fast comes to a turn that has yet to be drawn, and to get its height: they read the next one. */
function nextIfWaiting(turn: Element, top: number): Element | undefined {
  const next = turn.nextElementSibling;
  const isWaiting = turn.matches('.waiting') && turn.getBoundingClientRect().top < top;
  return isWaiting && next?.matches('.turn:not(.waiting)') ? next : undefined;
}
