import { type RefCallback, useCallback } from 'react';
import { useNewest } from './newest';

const NEAR = '400px';

/**
 * For lists too long to be drawn at once. The answer goes to an element behind the rows drawn so far;
 * `more` is called whenever that comes near what is in sight. Give the element a key that
 * changes with the number of rows, or it may stay in sight unnoticed.
 */
export function useNearEnd(more: () => void): RefCallback<Element> {
  const newest = useNewest(more);
  return useCallback(
    (element) => {
      if (!element) return;
      const observer = new IntersectionObserver(([entry]) => entry?.isIntersecting && newest()(), {
        root: scrollerOf(element),
        rootMargin: NEAR,
      });
      observer.observe(element);
      return () => observer.disconnect();
    },
    [newest],
  );
}

/** A margin counts only for the scrolling element itself. */
function scrollerOf(element: Element): Element | null {
  let parent = element.parentElement;
  while (parent && !/auto|scroll/.test(getComputedStyle(parent).overflowY)) parent = parent.parentElement;
  return parent;
}
