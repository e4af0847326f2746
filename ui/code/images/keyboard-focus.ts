import { type FocusEvent, useMemo, useState } from 'react';

/**
 * Whether the keyboard led to an area that is mostly drawn on. The browser would show
 * the focus there as soon as a key chooses a tool, and keep it around the next strokes.
 */
export function useKeyboardFocus() {
  const [isByKeyboard, setIsByKeyboard] = useState(false);
  const handlers = useMemo(
    () => ({
      onFocus: ({ target, currentTarget }: FocusEvent) =>
        setIsByKeyboard(target === currentTarget && target.matches(':focus-visible')),
      onBlur: () => setIsByKeyboard(false),
    }),
    [],
  );
  return { isByKeyboard, setIsByKeyboard, handlers };
}
