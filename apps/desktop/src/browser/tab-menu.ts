import type { ContextMenu, MenuItem, WebView } from '../host/application-host';

export interface TabMenuActions {
  /** May a tab of this folder open it? */
  allowed(url: string): boolean;
  openTab(url: string): void;
  copyText(text: string): void;
}

/** The context menu of a page: about what was clicked, else about the page. */
export function tabMenu(view: WebView, menu: ContextMenu, actions: TabMenuActions): (MenuItem | 'separator')[] {
  const { link, image, editable, selection, can, x, y } = menu;
  const items: (MenuItem | 'separator')[] = [];
  if (link) {
    items.push(
      { label: 'Open link in new tab', enabled: actions.allowed(link), run: () => actions.openTab(link) },
      { label: 'Copy link', run: () => actions.copyText(link) },
      'separator',
    );
  }
  if (image) {
    const copy = () => void view.copyImageAt(x, y).catch(console.error);
    items.push({ label: 'Copy image', run: copy }, 'separator');
  }
  if (editable) {
    items.push(
      { label: 'Cut', enabled: can.cut, run: () => view.edit('cut') },
      { label: 'Copy', enabled: can.copy, run: () => view.edit('copy') },
      { label: 'Paste', enabled: can.paste, run: () => view.edit('paste') },
      'separator',
      { label: 'Select all', enabled: can.selectAll, run: () => view.edit('selectAll') },
    );
  } else if (selection.trim() !== '') {
    items.push({ label: 'Copy', run: () => view.edit('copy') });
  }
  if (items.length === 0) {
    items.push(
      { label: 'Back', enabled: view.canGoBack, run: () => view.back() },
      { label: 'Forward', enabled: view.canGoForward, run: () => view.forward() },
      { label: 'Reload', run: () => view.reload() },
    );
  }
  while (items.at(-1) === 'separator') items.pop();
  return items;
}
