import { isFocusFree } from '@varnok/shell/lib/is-focus-free';

/** Whoever clicked anything in these goes on there by keys: layers move, pages scroll, menus choose. */
const IN_USE = '.side-panel, .popover, .menu, dialog, [aria-modal="true"]';

/**
 * Nobody uses the keyboard: it would go nowhere, or to a button that was only clicked.
 * What wants it may stand in such a place itself.
 */
export function isKeyboardFree(wanting: Element | null = null): boolean {
  const place = document.activeElement?.closest(IN_USE);
  return isFocusFree() && (!place || place.contains(wanting));
}

/**
 * Whether the user is at the composer or nowhere. Only then may what comes by itself in the
 * composer's place take the keyboard, or the conversation come over a canvas.
 */
export function isAtComposer(): boolean {
  return isKeyboardFree() || !!document.activeElement?.closest('.composer-dock');
}
