import type { MenuItem } from '../application-host';

/** What the standard entries of the application menu do here. */
export interface MenuActions {
  quit(): void;
  reload(ignoreCache: boolean): void;
  openDevTools(): void;
  toggleFullScreen(): void;
  minimize(): void;
}

/**
 * The window has no menu bar, so the application menu lives through the keys of its
 * standard entries. The page has seen each key first and left it alone.
 */
export function menuKeys(menus: readonly MenuItem[]): ReadonlyMap<string, (actions: MenuActions) => void> {
  const keys = new Map<string, (actions: MenuActions) => void>();
  const add = (item: MenuItem | 'separator') => {
    if (item === 'separator') return;
    for (const [chord, act] of Object.entries(STANDARD_KEYS[item.standard ?? ''] ?? {})) keys.set(chord, act);
    item.items?.forEach(add);
  };
  menus.forEach(add);
  return keys;
}

const STANDARD_KEYS: Readonly<Record<string, Record<string, (actions: MenuActions) => void>>> = {
  fileMenu: { 'Ctrl+Q': (actions) => actions.quit() },
  applicationMenu: { 'Ctrl+Q': (actions) => actions.quit() },
  reload: { 'Ctrl+R': (actions) => actions.reload(false), F5: (actions) => actions.reload(false) },
  forceReload: { 'Ctrl+Shift+R': (actions) => actions.reload(true) },
  toggleDeveloperTools: {
    'Ctrl+Shift+I': (actions) => actions.openDevTools(),
    F12: (actions) => actions.openDevTools(),
  },
  toggleFullScreen: { F11: (actions) => actions.toggleFullScreen() },
  minimize: { 'Ctrl+M': (actions) => actions.minimize() },
};
