import { type RefObject, useEffect } from 'react';
import { flushSync } from 'react-dom';
import { focusQuestion } from '../composer/dock-place';
import { isCovered } from '../workspace/covering';
import { useWorkspace } from '../workspace/workspace';
import { hasModal } from '../workspace/workspace-keys';

/** Of a question the visible part may be too little to answer it. */
const USED = ':focus-visible, .card-ask, .card-ask *';

/** In a narrow window the side panel lies over the pane: whoever goes there with the keyboard, or writes there, sees it. */
export function useUncovering(pane: RefObject<HTMLElement | null>) {
  const { panels, store } = useWorkspace();
  useEffect(() => {
    const element = pane.current;
    if (!element) return;
    const used = ({ target }: Event) => {
      if (target instanceof Element && target.matches(USED) && isCovered()) panels.uncover();
    };
    // The window may have become narrow while the user was there.
    const events = ['focusin', 'beforeinput', 'click'];
    for (const event of events) element.addEventListener(event, used);
    return () => {
      for (const event of events) element.removeEventListener(event, used);
    };
  }, [pane, panels]);

  // F6 leads to the question that waits, wherever the user is and whatever lies over it.
  useEffect(() => {
    const pressed = (event: KeyboardEvent) => {
      const question = pane.current?.querySelector<HTMLElement>('.composer-dock .card-ask');
      if (event.key !== 'F6' || !question || hasModal()) return;
      event.preventDefault();
      // A terminal or a page would take it, too.
      event.stopImmediatePropagation();
      // Below Plugins nothing takes the keyboard.
      flushSync(() => store.setState({ page: undefined }));
      panels.uncover();
      focusQuestion(question);
    };
    window.addEventListener('keydown', pressed, true);
    return () => window.removeEventListener('keydown', pressed, true);
  }, [pane, panels, store]);
}
