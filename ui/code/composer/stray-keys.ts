import { useEffect } from 'react';

/** Milliseconds. A key this soon after another belongs to the same typing, and doesn't answer a question. */
const PAUSE = 400;
/** Whoever pauses this long may still be in the middle of a sentence. */
const THINKING = 2000;

let lastTyped = Number.NEGATIVE_INFINITY;

export function isTyping(): boolean {
  return performance.now() - lastTyped < THINKING;
}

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
