import { useEffect, useRef, useState } from 'react';

/** Milliseconds. */
const SHOWN = 1200;

/** True for a moment after `copied` was called; a second call starts the moment anew. */
export function useCopied(shown = SHOWN): [isCopied: boolean, copied: (done?: boolean) => void] {
  const [isCopied, setCopied] = useState(false);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(timer.current), []);
  const copied = (done = true) => {
    clearTimeout(timer.current);
    setCopied(done);
    if (done) timer.current = setTimeout(() => setCopied(false), shown);
  };
  return [isCopied, copied];
}
