import { normalizeAddress, splitLogin } from '@varnok/desktop/shared/web-address';
import { desktop } from '@varnok/shell/bridge';
import { newTabId, type TabContent } from './panel-tabs';

/** A web page as a tab. Tabs are shown and kept, so a password within the address goes to the shell alone. */
export function pageTab(url: string, folder: string): TabContent & { id?: string } {
  const { address, login } = splitLogin(normalizeAddress(url) ?? url);
  if (!login) return { kind: 'browser', url };
  const id = newTabId();
  // The tab asks for its page again, and for the reason if there is none.
  void desktop.browser.open(id, url, folder).catch(() => undefined);
  return { id, kind: 'browser', url: address };
}
