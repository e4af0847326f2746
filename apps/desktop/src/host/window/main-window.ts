import type { Cancelable, MainWindow, MainWindowOptions, Rect } from '../application-host';
import type { BrowserPage } from '../chromium/browser-page';
import type { DevToolsPipe } from '../chromium/devtools-pipe';
import { permitted, signal } from '../signal';
import type { WindowViews } from '../views/window-views';
import type { PageState } from './bridge-client';
import type { BridgeSocket } from './bridge-socket';
import type { CallWorld } from './call-hidden-world';

/** Sizes settle before a window that is too small is corrected, or it would fight the user's hand. */
const SETTLE_MS = 250;
/** A page that hangs does not keep its window open. */
const ANSWER_MS = 1000;

export interface WindowParts {
  devTools: DevToolsPipe;
  page: BrowserPage;
  bridge: BridgeSocket;
  hiddenWorld: CallWorld;
  views: Pick<WindowViews, 'add'>;
}
export interface BrowserWindow extends MainWindow {
  /** `close` that tells whether the window closes. */
  closeUnlessRefused(): boolean;
  reload(ignoreCache?: boolean): void;
  minimize(): void;
  toggleFullScreen(): void;
  /** The page has looked at its window. */
  report(state: PageState): void;
}

/** The window around Chromium's first page, which is there already. */
export async function mainWindow(parts: WindowParts, options: MainWindowOptions): Promise<BrowserWindow> {
  const { devTools, page, bridge, hiddenWorld, views } = parts;
  const { session, targetId } = page;
  const firstFrame = signal();
  const shown = signal();
  const hidden = signal();
  const closeRequest = signal<Cancelable>();
  let visible = false;
  let focused = false;
  let place = '';
  let content: Rect | undefined;
  let settled: NodeJS.Timeout | undefined;

  let { windowId, bounds } = await devTools.browser.send('Browser.getWindowForTarget', { targetId });
  // Of a maximized window Chromium tells the whole screen, not where it lay before.
  let restored = (bounds.windowState !== 'normal' && options.bounds) || rectOf(bounds);

  type Bounds = typeof bounds;
  /** A window that goes away meanwhile needs no bounds. */
  async function setBounds(change: Bounds): Promise<void> {
    await devTools.browser.send('Browser.setWindowBounds', { windowId, bounds: change }).catch(() => undefined);
    await readBounds();
  }
  async function readBounds(): Promise<void> {
    const found = await devTools.browser.send('Browser.getWindowForTarget', { targetId }).catch(() => undefined);
    if (!found) return;
    ({ windowId, bounds } = found);
    if (bounds.windowState === 'normal') restored = rectOf(bounds);
  }
  function keepMinimumSize(): void {
    const { width, height } = options.minimumSize;
    if (bounds.windowState !== 'normal' || (restored.width >= width && restored.height >= height)) return;
    void setBounds({ width: Math.max(restored.width, width), height: Math.max(restored.height, height) });
  }

  // Chromium has opened the window where it was last; only the first time it knows no better.
  const wanted = options.bounds ?? options.size;
  const there: Partial<Rect> = restored;
  const moved = Object.entries(wanted).some(([side, value]) => there[side as keyof Rect] !== value);
  if (!options.bounds && bounds.windowState !== 'normal') await setBounds({ windowState: 'normal' });
  if (moved && bounds.windowState === 'normal') {
    await setBounds({ left: options.bounds?.x, top: options.bounds?.y, width: wanted.width, height: wanted.height });
  }

  const stopWaiting = session.on('Page.lifecycleEvent', ({ name, frameId }) => {
    if (name !== 'firstPaint' || frameId !== targetId || !page.url) return;
    stopWaiting();
    performance.mark('varnok:first-frame');
    firstFrame.emit();
  });

  // The user closes the window: the page's own question is refused before it shows.
  let leaving = false;
  const startsLeaving = ({ frameId }: { frameId: string }) => {
    if (frameId === targetId) leaving = true;
  };
  session.on('Page.frameRequestedNavigation', startsLeaving);
  session.on('Page.frameStartedNavigating', startsLeaving);
  session.on('Page.frameStoppedLoading', ({ frameId }) => {
    if (frameId === targetId) leaving = false;
  });
  session.on('Page.javascriptDialogOpening', ({ type, hasBrowserHandler }) => {
    if (type !== 'beforeunload' && hasBrowserHandler) return;
    const accept = type === 'beforeunload' && leaving;
    session.send('Page.handleJavaScriptDialog', { accept }).catch(() => undefined);
    if (type === 'beforeunload' && !leaving) void readBounds().then(window.close);
  });
  // Without a gesture in the document Chromium would close at once.
  page.newDocument.on(() => {
    session.send('Runtime.evaluate', { expression: '0', userGesture: true }).catch(() => undefined);
  });

  const window: BrowserWindow = {
    get url() {
      return page.url;
    },
    get destroyed() {
      return page.destroyed;
    },
    get visible() {
      return visible && !page.destroyed;
    },
    get focused() {
      return focused && !page.destroyed;
    },
    get state() {
      return bounds.windowState ?? 'normal';
    },
    get restoredBounds() {
      return restored;
    },
    get contentBounds() {
      return content ?? rectOf(bounds);
    },
    onNewDocument: page.newDocument.on,
    onNavigationRequest: page.navigationRequest.on,
    onWindowRequest: page.windowRequest.on,
    onContextMenu: page.contextMenu.on,
    onProcessGone: page.processGone.on,
    onClosed: page.closed.on,
    onFirstFrame: firstFrame.on,
    onShow: shown.on,
    onHide: hidden.on,
    onCloseRequest: closeRequest.on,

    load: (address) => page.load(address),
    reload: (ignoreCache) => page.reload(ignoreCache),
    focus: () => page.focus(),
    edit: (command) => page.edit(command),
    copyImageAt: (x, y) => hiddenWorld('copyImageAt', x, y),
    send: (channel, ...values) => bridge.send(channel, values),
    get waitingBytes() {
      return bridge.waitingBytes;
    },
    close: () => void window.closeUnlessRefused(),
    closeUnlessRefused() {
      if (page.destroyed) return true;
      if (!permitted(closeRequest, {})) return false;
      // With developer tools open, Chromium asks once more.
      leaving = true;
      page.close();
      return true;
    },
    show() {
      if (visible || page.destroyed) return;
      visible = true;
      shown.emit();
    },
    hide() {
      if (!visible || page.destroyed) return;
      visible = false;
      void setBounds({ windowState: 'minimized' });
      hidden.emit();
    },
    restore() {
      // Coming to the front, a minimized window takes the size it had before, maximized too.
      page.focus();
      setTimeout(() => void readBounds(), SETTLE_MS);
    },
    maximize() {
      if (bounds.windowState !== 'maximized') void setBounds({ windowState: 'maximized' });
    },
    minimize: () => void setBounds({ windowState: 'minimized' }),
    toggleFullScreen: () =>
      void setBounds({ windowState: bounds.windowState === 'fullscreen' ? 'normal' : 'fullscreen' }),
    setFrame({ background }) {
      // Seen while a document loads and at the edges of a window that grows.
      const color = colorOf(background);
      void page.insist(() => session.send('Emulation.setDefaultBackgroundColorOverride', { color }));
    },
    async hasUnsavedChanges() {
      let timer: NodeJS.Timeout | undefined;
      const late = new Promise<boolean>((resolve) => {
        timer = setTimeout(() => resolve(false), ANSWER_MS);
      });
      const answer = hiddenWorld('hasUnsavedChanges').catch(() => false);
      return await Promise.race([answer, late]).finally(() => clearTimeout(timer));
    },
    // Chromium tells nobody what its spelling checker finds, so nothing offers these.
    replaceMisspelling: () => undefined,
    learnWord: () => undefined,
    // There is one partition: the profile of the browser that draws them.
    addView: (_partition, id) => views.add(id),

    report(state) {
      focused = state.focused;
      content = state.content;
      if (state.place === place) return;
      place = state.place;
      clearTimeout(settled);
      void readBounds().then(() => {
        settled = setTimeout(keepMinimumSize, SETTLE_MS);
      });
    },
  };
  window.setFrame(options.frame);
  return window;
}

function rectOf(bounds: { left?: number; top?: number; width?: number; height?: number }): Rect {
  const { left = 0, top = 0, width = 0, height = 0 } = bounds;
  return { x: left, y: top, width, height };
}

/** "#rrggbb" as numbers. */
function colorOf(text: string): { r: number; g: number; b: number; a: number } {
  const value = Number.parseInt(text.slice(1, 7), 16) || 0;
  return { r: value >> 16, g: (value >> 8) & 0xff, b: value & 0xff, a: 1 };
}
