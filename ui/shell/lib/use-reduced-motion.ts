import { useSyncExternalStore } from 'react';
import { onFirstUse } from './on-first-use';

/** Asked for in each frame of many motions. */
const preference = onFirstUse(() => matchMedia('(prefers-reduced-motion: reduce)'));

function listen(changed: () => void) {
  const query = preference();
  query.addEventListener('change', changed);
  return () => query.removeEventListener('change', changed);
}

export const prefersReducedMotion = () => preference().matches;

/** True while the user wants nothing to move. */
export const useReducedMotion = () => useSyncExternalStore(listen, prefersReducedMotion);
