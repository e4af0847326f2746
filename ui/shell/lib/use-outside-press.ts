import { type RefObject, useEffect, useRef } from 'react';

/** Calls `leave` when the pointer is pressed outside an area, as long as something in it is open. */
export function useOutsidePress(area: RefObject<HTMLElement | null>, isOpen: boolean, leave: () => void) {
  const latest = useRef(leave);
  useEffect(() => {
    latest.current = leave;
  });
  useEffect(() => {
    if (!isOpen) return;
    const press = ({ target }: PointerEvent) => {
      if (target instanceof Node && !area.current?.contains(target)) latest.current();
    };
    window.addEventListener('pointerdown', press, true);
    return () => window.removeEventListener('pointerdown', press, true);
  }, [area, isOpen]);
}
