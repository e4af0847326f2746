import { useEffect } from 'react';

/**
 * A question may take the composer's place while the user types. What they go on
 * typing was meant for the message and must not answer it.
 */
const PAUSE = 400;

let lastTyped = Number.NEGATIVE_INFINITY;

/** Follows the typing in the whole page, except for answers themselves. */
export function useTypingWatch() {
  useEffect(() => {
    const typed = ({ target, timeStamp }: KeyboardEvent) => {
      if (target instanceof Element && !target.closest('.card-ask')) lastTyped = timeStamp;
    };
    window.addEventListener('keydown', typed, true);
    return () => window.removeEventListener('keydown', typed, true);
  }, []);
}

/** True for a held key and for one that belongs to the typing before it. */
export function isStrayKey({ repeat, timeStamp }: Pick<KeyboardEvent, 'timeStamp' | 'repeat'>): boolean {
  if (!repeat && timeStamp - lastTyped >= PAUSE) return false;
  lastTyped = timeStamp;
  return true;
}
