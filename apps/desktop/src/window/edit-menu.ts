import type { ContextMenu, EditCommand, MainWindow } from '../host/application-host';
import type { ContextMenuRequest } from '../shared/desktop-records';
import { isRecord } from '../shared/values';

const MOST_SUGGESTIONS = 5;

/** What the page draws as a menu; nothing when none of its entries would serve. */
export function contextMenuRequest(menu: ContextMenu): ContextMenuRequest | undefined {
  if (!menu.editable && menu.selection.trim() === '' && !menu.link && !menu.image) return undefined;
  return { ...menu, suggestions: menu.suggestions.slice(0, MOST_SUGGESTIONS) };
}

const EDIT_COMMANDS: readonly EditCommand[] = ['cut', 'copy', 'paste', 'selectAll'];

/** Carries out an entry of that menu on the page it belongs to; anything unknown does nothing. */
export async function runMenuAction(
  window: Pick<MainWindow, 'edit' | 'replaceMisspelling' | 'learnWord' | 'copyImageAt'>,
  openBrowser: (address: string) => Promise<void>,
  action: unknown,
  value: unknown,
): Promise<void> {
  const command = EDIT_COMMANDS.find((name) => name === action);
  if (command) window.edit(command);
  else if (action === 'replace' && typeof value === 'string') window.replaceMisspelling(value);
  else if (action === 'learn' && typeof value === 'string') window.learnWord(value);
  else if (action === 'openLink' && typeof value === 'string' && value.startsWith('https://')) await openBrowser(value);
  else if (action === 'copyImage' && isRecord(value) && typeof value.x === 'number' && typeof value.y === 'number') {
    await window.copyImageAt(value.x, value.y);
  }
}
