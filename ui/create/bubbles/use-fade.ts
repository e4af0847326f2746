import { useNewest } from '@varnok/shell/lib/newest';
import { useLayoutEffect, useRef } from 'react';
import type { BubbleBody } from './bubble-body';

interface Fade {
  visible: boolean;
  /** Called once it can be seen whole. */
  entered: () => void;
  /** Called once it can't be seen any more. */
  exited?: () => void;
}

/** For what appears in a bubble, and leaves it, while something else is still below it. */
export function useFade(body: BubbleBody, { visible, entered, exited = () => {} }: Fade) {
  const element = useRef<HTMLDivElement>(null);
  const done = useNewest(visible ? entered : exited);
  useLayoutEffect(
    () => (element.current ? body.fade(element.current, visible, () => done()()) : undefined),
    [body, visible, done],
  );
  return element;
}
