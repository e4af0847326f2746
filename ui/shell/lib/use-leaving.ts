import { useEffect } from 'react';
import { useNewest } from './newest';

/** Calls `leave` when the pointer or the focus goes to something that none of the selectors holds. */
export function useLeaving(selectors: string | undefined, leave: () => void) {
  const newest = useNewest(leave);
  useEffect(() => {
    if (selectors === undefined) return;
    const left = ({ target }: Event) => {
      if (target instanceof Element && !target.closest(selectors)) newest()();
    };
    window.addEventListener('pointerdown', left, true);
    window.addEventListener('focusin', left, true);
    return () => {
      window.removeEventListener('pointerdown', left, true);
      window.removeEventListener('focusin', left, true);
    };
  }, [selectors, newest]);
}
