import { join } from 'node:path';
import type { ContextMenu, MainWindowOptions, MenuItem, Pages, WebView } from '../application-host';
import { grantOnly, type Permission } from '../chromium/page-guards';
import { type MenuActions, menuKeys } from '../system/menus';
import { withFocus } from '../system/system-clipboard';
import type { SystemTheme } from '../system/system-theme';
import { openHiddenPage } from '../views/hidden-page';
import { keepDownloads } from '../views/view-downloads';
import { type WindowViews, type WindowViewsOptions, windowViews } from '../views/window-views';
import { APP_ORIGIN, BRIDGE_PATH, type Handler, startAppServer } from './app-server';
import type { PageReports } from './bridge-client';
import clientScript from './bridge-client.ts?script';
import { bridgeSocket } from './bridge-socket';
import { pathOfFile } from './call-hidden-world';
import { type BrowserWindow, mainWindow } from './main-window';
import { type BrowserOptions, startBrowser, type WindowBrowser } from './start-browser';

export interface WindowPages extends Pages {
  /** Starts the browser ahead of its first use: that takes longer than all else. */
  start(): void;
  /** The browser, started when it does not run. */
  browser(): Promise<WindowBrowser>;
  /** The running browser; fails when its window has closed. */
  current(): Promise<WindowBrowser>;
  window(): BrowserWindow | undefined;
  popup(view: WebView, items: readonly (MenuItem | 'separator')[]): void;
  setMenu(menus: readonly MenuItem[]): void;
  end(): Promise<void>;
}

/** The app origin and the one window that shows it. */
export function windowPages(
  options: BrowserOptions,
  forViews: Pick<WindowViewsOptions, 'browser' | 'profile' | 'chooseFiles' | 'notify' | 'showInFolder'>,
  theme: SystemTheme,
  quit: () => void,
): WindowPages {
  const bridge = bridgeSocket();
  let handler: Handler | undefined;
  let permissions: readonly Permission[] = [];
  let keys = menuKeys([]);
  let running: Promise<WindowBrowser> | undefined;
  let window: BrowserWindow | undefined;
  let views: WindowViews | undefined;
  /** The profile is free again only when the browser before has ended. */
  let ending: Promise<void> = Promise.resolve();

  async function begin(): Promise<WindowBrowser> {
    await ending;
    const server = await startAppServer((socket) => bridge.accept(socket));
    server.serve((request) => handler?.(request) ?? Promise.resolve(new Response(null, { status: 503 })));
    try {
      const browser = await startBrowser(server, options);
      browser.page.closed.on(() => {
        running = undefined;
        ending = browser.chromium.end();
        server.close();
      });
      theme.apply(browser.page.session);
      return browser;
    } catch (error) {
      running = undefined;
      server.close();
      throw error;
    }
  }
  function browser(): Promise<WindowBrowser> {
    running ??= begin();
    return running;
  }

  function current(): Promise<WindowBrowser> {
    return running ?? Promise.reject(new Error('There is no window'));
  }

  /** What the page tells by itself; `host:` channels are nobody else's. */
  const reports: { [C in keyof PageReports]: (...values: PageReports[C]) => unknown } = {
    'host:context-menu': async (menu: ContextMenu) => (await current()).page.contextMenu.emit(menu),
    'host:open-window': async (url: string) => (await current()).page.windowRequest.emit({ url }),
    'host:key': (chord: string) => keys.get(chord)?.(actions),
    'host:state': (state) => {
      theme.report(state.dark);
      window?.report(state);
      views?.setScreen(state.screen);
    },
    'host:view': (id, input) => views?.take(id, input),
    'host:path': async (file: number) => {
      const { page } = await current();
      return await pathOfFile(page.session, page.targetId, file);
    },
  };
  for (const [channel, report] of Object.entries(reports)) {
    bridge.handle(channel, (_alive, ...values) => (report as (...values: unknown[]) => unknown)(...values));
  }
  const actions: MenuActions = {
    quit,
    reload: (ignoreCache) => window?.reload(ignoreCache),
    openDevTools: () => {
      const open = ({ chromium, page }: WindowBrowser) =>
        chromium.devTools.browser.send('Target.openDevTools', { targetId: page.targetId });
      current().then(open).catch(console.error);
    },
    toggleFullScreen: () => window?.toggleFullScreen(),
    minimize: () => window?.minimize(),
  };

  return {
    appOrigin: APP_ORIGIN,
    serve(next) {
      handler = next;
      // The first answer of a process takes long, and nobody waits for this one.
      void next(new Request(APP_ORIGIN)).catch(() => undefined);
    },
    async grant(next) {
      permissions = next;
      // A browser that is still starting gets them before its page loads.
      if (window && !window.destroyed) await grantOnly((await current()).chromium, APP_ORIGIN, permissions);
    },
    handle(channel, handle) {
      bridge.handle(channel, (alive, ...values) => {
        if (!window) throw new Error('Not available');
        const asked = window;
        const sender = {
          window: asked,
          get url() {
            if (!alive()) return undefined;
            // The browser's news of a document may come after the first words of its scripts,
            // and only a document of the app origin gets a connection.
            return asked.url.startsWith(`${APP_ORIGIN}/`) ? asked.url : `${APP_ORIGIN}/`;
          },
        };
        return handle(sender, ...values);
      });
    },
    async openMainWindow(windowOptions) {
      const { chromium, page, hiddenWorld, prepared } = await browser();
      const tabs = windowViews({
        ...forViews,
        tell: (id, news) => bridge.send('host:view', [id, news]),
        hiddenWorld,
        keepCopied: (content) => withFocus(page.session, () => hiddenWorld('copyContent', content)),
        askForPaste: () => page.edit('paste'),
        dark: () => theme.dark,
        onThemeChange: theme.onThemeChange,
      });
      page.newDocument.on(tabs.hideAll);
      page.closed.on(tabs.closeAll);
      views = tabs;
      const [opened] = await Promise.all([
        mainWindow({ devTools: chromium.devTools, page, bridge, hiddenWorld, views: tabs }, windowOptions),
        page.session.send('Page.addScriptToEvaluateOnNewDocument', {
          source: pageScript(windowOptions, options.platform),
        }),
        grantOnly(chromium, APP_ORIGIN, permissions),
        // The window has no bar that would tell of them.
        keepDownloads(chromium.devTools, {
          staging: join(options.userData, 'Unfinished downloads'),
          begin: () => () => undefined,
          notify: forViews.notify,
          show: forViews.showInFolder,
          // Also on a full disk the window opens.
        }).catch(console.error),
        prepared,
      ]);
      window = opened;
      return opened;
    },
    openHiddenPage: () => openHiddenPage(forViews.browser),

    start: () => void browser().catch(() => undefined),
    browser,
    current,
    window: () => window,
    popup: (view, items) => void views?.popup(view, items).catch(() => undefined),
    setMenu(menus) {
      keys = menuKeys(menus);
    },
    async end() {
      const last = await running?.catch(() => undefined);
      last?.page.close();
      await Promise.all([last?.chromium.end(), forViews.browser.end()]);
      await ending;
    },
  };
}

/** The client, then the shell's bridge script with it; neither leaves a name behind. */
function pageScript({ bridgeScript }: MainWindowOptions, platform: NodeJS.Platform): string {
  const setUp = JSON.stringify({ platform, bridgePath: BRIDGE_PATH });
  return `if (window === top && location.origin === ${JSON.stringify(APP_ORIGIN)}) ((setUp) => {
${clientScript}
((bridgeClient) => {
${bridgeScript}
})(setUp.client);
})(${setUp});`;
}
