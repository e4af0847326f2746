import { useEffect, useState } from 'react';

/** How many of so many are drawn by now: a few more in each frame, so that a large canvas never holds the page up. */
export function useGradually(count: number, atOnce: number): number {
  const [drawn, setDrawn] = useState(atOnce);
  const isComplete = drawn >= count;
  useEffect(() => {
    if (isComplete) return undefined;
    const frame = requestAnimationFrame(() => setDrawn(drawn + atOnce));
    return () => cancelAnimationFrame(frame);
  }, [drawn, isComplete, atOnce]);
  // Once all are there, each new one is drawn at once.
  return isComplete ? Infinity : drawn;
}
