import { desktop } from '@varnok/shell/bridge';
import { useNewest } from '@varnok/shell/lib/newest';
import {
  type KeyboardEvent as KeyPress,
  type MouseEvent,
  type PointerEvent,
  useEffect,
  useLayoutEffect,
  useRef,
} from 'react';

/** Milliseconds. A key this soon after another belongs to the same typing, and doesn't answer a question. */
const PAUSE = 400;
/** Whoever pauses this long may still be in the middle of a sentence. */
const THINKING = 2000;

let lastTyped = Number.NEGATIVE_INFINITY;
let lastDrawn = Number.NEGATIVE_INFINITY;

/** Keys that move and choose layers write no words. */
export function isTyping(): boolean {
  return lastTyped !== lastDrawn && performance.now() - lastTyped < THINKING;
}

/**
 * Follows the typing in the whole page, except for answers themselves. Signs typed on a card
 * that asks are for the message: `write` brings the composer under the keyboard.
 */
export function useTypingWatch(write: (card: Element) => void) {
  const newest = useNewest(write);
  useEffect(() => {
    const typed = (event: KeyboardEvent) => {
      const { key, target, timeStamp } = event;
      // They write nothing, and lead into the card that is to be answered next.
      if (key === 'Tab' || key === 'Shift' || key === 'F6') return;
      const card = target instanceof Element ? target.closest('.card-ask') : null;
      if (card && !isForMessage(event)) return;
      lastTyped = timeStamp;
      if (target instanceof Element && target.matches('.cv-stage')) lastDrawn = timeStamp;
      if (!card) return;
      // The sign goes where the keyboard is at the end of this event.
      event.stopPropagation();
      newest()(card);
    };
    window.addEventListener('keydown', typed, true);
    return () => window.removeEventListener('keydown', typed, true);
  }, [newest]);
}

/** A sign that no part of the card itself takes. */
function isForMessage(event: KeyboardEvent): boolean {
  const { key, ctrlKey, metaKey, altKey } = event;
  // A dead key has its sign with the next one.
  if ((key.length !== 1 && key !== 'Dead') || answers(event) || isField(event.target)) return false;
  // Some signs need Alt, or Ctrl and Alt together.
  if (event.getModifierState('AltGraph')) return true;
  return !ctrlKey && !metaKey && (!altKey || desktop.platform === 'darwin');
}

/** Enter and Space answer a question, and the keys that its card names. */
function answers({ key, target }: Pick<KeyboardEvent, 'key' | 'target'>): boolean {
  if (key === 'Enter') return true;
  if (isField(target) || !(target instanceof Element)) return false;
  return key === ' ' || target.closest<HTMLElement>('.card-ask')?.dataset.keys?.includes(key) === true;
}

function isField(target: EventTarget | null): boolean {
  return target instanceof Element && target.matches('input:not([type="radio"], [type="checkbox"])');
}

/** For the element of a card that asks: a key or a click that was meant for what stood there before answers nothing. */
export function useAnswerGuard() {
  const shownAt = useRef(Number.POSITIVE_INFINITY);
  const pressedAt = useRef(Number.NEGATIVE_INFINITY);
  useLayoutEffect(() => {
    // On a busy computer it is drawn long after it is there.
    const frame = requestAnimationFrame(() => {
      shownAt.current = performance.now();
    });
    return () => cancelAnimationFrame(frame);
  }, []);
  const isEarly = (time: number) => time - shownAt.current < PAUSE;
  const refuse = (event: KeyPress | MouseEvent) => {
    event.preventDefault();
    event.stopPropagation();
  };
  return {
    onPointerDownCapture({ nativeEvent }: PointerEvent) {
      pressedAt.current = nativeEvent.timeStamp;
    },
    onClickCapture(event: MouseEvent) {
      // A slow press counts from its beginning; keys click without one.
      if (isEarly(event.detail > 0 ? pressedAt.current : event.nativeEvent.timeStamp)) refuse(event);
    },
    onKeyDownCapture(event: KeyPress) {
      const { nativeEvent } = event;
      if (!answers(nativeEvent)) return;
      if (nativeEvent.isComposing || isStrayKey(nativeEvent) || isEarly(nativeEvent.timeStamp)) refuse(event);
    },
  };
}

/** True for a held key and for one that belongs to the typing before it. */
function isStrayKey({ repeat, timeStamp }: KeyboardEvent): boolean {
  if (!repeat && timeStamp - lastTyped >= PAUSE) return false;
  lastTyped = timeStamp;
  return true;
}
