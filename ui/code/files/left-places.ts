import { type RefObject, useLayoutEffect } from 'react';

/** How far each document was scrolled, in pixels. */
const places = new Map<string, number>();

/**
 * For the element that scrolls a document. Another product, an editor or a closed tab ends its
 * view; the next one begins where the last was left. `isShown` once there is something to scroll.
 */
export function useLeftPlace(scroller: RefObject<HTMLElement | null>, document: string, isShown: boolean) {
  useLayoutEffect(() => {
    const element = scroller.current;
    if (!element || !isShown) return;
    element.scrollTop = places.get(document) ?? element.scrollTop;
    const note = () => {
      // Out of sight it stands at its top.
      if (element.clientHeight > 0) places.set(document, element.scrollTop);
    };
    element.addEventListener('scroll', note);
    return () => element.removeEventListener('scroll', note);
  }, [scroller, document, isShown]);
}
