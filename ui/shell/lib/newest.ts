import { useCallback, useLayoutEffect, useRef, useState } from 'react';

/** Answers the value of the latest render, for handlers that outlive their own. */
export function useNewest<T>(value: T): () => T {
  const newest = useRef(value);
  useLayoutEffect(() => {
    newest.current = value;
  });
  return useCallback(() => newest.current, []);
}

/** State with a third member that answers its newest value, also before the next render. */
export function useNewestState<T>(initial: T) {
  const [value, setValue] = useState(initial);
  const newest = useRef(value);
  const set = useCallback((next: T) => {
    newest.current = next;
    setValue(next);
  }, []);
  const read = useCallback(() => newest.current, []);
  return [value, set, read] as const;
}
