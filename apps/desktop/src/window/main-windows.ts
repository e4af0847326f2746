/*
 * Opens the main window, restores its place and ties its events to the shell state. `open` settles
 * the bounds first, attaches the listeners that show the window, restrict navigation, recover from
 * crashes and decide closing, and loads the page last. The title bar height is shared by `open`,
 * `setTitleBar` and `updateFrame`: each new document puts it back to the intro height until a
 * valid height is passed to `setTitleBar`. Bounds are kept on each close request, before it is
 * decided whether the window hides, asks or closes.
 */
import { WEB_DOMAIN } from '../environment';
import type { ApplicationHost, MainWindow } from '../host/application-host';
import type { Settings, WindowBounds } from '../settings/settings-file';
import type { ShellState } from '../shell-state';
import type { CloseQuestion } from './close-question';
import { contextMenuRequest } from './edit-menu';
import { isOnDisplay } from './window-bounds';
import { INTERFACE_TITLE_BAR, INTRO_TITLE_BAR, windowFrame } from './window-frame';

export interface MainWindowSetup {
  host: Pick<ApplicationHost, 'pages' | 'desktop'>;
  shell: ShellState;
  settings: Pick<Settings, 'bounds' | 'setBounds' | 'saved' | 'signedIn'>;
  question: CloseQuestion;
  bridgeScript: string;
  openBrowser: (address: string) => Promise<void>;
  /** A closed window can come back through the tray icon. */
  hidesToTray: () => boolean;
  closed: () => void;
}

/** Makes and keeps the main window. */
export interface MainWindows {
  open: () => Promise<void>;
  /** Follows the colours in force. */
  updateFrame: () => void;
  /** Only the two heights of the interface count. */
  setTitleBar: (height: unknown) => void;
  /** Keeps where the window lies, for the next start. */
  rememberBounds: () => void;
}

const SIZE = { width: 1280, height: 820 };
const MINIMUM_SIZE = { width: 720, height: 520 };
const FIRST_FRAME_LIMIT_MS = 6000;
/** A page that crashes again within this time is loaded when it is over. */
const CRASH_PAUSE_MS = 10_000;

export function createMainWindows(setup: MainWindowSetup): MainWindows {
  const { host, shell, settings } = setup;
  let titleBar = INTRO_TITLE_BAR;
  // Evaluated at each call, so a frame takes the height, dark mode and sign-in state of that
  // moment.
  const frame = () => windowFrame(titleBar, host.desktop.dark, settings.signedIn());

  const windows: MainWindows = {
    async open() {
      const bounds = await usableBounds(settings.bounds(), host);
      titleBar = INTRO_TITLE_BAR;
      const window = await host.pages.openMainWindow({
        bounds: bounds && { x: bounds.x, y: bounds.y, width: bounds.width, height: bounds.height },
        size: SIZE,
        minimumSize: MINIMUM_SIZE,
        title: 'Varnok',
        frame: frame(),
        buttons: { x: 16, y: 13 },
        bridgeScript: setup.bridgeScript,
      });
      shell.setWindow(window);
      showAtFirstFrame(window, shell, bounds?.maximized === true);
      guardPage(window, setup);
      window.onNewDocument(() => {
        titleBar = INTRO_TITLE_BAR;
        windows.updateFrame();
        shell.pageLeft();
      });
      window.onHide(shell.windowHidden);
      window.onClosed(() => {
        shell.pageLeft();
        setup.closed();
      });
      decideClosing(window, setup, () => windows.rememberBounds());
      // Comes after the listeners are attached, so that events of this first load already find
      // them.
      await window.load(host.pages.appOrigin + (shell.takeRoute() ?? '/'));
    },
    updateFrame() {
      shell.window()?.setFrame(frame());
    },
    setTitleBar(height) {
      // The height arrives unchecked; comparing it with both constants also narrows `unknown` to a
      // number, and anything else leaves the frame alone.
      if (height !== INTRO_TITLE_BAR && height !== INTERFACE_TITLE_BAR) return;
      titleBar = height;
      windows.updateFrame();
    },
    rememberBounds() {
      const window = shell.window();
      // In these two states the bounds saved earlier stay as they are.
      if (!window || window.state === 'minimized' || window.state === 'fullscreen') return;
      const { x, y, width, height } = window.restoredBounds;
      settings.setBounds({ x, y, width, height, maximized: window.state === 'maximized' });
    },
  };
  return windows;
}

async function usableBounds(
  bounds: WindowBounds | undefined,
  { desktop }: Pick<ApplicationHost, 'desktop'>,
): Promise<WindowBounds | undefined> {
  // Bounds that touch no work area, as after a display was unplugged, are dropped, and the
  // maximized flag goes with them.
  return bounds && isOnDisplay(bounds, await desktop.workAreas()) ? bounds : undefined;
}

function showAtFirstFrame(window: MainWindow, shell: ShellState, maximized: boolean): void {
  // Runs at the first frame or when the time limit ends, whichever comes first, so a slow page
  // can't keep the window hidden for good.
  const show = () => {
    clearTimeout(timer);
    if (shell.quitting || !shell.painted(window)) return;
    if (maximized) window.maximize();
    shell.showWindow();
  };
  const timer = setTimeout(show, FIRST_FRAME_LIMIT_MS);
  window.onFirstFrame(show);
  window.onClosed(() => clearTimeout(timer));
}

/** The window shows the interface and nothing else. */
function guardPage(window: MainWindow, { host, shell, openBrowser }: MainWindowSetup): void {
  const isInterface = (url: string) => url.startsWith(`${host.pages.appOrigin}/`);
  window.onWindowRequest(({ url }) => {
    // A link without an address of its own leads to the page it stands on.
    if (url.startsWith('https://') && !isInterface(url)) openQuietly(openBrowser, url);
  });
  // Pages outside the interface never replace it. Those on our own web domain go to the browser
  // instead; other addresses are just cancelled.
  window.onNavigationRequest((request) => {
    if (isInterface(request.url)) return;
    request.cancel();
    if (isOwnWebPage(request.url)) openQuietly((url) => host.desktop.openAddress(url), request.url);
  });
  window.onContextMenu((menu) => {
    const request = contextMenuRequest(menu);
    if (request) window.send('context-menu:open', request);
  });
  // Makes the first crash count as long past, so its pause is 0 and the page reloads at once.
  let lastCrash = Number.NEGATIVE_INFINITY;
  let reloading: NodeJS.Timeout | undefined;
  window.onProcessGone(() => {
    shell.pageLeft();
    const now = performance.now();
    // After a crash at 50,000 ms, one at 53,000 waits 7,000 and `lastCrash` becomes 60,000, the
    // time of the planned reload. A crash at 61,000 then waits 9,000, counted from that reload.
    const pause = Math.max(0, lastCrash + CRASH_PAUSE_MS - now);
    lastCrash = now + pause;
    clearTimeout(reloading);
    if (pause === 0) window.reload();
    else reloading = setTimeout(() => window.reload(), pause);
  });
  window.onClosed(() => clearTimeout(reloading));
}

function isOwnWebPage(address: string): boolean {
  const host = /^https:\/\/([a-z0-9.-]+)(?:\/|$)/.exec(address)?.[1];
  // The dot before the domain keeps out hosts that merely end in the same letters.
  return host === WEB_DOMAIN || host?.endsWith(`.${WEB_DOMAIN}`) === true;
}

function openQuietly(open: (address: string) => Promise<void>, address: string): void {
  open(address).catch((error: unknown) => console.error('Could not open the browser', error));
}

function decideClosing(
  window: MainWindow,
  { shell, settings, question, hidesToTray }: MainWindowSetup,
  rememberBounds: () => void,
): void {
  let confirmed = false;
  const closeWhenAllowed = async () => {
    if (!(await question.mayClose('Close'))) return;
    // The bounds were set when the close request came in; this waits for the settings before the
    // window goes.
    await settings.saved();
    confirmed = true;
    window.close();
    // The permission covers only a close request raised during `close()`; a later one asks again.
    confirmed = false;
  };
  window.onCloseRequest((request) => {
    rememberBounds();
    if (shell.quitting || confirmed) return;
    request.cancel();
    if (hidesToTray()) window.hide();
    else void closeWhenAllowed();
  });
}
