import { type RefObject, useEffect } from 'react';
import { isCovered } from '../workspace/covering';
import { useWorkspace } from '../workspace/workspace';

/** In a narrow window the side panel lies over the pane: whoever goes there with the keyboard, or writes there, sees it. */
export function useUncovering(pane: RefObject<HTMLElement | null>) {
  const { panels } = useWorkspace();
  useEffect(() => {
    const element = pane.current;
    if (!element) return;
    const used = ({ target }: Event) => {
      if (target instanceof Element && target.matches(':focus-visible') && isCovered()) panels.uncover();
    };
    element.addEventListener('focusin', used);
    // The window may have become narrow while the user was writing.
    element.addEventListener('beforeinput', used);
    return () => {
      element.removeEventListener('focusin', used);
      element.removeEventListener('beforeinput', used);
    };
  }, [pane, panels]);
}
