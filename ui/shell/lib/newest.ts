import { useCallback, useLayoutEffect, useRef } from 'react';

/** Answers the value of the latest render, for handlers that outlive their own. */
export function useNewest<T>(value: T): () => T {
  const newest = useRef(value);
  useLayoutEffect(() => {
    newest.current = value;
  });
  return useCallback(() => newest.current, []);
}
