import type { MenuPlace } from './menu-store';

interface Size {
  width: number;
  height: number;
}

/** Room kept free at the edges of the window, in pixels. */
const MARGIN = 8;
/** Between a menu and the element it belongs to. */
const GAP = 4;

/** Where a menu of this size goes; `above` when it opens upwards. */
export function placeMenu(place: MenuPlace, menu: Size, view: Size) {
  const lowest = view.height - MARGIN;
  let left: number;
  let top: number;
  let above: boolean;
  if ('rect' in place) {
    const { rect, align } = place;
    const below = rect.bottom + GAP;
    const over = rect.top - GAP - menu.height;
    above = below + menu.height > lowest && over >= MARGIN;
    left = align === 'end' ? rect.right - menu.width : rect.left;
    top = above ? over : below;
  } else {
    above = place.y + menu.height > lowest;
    left = place.x + menu.width <= view.width - MARGIN ? place.x : place.x - menu.width;
    top = above ? place.y - menu.height : place.y;
  }
  return {
    left: Math.max(MARGIN, Math.min(left, view.width - MARGIN - menu.width)),
    top: Math.max(MARGIN, Math.min(top, lowest - menu.height)),
    above,
  };
}
