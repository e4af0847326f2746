import { useNewest } from '@varnok/shell/lib/newest';
import { type RefObject, useEffect } from 'react';
import { isCovered } from '../side-panel/covering';

/** Between the composer, what floats above it and the top of the pane. */
const GAP = 8;

/** Publishes how high a pop-up above the composer may be, as `--room-above`. */
export function useRoomAbove(composer: RefObject<HTMLElement | null>) {
  useEffect(() => {
    const element = composer.current;
    if (!element) return;
    const pane = element.closest('.pane') ?? document.documentElement;
    const measure = () => {
      const room = element.getBoundingClientRect().top - pane.getBoundingClientRect().top - 2 * GAP;
      element.style.setProperty('--room-above', `${Math.max(0, room)}px`);
    };
    const resized = new ResizeObserver(measure);
    resized.observe(element);
    resized.observe(pane);
    return () => resized.disconnect();
  }, [composer]);
}

/** Calls `leave` when the pointer or the focus goes to something that none of the selectors holds. */
export function useLeaving(selectors: string | undefined, leave: () => void) {
  const newest = useNewest(leave);
  useEffect(() => {
    if (selectors === undefined) return;
    const left = ({ target }: Event) => {
      if (target instanceof Element && !target.closest(selectors)) newest()();
    };
    window.addEventListener('pointerdown', left, true);
    window.addEventListener('focusin', left, true);
    return () => {
      window.removeEventListener('pointerdown', left, true);
      window.removeEventListener('focusin', left, true);
    };
  }, [selectors, newest]);
}

/** True when the keyboard would go nowhere, or to a button that was only clicked. */
export function isFocusFree(): boolean {
  const focused = document.activeElement;
  if (!focused || focused === document.body) return true;
  return !focused.matches(':focus-visible, input, textarea, select, [contenteditable="true"]');
}

export function focusComposer() {
  document.querySelector<HTMLElement>('.code .composer-editor')?.focus({ preventScroll: true });
}

/** Leaves the keyboard to the composer of the conversation that is being opened. */
export async function writeAfter(opening: Promise<unknown>) {
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
  await opening;
  // A new composer takes the keyboard by itself, but this may be the one that was there.
  if (isFocusFree()) focusComposer();
}

/** True when the user types into a file or a terminal beside the conversation, which keeps the keyboard. */
export function isWritingElsewhere(): boolean {
  if (isCovered()) return true;
  const field = document.activeElement?.closest('input, textarea, [contenteditable="true"]');
  return !!field && !field.closest('.composer-dock');
}
