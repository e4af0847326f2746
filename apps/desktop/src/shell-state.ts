import type { MainWindow } from './host/application-host';
import type { EventChannel, Events } from './shared/channels';

/** The main window and what its page is ready for. */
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
