import { useLayoutEffect, useRef } from 'react';

/**
 * A control that is disabled while it works loses the focus; whoever uses the keyboard gets it back. A
 * button that has nothing left to do stays disabled: then it goes to the first field of its form.
 */
export function useFocusAfter(busy: boolean) {
  const focused = useRef<Element | null>(null);
  useLayoutEffect(() => {
    if (busy) focused.current = document.activeElement;
    else if (document.activeElement === document.body && focused.current instanceof HTMLElement) {
      const field = focused.current.closest('form')?.querySelector<HTMLElement>('.field');
      const next = focused.current.matches(':disabled') ? field : focused.current;
      next?.focus({ preventScroll: true });
    }
  }, [busy]);
}
