import { useLayoutEffect, useRef } from 'react';

/** A control that is disabled while it works loses the focus; whoever uses the keyboard gets it back. */
export function useFocusAfter(busy: boolean) {
  const focused = useRef<Element | null>(null);
  useLayoutEffect(() => {
    if (busy) focused.current = document.activeElement;
    else if (document.activeElement === document.body && focused.current instanceof HTMLElement) {
      focused.current.focus({ preventScroll: true });
    }
  }, [busy]);
}
