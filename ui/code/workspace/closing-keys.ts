import { useNewest } from '@varnok/shell/lib/newest';
import { onFirstUse } from '@varnok/shell/lib/on-first-use';
import { useEffect } from 'react';

/** How to close what is open, the last one at the end. */
const opened: (() => void)[] = [];

/** Whoever wants to close something is about to press Escape when it goes by itself. */
const ABOUT_TO_CLOSE_MS = 1500;
/** When something last went by itself. */
let wentAt = -Infinity;

/** Whether the user is pressing something: what goes at that moment, they close. */
const press = onFirstUse(() => {
  const state = { isHandled: false };
  const begin = () => {
    state.isHandled = true;
    setTimeout(() => (state.isHandled = false));
  };
  for (const type of ['keydown', 'pointerdown', 'click']) window.addEventListener(type, begin, true);
  return state;
});

/** For what stands open beside the focus too: Escape closes it before it means anything else. */
export function useClosingByEscape(isOpen: boolean, close: () => void) {
  const newest = useNewest(close);
  useEffect(() => {
    if (!isOpen) return;
    press();
    const closeNewest = () => newest()();
    opened.push(closeNewest);
    return () => {
      opened.splice(opened.indexOf(closeNewest), 1);
      if (!press().isHandled) wentAt = performance.now();
    };
  }, [isOpen, newest]);
}

/** Closes what was opened last. Answers whether anything was open, up to this moment. */
export function closeLastOpened(): boolean {
  const menu = document.querySelector<HTMLElement>('[popover="auto"]:popover-open');
  const hasJustGone = performance.now() - wentAt < ABOUT_TO_CLOSE_MS;
  wentAt = -Infinity;
  if (menu) menu.hidePopover();
  else if (opened.length === 0) return hasJustGone;
  else opened.at(-1)?.();
  return true;
}
