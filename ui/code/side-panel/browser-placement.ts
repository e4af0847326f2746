import type { Area } from '@varnok/desktop/shared/desktop-records';
import { desktop } from '@varnok/shell/bridge';
import { type RefObject, useLayoutEffect } from 'react';

/**
 * Tells the shell where and when the page of a tab shows. It hides under open menus and the
 * image viewer, and keeps its last picture there. Runs again with each change of `rows`, which move it.
 */
export function useBrowserPlacement(
  id: string,
  area: RefObject<HTMLElement | null>,
  active: boolean,
  rows: readonly unknown[],
): void {
  // Only when the tab goes: the page loses what is typed while it doesn't show.
  useLayoutEffect(() => () => void desktop.browser.bounds(id, null).catch(() => undefined), [id]);
  useLayoutEffect(() => {
    const element = area.current;
    const panel = element?.closest<HTMLElement>('.side-panel');
    if (!element || !panel) return;
    const tell = (place: Area | null) => void desktop.browser.bounds(id, place).catch(() => undefined);
    if (!active) return tell(null);

    let frame = 0;
    const update = () => {
      cancelAnimationFrame(frame);
      const { dataset } = document.documentElement;
      if (dataset.codeViewer !== undefined || isUnderMenu(element, dataset.menuRect)) return tell(null);
      frame = requestAnimationFrame(() => {
        const { x, y, width, height } = element.getBoundingClientRect();
        const shows = panel.offsetWidth > 0 && x < innerWidth && width > 0 && height > 0;
        tell(shows ? { x, y, width, height } : null);
      });
    };
    update();
    const sizes = new ResizeObserver(update);
    sizes.observe(element);
    sizes.observe(panel);
    const covers = new MutationObserver(update);
    covers.observe(document.documentElement, { attributeFilter: ['data-menu-rect', 'data-code-viewer'] });
    window.addEventListener('resize', update);
    return () => {
      cancelAnimationFrame(frame);
      sizes.disconnect();
      covers.disconnect();
      window.removeEventListener('resize', update);
    };
    // oxlint-disable-next-line react/exhaustive-deps -- the rows count one by one
  }, [id, area, active, ...rows]);
}

/** Whether a menu, told as "left,top,width,height", lies over the element. */
export function isUnderMenu(element: HTMLElement, menu: string | undefined): boolean {
  const [left, top, width, height] = (menu ?? '').split(',').map(Number);
  if (left === undefined || top === undefined || width === undefined || height === undefined) return false;
  const box = element.getBoundingClientRect();
  return left < box.right && left + width > box.left && top < box.bottom && top + height > box.top;
}
