import { useNewest } from '@varnok/shell/lib/newest';
import { useEffect } from 'react';

/** How to close what is open, the last one at the end. */
const opened: (() => void)[] = [];

/** For what stands open beside the focus too: Escape closes it before it means anything else. */
export function useClosingByEscape(isOpen: boolean, close: () => void) {
  const newest = useNewest(close);
  useEffect(() => {
    if (!isOpen) return;
    const closeNewest = () => newest()();
    opened.push(closeNewest);
    return () => void opened.splice(opened.indexOf(closeNewest), 1);
  }, [isOpen, newest]);
}

/** Closes what was opened last. Answers whether anything was open. */
export function closeLastOpened(): boolean {
  const menu = document.querySelector<HTMLElement>('[popover="auto"]:popover-open');
  if (menu) menu.hidePopover();
  else if (opened.length === 0) return false;
  else opened.at(-1)?.();
  return true;
}
