import { isAbsolute } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { ApplicationHost, Download, MainWindow, Rect, WebView } from '../host/application-host';
import type { EventChannel, Events } from '../shared/channels';
import { shortcut } from '../shared/shortcuts';
import { isRecord } from '../shared/values';
import { normalizeAddress, type SplitAddress, splitLogin } from '../shared/web-address';
import { allowedURL } from './address-policy';
import { cancelPick, pickElement, preparePicker } from './element-picker';
import { tabMenu } from './tab-menu';

/** Shared by all tabs, and kept between runs. */
const PARTITION = 'persist:varnok-browser';
const TAB_ID = /^tab_[a-f0-9-]{36}$/;
/** Each is watched for changes. */
const MOST_FILES = 100;

const NO_ADDRESS = 'Enter a web address, like localhost:3000 or example.com';
const REFUSED = 'Varnok can open web pages and files in this project only';
const NO_PAGE = 'This page could not be loaded';
const CRASHED = 'This page stopped working. Reload it.';

export interface BrowserOptions {
  /** The main window while it lives. */
  window: () => MainWindow | undefined;
  send: <C extends EventChannel>(channel: C, ...values: Events[C]) => void;
  allowedFolder: (folder: unknown) => folder is string;
  openBrowser: (address: string) => Promise<void>;
  host: {
    dialogs: Pick<ApplicationHost['dialogs'], 'popup'>;
    desktop: Pick<ApplicationHost['desktop'], 'copyText'>;
  };
  /** Called once for each tab, before its first load. */
  created?: (id: string, view: WebView, folder: string) => void;
  closed?: (id: string) => void;
  /** The user sees it now. */
  shown?: (id: string, folder: string) => void;
}

interface Tab {
  folder: string;
  /** Known before its page is there, so that what comes meanwhile counts. */
  view?: WebView;
  opening?: Promise<WebView>;
  bounds: Rect | null;
  /** Why the page isn't there; stays until the next load begins. */
  error?: string;
  /** Stays as long. */
  download?: Download;
  /** Addresses of the files that its page has read, such as styles and pictures. */
  files: Set<string>;
}

export type Browser = ReturnType<typeof createBrowser>;

/** The browser tabs of the side panel. */
export function createBrowser(options: BrowserOptions) {
  const { window, send, allowedFolder, openBrowser, host, created, closed, shown } = options;
  const tabs = new Map<string, Tab>();
  const followed = new WeakSet<MainWindow>();
  const mac = process.platform === 'darwin';

  function find(id: unknown): Tab {
    const tab = typeof id === 'string' ? tabs.get(id) : undefined;
    if (!tab) throw new Error('This page is closed');
    return tab;
  }
  async function viewOf(id: unknown): Promise<WebView> {
    const tab = find(id);
    const view = tab.view ?? (await tab.opening);
    if (!view) throw new Error('This page is closed');
    return view;
  }

  function publish(id: string, tab: Tab): void {
    const { view, error, download } = tab;
    if (!view || view.destroyed || tabs.get(id) !== tab) return;
    const { url, title, loading, canGoBack: back, canGoForward: forward } = view;
    const files = [...tab.files].slice(0, MOST_FILES);
    const state = { id, url, title, loading, back, forward, files };
    send('browser:state', { ...state, ...(error && { error }), ...(download && { download }) });
  }
  function fail(id: string, tab: Tab, error: string): void {
    tab.error = error;
    publish(id, tab);
  }

  function listen(id: string, tab: Tab, view: WebView): void {
    const { folder } = tab;
    const openTab = (url: string) => {
      if (allowedURL(url, folder)) send('browser:popup', { id, url });
    };
    view.onChange((change) => {
      if (change === 'loading') tab.error = tab.download = undefined;
      publish(id, tab);
    });
    view.onDownload((download) => {
      tab.download = download;
      publish(id, tab);
    });
    view.onLoadFailed(({ text }) => fail(id, tab, text || NO_PAGE));
    view.onProcessGone(() => fail(id, tab, CRASHED));
    view.onNavigationRequest((request) => {
      if (allowedURL(request.url, folder)) {
        // A page that is loaded again may have some of its files from memory.
        if (request.url !== view.url.replace(/#.*/s, '')) tab.files.clear();
        return;
      }
      request.cancel();
      fail(id, tab, REFUSED);
    });
    view.onFileRequest((request) => {
      if (allowedURL(request.url, folder)) tab.files.add(request.url);
      else request.cancel();
    });
    view.onWindowRequest(({ url }) => openTab(url));
    view.onContextMenu((menu) => {
      const copyText = (text: string) => void host.desktop.copyText(text).catch(console.error);
      const allowed = (url: string) => allowedURL(url, folder);
      host.dialogs.popup(view, tabMenu(view, menu, { allowed, openTab, copyText }));
    });
    view.onKeyDown((press) => {
      const action = shortcut(press, mac);
      if (action !== 'closeTab' && action !== 'reload' && action !== 'forceReload') return;
      press.cancel();
      if (press.repeat) return;
      if (action === 'closeTab') void leave(id).then((left) => left && send('browser:closed', { id }));
      else view.reload(action === 'forceReload');
    });
  }

  async function openView(id: string, tab: Tab, owner: MainWindow): Promise<WebView> {
    if (!followed.has(owner)) {
      followed.add(owner);
      owner.onClosed(closeAll);
    }
    const view = await owner.addView(PARTITION, id);
    if (tabs.get(id) !== tab) {
      view.close();
      throw new Error('This page is closed');
    }
    tab.view = view;
    listen(id, tab, view);
    created?.(id, view, tab.folder);
    await preparePicker(view);
    view.place(tab.bounds);
    return view;
  }

  /** Its failures are states of the tab. */
  function load(tab: Tab, view: WebView, { address, login }: SplitAddress): void {
    if (!allowedURL(address, tab.folder)) throw new Error(REFUSED);
    view.load(address, login).catch(console.error);
  }

  function close(id: unknown): void {
    const tab = typeof id === 'string' ? tabs.get(id) : undefined;
    if (!tab || typeof id !== 'string') return;
    tabs.delete(id);
    closed?.(id);
    tab.view?.close();
  }
  /** Closes it unless its page asks the user, who stays. */
  async function leave(id: unknown): Promise<boolean> {
    const tab = typeof id === 'string' ? tabs.get(id) : undefined;
    const asks = () => tab && send('browser:focusTab', { folder: tab.folder, id: String(id), asks: true });
    if (tab?.view && !(await tab.view.leave(asks))) return false;
    close(id);
    return true;
  }
  function closeAll(): void {
    for (const id of Array.from(tabs.keys())) close(id);
  }

  return {
    async open(id: unknown, address: unknown, folder: unknown): Promise<{ id: string; url: string }> {
      if (typeof id !== 'string' || !TAB_ID.test(id)) throw new Error('Invalid tab');
      const known = tabs.get(id);
      if (known) {
        if (known.folder !== folder) throw new Error('Invalid tab');
        const view = await viewOf(id);
        publish(id, known);
        return { id, url: view.url };
      }
      if (!allowedFolder(folder)) throw new Error('Open this folder in Varnok Code first');
      const owner = window();
      if (!owner) throw new Error('No window');
      const url = typeof address === 'string' ? openedAddress(address) : undefined;
      if (!url) throw new Error(NO_ADDRESS);
      const wanted = splitLogin(url);
      const tab: Tab = { folder, bounds: null, files: new Set() };
      tabs.set(id, tab);
      // The first page waits until its browser has started.
      const wait = (loading: boolean) =>
        send('browser:state', { id, url: '', title: '', loading, back: false, forward: false, files: [] });
      wait(true);
      tab.opening = openView(id, tab, owner);
      try {
        load(tab, await tab.opening, wanted);
      } catch (error) {
        if (tab.view) publish(id, tab);
        else wait(false);
        // Without a page there is nothing that could be navigated.
        if (!tab.view && tabs.get(id) === tab) tabs.delete(id);
        throw error;
      }
      return { id, url: wanted.address };
    },
    async go(id: unknown, address: unknown): Promise<void> {
      const view = await viewOf(id);
      const url = typeof address === 'string' ? normalizeAddress(address) : undefined;
      if (!url) throw new Error(NO_ADDRESS);
      load(find(id), view, splitLogin(url));
      // Whoever has typed an address goes on in its page.
      view.focus();
    },
    async action(id: unknown, name: unknown): Promise<void> {
      const view = await viewOf(id);
      if (name === 'back') view.back();
      else if (name === 'forward') view.forward();
      else if (name === 'reload') view.reload();
      else if (name === 'stop') view.stop();
      else if (name === 'focus') view.focus();
      else if (name !== 'external') throw new Error('Unknown action');
      else if (/^https?:\/\//.test(view.url)) await openBrowser(view.url);
    },
    visible(id: string): boolean {
      return tabs.get(id)?.view?.visible === true && window()?.visible === true;
    },
    bounds(id: unknown, rect: unknown): void {
      const tab = find(id);
      tab.bounds = readBounds(rect);
      tab.view?.place(tab.bounds);
      if (tab.bounds) shown?.(String(id), tab.folder);
    },
    close,
    leave,
    closeAll,
    /** The folder has left the list, and with it whoever could see its tabs. */
    closeFolder(folder: unknown): void {
      for (const [id, tab] of Array.from(tabs)) if (tab.folder === folder) close(id);
    },
    view: viewOf,
    pick: async (id: unknown) => await pickElement(await viewOf(id)),
    cancelPick: async (id: unknown) => await cancelPick(await viewOf(id)),
  };
}

/** A file may be given by its path. */
function openedAddress(address: string): string | undefined {
  if (address === 'about:blank') return address;
  return normalizeAddress(address) ?? (isAbsolute(address) ? pathToFileURL(address).href : undefined);
}

/** Whole pixels, or nothing when the tab has no room. */
function readBounds(rect: unknown): Rect | null {
  if (!isRecord(rect)) return null;
  const [x, y, width, height] = [rect.x, rect.y, rect.width, rect.height].map((value) =>
    typeof value === 'number' && Number.isFinite(value) ? value : undefined,
  );
  if (x === undefined || y === undefined || width === undefined || height === undefined) return null;
  if (width < 1 || height < 1) return null;
  return { x: Math.round(x), y: Math.round(y), width: Math.round(width), height: Math.round(height) };
}
