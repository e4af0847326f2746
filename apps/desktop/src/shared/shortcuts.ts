export type ShortcutAction =
  | 'zoomIn'
  | 'zoomOut'
  | 'resetZoom'
  | 'reload'
  | 'forceReload'
  | 'toggleCanvas'
  | 'closeTab'
  | 'toggleTerminal'
  | 'toggleSidebar';

/** A key press, as the page's own keyboard events and those of a browser tab describe it. */
export interface ShortcutKey {
  readonly key: string;
  readonly code: string;
  readonly ctrlKey: boolean;
  readonly metaKey: boolean;
  readonly altKey: boolean;
  readonly shiftKey: boolean;
  readonly isComposing: boolean;
}

/** What a key press asks for; shell and page use this one rule, so that a chord means the same everywhere. */
export function shortcut(press: ShortcutKey, mac: boolean): ShortcutAction | undefined {
  const modifier = mac ? press.metaKey && !press.ctrlKey : press.ctrlKey && !press.metaKey;
  if (press.isComposing || press.altKey || !modifier) return undefined;
  const key = press.key.toLowerCase();
  if (key === '+' || key === '=' || press.code === 'NumpadAdd') return 'zoomIn';
  if (key === '-' || press.code === 'NumpadSubtract') return 'zoomOut';
  if (key === '0' || press.code === 'Digit0') return 'resetZoom';
  if (key === 'r') return press.shiftKey ? 'forceReload' : 'reload';
  if (press.shiftKey) return key === 'f' ? 'toggleCanvas' : undefined;
  if (key === 'w') return 'closeTab';
  if (key === 'j') return 'toggleTerminal';
  if (key === 'b') return 'toggleSidebar';
  return undefined;
}
