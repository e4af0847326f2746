import type { MouseEvent, ReactNode } from 'react';
import { createStore, useStore } from 'zustand';

export interface MenuItem {
  label: string;
  /** A chord such as "Ctrl+C"; shown only, the menu doesn't listen for it. */
  shortcut?: string;
  /** Drawn at 14 pixels. */
  icon?: ReactNode;
  disabled?: boolean;
  danger?: boolean;
  run: () => unknown;
  /** Asked inside the menu before `run`. */
  confirm?: { title: string; detail: string; action: string; danger?: boolean };
}

/** In pixels of the viewport. */
export type MenuPlace =
  | { x: number; y: number }
  | { rect: { left: number; top: number; right: number; bottom: number }; align: 'start' | 'end' };

export interface MenuSpec {
  /** Identity of the control that owns the menu; it stands in its `data-menu-owner` too. */
  owner?: string;
  place: MenuPlace;
  items: readonly (MenuItem | 'separator')[];
  header?: ReactNode;
  label?: string;
  /** Element the menu was opened from; the menu takes the theme of its area. */
  from?: Element | null;
}

/** A menu without its place, which the gesture gives. */
export type MenuContent = Omit<MenuSpec, 'place' | 'from'>;

export interface OpenMenu extends Omit<MenuSpec, 'from' | 'label'> {
  /** Tells one opening from the next. */
  id: number;
  label: string;
  host: Element;
}

/** Areas with a theme of their own; a modal dialog covers whatever lies outside it. */
const HOSTS = '.code, .dsettings, .varnok-theme, dialog[open]';

/** The one open menu, or nothing. */
export const menuStore = createStore<OpenMenu | null>(() => null);
let openings = 0;

/** Shows a menu in place of any open one. A menu without rows is ignored. */
export function openMenu({ from, ...spec }: MenuSpec) {
  const items = tidySeparators(spec.items);
  if (items.length === 0) return;
  // The element may have gone since the gesture.
  const host = (from?.isConnected && from.closest(HOSTS)) || document.body;
  openings += 1;
  menuStore.setState({ ...spec, id: openings, items, label: spec.label ?? 'Menu', host }, true);
}

export function closeMenu() {
  if (menuStore.getState()) menuStore.setState(null, true);
}

/** True while the open menu belongs to this owner. */
export function useMenuOpen(owner: string): boolean {
  return useStore(menuStore, (menu) => menu?.owner === owner);
}

/** For `onContextMenu`. A provider that answers nothing leaves the gesture alone. */
export function contextMenuHandler<E extends Element>(
  provider: (event: MouseEvent<E>) => MenuContent | null | undefined,
) {
  return (event: MouseEvent<E>) => {
    if (event.defaultPrevented) return;
    const content = provider(event);
    if (!content) return;
    event.preventDefault();
    event.stopPropagation();
    const from = event.currentTarget;
    const { clientX: x, clientY: y } = event;
    // The menu key reports no position.
    const place: MenuPlace = x === 0 && y === 0 ? { rect: from.getBoundingClientRect(), align: 'start' } : { x, y };
    openMenu({ ...content, place, from });
  };
}

/** True when the gesture belongs to the edit menu: text, links and pictures. */
export function keepNativeMenu(event: MouseEvent<Element>): boolean {
  const { target, currentTarget } = event;
  if (target instanceof Element && target.closest('a[href], img, input, textarea, [contenteditable="true"]')) {
    return true;
  }
  const selection = document.getSelection();
  if (!selection || selection.isCollapsed || !selection.toString().trim()) return false;
  return currentTarget.contains(selection.anchorNode);
}

/** For a button that opens and closes its own menu; it carries `data-menu-owner`. */
export function toggleAnchoredMenu(element: Element, owner: string, spec: Omit<MenuContent, 'owner'>) {
  if (menuStore.getState()?.owner === owner) closeMenu();
  else openMenu({ ...spec, owner, from: element, place: { rect: element.getBoundingClientRect(), align: 'end' } });
}

/** No separator at an end, never two in a row. */
function tidySeparators(items: MenuSpec['items']): MenuSpec['items'] {
  const tidy = items.filter((item, at) => item !== 'separator' || (at > 0 && items[at - 1] !== 'separator'));
  return tidy.at(-1) === 'separator' ? tidy.slice(0, -1) : tidy;
}
