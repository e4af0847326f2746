import { Component, type ReactNode, type RefObject } from 'react';

interface HoldPlaceProps {
  scroller: RefObject<HTMLElement | null>;
  /** True while the thread follows its newest content. */
  following: RefObject<boolean>;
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
  override getSnapshotBeforeUpdate(): Place | undefined {
    const scroller = this.props.scroller.current;
    if (!scroller) return undefined;
    const { following } = this.props;
    // A scroll that no event has told of yet: the user is on the way up.
    if (following.current && distanceFromBottom(scroller) > 1) following.current = false;
    return following.current ? undefined : readingPlace(scroller);
  }

  override componentDidUpdate(_: HoldPlaceProps, __: unknown, place: Place | undefined) {
    const scroller = this.props.scroller.current;
    if (!scroller) return;
    if (this.props.following.current) scroller.scrollTop = scroller.scrollHeight;
    else if (place?.element.isConnected) {
      const moved = topIn(scroller, place.element) - place.top;
      if (moved !== 0) scroller.scrollTop += moved;
    }
    this.props.settled();
  }

  override render() {
    return this.props.children;
  }
}

export function distanceFromBottom({ scrollHeight, scrollTop, clientHeight }: Element): number {
  return scrollHeight - scrollTop - clientHeight;
}

function topIn(scroller: Element, element: Element): number {
  return element.getBoundingClientRect().top - scroller.getBoundingClientRect().top;
}

function readingPlace(scroller: Element): Place | undefined {
  const area = scroller.getBoundingClientRect();
  const middle = area.left + area.width / 2;
  // Between two turns there is nothing to hold on to, so look a little further down.
  for (const below of [8, 48, 96]) {
    const element = document.elementFromPoint(middle, area.top + below);
    const turn = element?.closest('.turn');
    if (element && turn && scroller.contains(turn)) return { element, top: topIn(scroller, element) };
  }
  return undefined;
}
