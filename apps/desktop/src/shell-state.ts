import type { Listen, MainWindow } from './host/application-host';
import { signal } from './host/signal';
import type { EventChannel, Events } from './shared/channels';

/** What ends with the process, in this order: whoever uses another comes before it. */
const ENDING = ['files', 'computer', 'canvas', 'tray', 'appshots', 'core', 'code'] as const;
export type Ending = (typeof ENDING)[number];

/** The process waits no longer for what ends with it. */
const END_LIMIT_MS = 5000;

/** The main window and what its page is ready for. Whoever makes a service also signs up its end here. */
export interface ShellState {
  /** The main window while it lives. */
  window: () => MainWindow | undefined;
  /** A new window takes the place of the last one. */
  setWindow: (window: MainWindow) => void;
  /** The window has something to show; false when it was known already. */
  painted: (window: MainWindow) => boolean;
  /** Sends an event to the page; without a window it is dropped. */
  toWindow: <C extends EventChannel>(channel: C, ...values: Events[C]) => void;
  /** Brings the window forward, once it has something to show. */
  showWindow: () => void;
  /** Shows a route, now or as soon as the page can. */
  openRoute: (route: string) => void;
  /** The route that waits for the page; it is taken once. */
  takeRoute: () => string | undefined;
  /** Keeps a route for the next page unless one waits already. */
  offerRoute: (route: string | undefined) => void;
  pageReady: () => void;
  pageLeft: () => void;
  /** The page has gone, with all it had opened: reloaded, crashed or closed. */
  onPageGone: Listen;
  windowHidden: () => void;
  /** The window is no longer seen. */
  onHidden: Listen;
  /** Has `end` called when the process goes, which then waits for it, 5 s at most. */
  atQuit: (service: Ending, end: () => unknown) => void;
  /** Ends all that signed up. */
  endServices: () => Promise<void>;
  /** Quitting has been decided: nothing is asked or shown any more. */
  readonly quitting: boolean;
  startQuitting: () => void;
}

export function createShellState(): ShellState {
  let current: MainWindow | undefined;
  let paintedWindow: MainWindow | undefined;
  let ready = false;
  let waiting: string | undefined;
  let quitting = false;
  const pageGone = signal();
  const hidden = signal();
  const ends: { service: Ending; end: () => unknown }[] = [];

  const window = () => (current?.destroyed ? undefined : current);
  const shell: ShellState = {
    window,
    setWindow(next) {
      current = next;
      ready = false;
    },
    painted(next) {
      if (next.destroyed || next === paintedWindow) return false;
      paintedWindow = next;
      return true;
    },
    toWindow(channel, ...values) {
      window()?.send(channel, ...values);
    },
    showWindow() {
      const shown = window();
      if (!shown || shown !== paintedWindow || quitting) return;
      if (shown.state === 'minimized') shown.restore();
      shown.show();
      shown.focus();
    },
    openRoute(route) {
      if (ready && window()) shell.toWindow('app:navigate', route);
      else waiting = route;
      shell.showWindow();
    },
    takeRoute() {
      const route = waiting;
      waiting = undefined;
      return route;
    },
    offerRoute(route) {
      waiting ??= route;
    },
    pageReady() {
      ready = true;
      const route = shell.takeRoute();
      if (route) shell.toWindow('app:navigate', route);
    },
    pageLeft() {
      ready = false;
      pageGone.emit();
    },
    onPageGone: pageGone.on,
    windowHidden: () => hidden.emit(),
    onHidden: hidden.on,
    atQuit: (service, end) => void ends.push({ service, end }),
    async endServices() {
      const inOrder = ENDING.flatMap((name) => ends.filter(({ service }) => service === name));
      const ended = Promise.all(
        inOrder.map(async ({ end }) => {
          try {
            await end();
          } catch (error) {
            // The others end all the same.
            console.error(error);
          }
        }),
      );
      // Begun last, so that whoever kills a hanging process after as many seconds still gets to it.
      let timer: NodeJS.Timeout | undefined;
      const limit = new Promise((resolve) => {
        timer = setTimeout(resolve, END_LIMIT_MS);
      });
      await Promise.race([ended, limit]);
      clearTimeout(timer);
    },
    get quitting() {
      return quitting;
    },
    startQuitting() {
      quitting = true;
    },
  };
  return shell;
}
