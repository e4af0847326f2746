import { useLayoutEffect, useRef } from 'react';
import type { BubbleBody } from './bubble-body';

/** For the button that stands for a bubble: the keyboard stays there when another one takes its place. */
export function useControl(body: BubbleBody) {
  const control = useRef<HTMLButtonElement>(null);
  useLayoutEffect(() => (control.current ? body.keepFocus(control.current) : undefined), [body]);
  return control;
}
