import { useEffect, useState } from 'react';

/**
 * Requests may answer in another order than they were sent. `begin` is called
 * before each one; what it gives tells whether the answer is still wanted.
 */
export function newestAnswer() {
  let newest = 0;
  return {
    begin: () => {
      newest += 1;
      const own = newest;
      return () => own === newest;
    },
  };
}

/** The same for a component: once it has gone, no answer is wanted. */
export function useNewestAnswer(): () => () => boolean {
  const [{ begin }] = useState(newestAnswer);
  useEffect(() => () => void begin(), [begin]);
  return begin;
}
