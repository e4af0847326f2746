import { desktop } from '@varnok/shell/bridge';
import { chatErrorText } from '@varnok/shell/errors/error-kinds';
import { type RefObject, useEffect, useLayoutEffect, useRef } from 'react';
import type { ThreadPlace } from '../thread/thread-list';
import type { Turn } from '../turns/turn';
import { expandedCanvas } from '../workspace/expanded-canvas';
import { NO_SPOTLIGHT, type Spotlight, spotlightCutouts } from '../workspace/spotlight-mask';
import { useExpandedCanvas } from '../workspace/use-expanded-canvas';
import { useWorkspace, useWorkspaceState } from '../workspace/workspace';

const WRITTEN_IN = '.dock :is([contenteditable="true"], .composer-editor, textarea)';
/** Whoever turns to a question wants to see what led to it, except for a click on its answers. */
const TURNED_TO = '.dock .card-ask, .dock .card-ask :is(input, :focus-visible)';

/** Over an expanded canvas the conversation comes when it is needed, and goes when the user turns back. */
export function useCanvasChat(
  pane: RefObject<HTMLElement | null>,
  thread: RefObject<ThreadPlace | null>,
  latest: Turn | undefined,
) {
  const { canvas } = useWorkspace();
  const expanded = useExpandedCanvas();
  const isExpanded = expanded !== undefined;
  useThreadPlace(thread, isExpanded, expanded?.hasChat ?? false);
  useSpotlight(pane);
  const failed = latest?.error ? latest.id : undefined;
  const reason = latest?.error && (latest.error.cause ?? chatErrorText(latest.error));
  useEffect(() => {
    if (failed !== undefined && reason) canvas.showFailure(reason);
  }, [canvas, failed, reason]);

  useEffect(() => {
    const element = pane.current;
    if (!isExpanded || !element) return undefined;
    const focused = ({ target, relatedTarget }: FocusEvent) => {
      if (!(target instanceof Element)) return;
      if (target.closest(WRITTEN_IN)) canvas.openChat();
      // From a pressed answer the keyboard goes to the card around it, until that is gone.
      else if (target.matches(TURNED_TO) && !target.contains(relatedTarget as Node | null)) canvas.openQuestion();
    };
    // The pane itself, beside thread and composer.
    const pressed = ({ target }: Event) => {
      if (target === element) canvas.closeChat();
    };
    element.addEventListener('focusin', focused);
    element.addEventListener('pointerdown', pressed);
    return () => {
      element.removeEventListener('focusin', focused);
      element.removeEventListener('pointerdown', pressed);
    };
  }, [pane, canvas, isExpanded]);
}

/** The chat over the canvas shows the newest words; beside it the thread stands where it was. */
function useThreadPlace(thread: RefObject<ThreadPlace | null>, isExpanded: boolean, hasChat: boolean) {
  const { store } = useWorkspace();
  const back = useRef<() => void>(undefined);
  // Before the page changes for it.
  useEffect(
    () =>
      store.subscribe((state, last) => {
        if (expandedCanvas(state) !== undefined && expandedCanvas(last) === undefined) {
          back.current = thread.current?.keep();
        }
      }),
    [store, thread],
  );
  useLayoutEffect(() => {
    if (!isExpanded) back.current?.();
  }, [isExpanded]);
  useEffect(() => {
    if (!hasChat) return undefined;
    const frame = requestAnimationFrame(() => thread.current?.toEnd());
    return () => cancelAnimationFrame(frame);
  }, [hasChat, thread]);
}

/** Keeps the layers that the draft names clear while the conversation lies over them. */
function useSpotlight(pane: RefObject<HTMLElement | null>) {
  const expanded = useExpandedCanvas();
  const refs = useWorkspaceState(({ canvasRefs }) => canvasRefs);
  const canvasId = expanded?.hasChat ? expanded.canvasId : undefined;
  useEffect(() => {
    const element = pane.current;
    const named = refs.filter((ref) => ref.canvasId === canvasId).flatMap(({ layerIds }) => layerIds);
    if (!element || canvasId === undefined || named.length === 0) return undefined;
    const layerIds = [...new Set(named)];
    let shown: Spotlight | undefined;
    const show = (spotlight: Spotlight) => {
      if (spotlight.maskUrl === shown?.maskUrl && spotlight.overlapsThread === shown?.overlapsThread) return;
      shown = spotlight;
      element.style.setProperty('--cv-spotlight-mask', spotlight.maskUrl ?? 'none');
      element.toggleAttribute('data-canvas-spotlight-overlap', spotlight.overlapsThread);
    };
    const measure = () => show(spotlightCutouts(element, canvasId, layerIds));
    let frame = 0;
    const measureSoon = () => {
      cancelAnimationFrame(frame);
      frame = requestAnimationFrame(measure);
    };
    measure();
    measureSoon();
    const sizes = new ResizeObserver(measure);
    sizes.observe(element);
    window.addEventListener('resize', measure);
    const stop = desktop.canvas.onUpdated((event) => event.canvasId === canvasId && measureSoon());
    return () => {
      cancelAnimationFrame(frame);
      sizes.disconnect();
      window.removeEventListener('resize', measure);
      stop();
      show(NO_SPOTLIGHT);
    };
  }, [pane, canvasId, refs]);
}
