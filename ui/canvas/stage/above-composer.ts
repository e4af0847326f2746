import { useLayoutEffect } from 'react';
import { useCanvas, useCanvasState } from '../state/canvas-state';

const CONTROLS = '.cv-status-wrap, .cv-zoom-float';

/** The composer that lies over the lower edge of an expanded canvas. */
export function composerOver(stage: Element | undefined): Element | null | undefined {
  return stage?.closest('.body')?.querySelector(':scope > .pane > .dock');
}

/** Keeps the stage’s own controls clear of it. */
export function useAboveComposer(isUnderComposer: boolean) {
  const { live } = useCanvas();
  // They bring the status and change its width.
  const batch = useCanvasState((state) => state.batch);
  const review = useCanvasState((state) => state.review);
  // oxlint-disable-next-line exhaustive-deps -- not read here
  useLayoutEffect(() => {
    const { stage } = live;
    const composer = composerOver(stage);
    if (!isUnderComposer || !stage || !composer) return undefined;
    const controls = stage.querySelectorAll<HTMLElement>(CONTROLS);
    const place = () => {
      const around = stage.getBoundingClientRect();
      const dock = composer.getBoundingClientRect();
      for (const control of controls) {
        const { left, right } = control.getBoundingClientRect();
        const gap = Math.min(left - around.left, around.right - right);
        const isCovered = dock.width > 0 && right + gap > dock.left && left - gap < dock.right;
        control.toggleAttribute('data-above-composer', isCovered);
        // Not further out, where every layer would be looked at anew when the composer grows.
        control.style.setProperty('--dock-height', `${dock.height}px`);
      }
    };
    const sizes = new ResizeObserver(place);
    for (const element of [stage, composer, ...controls]) sizes.observe(element);
    place();
    return () => {
      sizes.disconnect();
      for (const control of controls) control.removeAttribute('data-above-composer');
    };
  }, [live, isUnderComposer, batch, review]);
}
