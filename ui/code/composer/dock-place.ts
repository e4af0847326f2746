import { focusedElement, isFocusFree } from '@varnok/shell/lib/is-focus-free';
import { type RefObject, useEffect, useLayoutEffect } from 'react';
import { isCovered } from '../workspace/covering';
import { isAtComposer } from '../workspace/keyboard-owner';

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

/** Leads the keyboard to the composer, or to the question in its place. */
export function focusComposer() {
  const dock = document.querySelector('.code .composer-dock');
  const editor = dock?.querySelector<HTMLElement>('.composer-editor');
  if (editor?.checkVisibility()) editor.focus({ preventScroll: true });
  else focusQuestion(dock?.querySelector<HTMLElement>('.card-ask'));
}

/** Leaves the keyboard to the composer of the conversation that is being opened. */
export async function writeAfter(opening: Promise<unknown>) {
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
  await opening;
  // A new composer takes the keyboard by itself, but this may be the one that was there.
  if (isFocusFree()) focusComposer();
}

function focusCanvas() {
  const stage = document.querySelector<HTMLElement>('.code .side-panel-page:not([hidden]) .cv-stage');
  stage?.focus({ preventScroll: true });
}

/** Leads the keyboard into a question. */
export function focusQuestion(card: HTMLElement | null | undefined) {
  // Whoever comes back to it is there already.
  if (card?.contains(document.activeElement)) return;
  const first = card?.querySelector<HTMLElement>('[data-first], .ask-fields input');
  (first ?? card)?.focus({ preventScroll: true });
}

/**
 * Keeps the keyboard on a card whose buttons go out of use, or the next words would be lost
 * until the card is gone. Answers the function that gives it back.
 */
export function keepKeyboard(card: HTMLElement | null): () => void {
  const focused = document.activeElement;
  if (!card || !(focused instanceof HTMLElement) || !card.contains(focused)) return () => undefined;
  card.focus({ preventScroll: true });
  return () => {
    if (document.activeElement === card) focused.focus({ preventScroll: true });
  };
}

/** Whether what appears in the dock by itself may take the keyboard. */
export function mayTakeKeyboard(): boolean {
  return !isCovered() && isAtComposer();
}

/** For what takes a while: answers whether it may take the keyboard at its end, or the user has turned elsewhere. */
export function watchKeyboard(): () => boolean {
  const focused = focusedElement();
  return () => focusedElement() === focused || mayTakeKeyboard();
}

/** Leads the keyboard into a question that comes in the composer's place. */
export function useQuestionFocus(card: RefObject<HTMLElement | null>, isInItsPlace: boolean) {
  useEffect(() => {
    if (isInItsPlace && mayTakeKeyboard()) focusQuestion(card.current);
  }, [card, isInItsPlace]);
  useLayoutEffect(() => {
    const question = card.current;
    return () => {
      if (!question?.contains(document.activeElement)) return;
      // Whoever has answered it below a canvas works on there, and the next one takes nothing either.
      queueMicrotask(() => isCovered() && focusCanvas());
    };
  }, [card]);
}
