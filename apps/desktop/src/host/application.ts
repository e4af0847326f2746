import type { Application, Cancelable } from './application-host';
import { permitted, signal } from './signal';
import { type Lock, takeLock } from './single-instance';
import type { HostOptions } from './start-host';
import { opensAtLogin, setDefaultHandler, setOpenAtLogin } from './system/desktop-entries';
import type { BrowserWindow } from './window/main-window';
import { startWorker } from './worker-process';

export interface ApplicationParts {
  options: HostOptions & { userData: string };
  /** False for a start that only tidies up: it never gets the lock, and so ends by itself. */
  startable: boolean;
  /** Runs once this is the only instance. */
  start: () => void;
  window: () => BrowserWindow | undefined;
  /** Ends the browser and all else that keeps the process alive. */
  end: () => Promise<void>;
}

/** Life of the process: the lock, "ready" and quitting. */
export function createApplication({ options, startable, start, window, end }: ApplicationParts): Application {
  const { packaged, version, folder, resources, userData, exit = (code) => process.exit(code) } = options;
  const secondInstance = signal<{ argv: readonly string[] }>();
  const beforeQuit = signal<Cancelable & { bySignal: boolean }>();
  const willQuit = signal<{ finish(work: Promise<unknown>): void }>();
  let lock: Lock | undefined;
  let leaving = false;
  let becomeReady = () => undefined as void;
  const ready = new Promise<void>((resolve) => (becomeReady = resolve));

  async function leave(): Promise<void> {
    const last: Promise<unknown>[] = [];
    willQuit.emit({ finish: (work) => last.push(work) });
    await end().catch(console.error);
    for (const name of SIGNALS) process.off(name, interrupted);
    lock?.release();
    await Promise.allSettled(last);
    exit(0);
  }
  function quit(bySignal = false): void {
    if (leaving || !permitted(beforeQuit, { bySignal })) return;
    if (window()?.closeUnlessRefused() === false) return;
    leaving = true;
    // The closed window has its say first.
    const current = window();
    if (!current || current.destroyed) void leave();
    else current.onClosed(() => setImmediate(() => void leave()));
  }
  /** The session ends, or someone pressed Ctrl+C in the terminal; asking again soon means it. */
  let asked = Number.NEGATIVE_INFINITY;
  function interrupted(): void {
    const since = performance.now() - asked;
    // A terminal tells us and the process that started us, which tells us as well.
    if (since < SAME_SIGNAL_MS) return;
    if (since < INSISTING_MS) exit(1);
    asked = performance.now();
    quit(true);
  }

  return {
    packaged,
    version,
    folder,
    resources,
    userData,
    ready,
    async takeLock() {
      if (!startable) return false;
      lock = await takeLock(userData, process.argv, (argv) => {
        if (!leaving) secondInstance.emit({ argv });
        return !leaving;
      });
      if (!lock) return false;
      performance.mark('varnok:lock');
      for (const name of SIGNALS) process.on(name, interrupted);
      start();
      becomeReady();
      return true;
    },
    onSecondInstance: secondInstance.on,
    // Both come from macOS alone, which needs an application bundle for them.
    onOpenAddress: signal<{ address: string }>().on,
    onActivate: signal().on,
    onBeforeQuit: beforeQuit.on,
    onWillQuit: willQuit.on,
    quit: () => quit(),
    setDefaultHandler: (scheme, on) => setDefaultHandler(folder, scheme, on),
    opensAtLogin: () => opensAtLogin(),
    setOpenAtLogin: (on) => setOpenAtLogin(folder, on),
    startWorker,
  };
}

const SAME_SIGNAL_MS = 500;
const INSISTING_MS = 10_000;
const SIGNALS = ['SIGINT', 'SIGTERM', 'SIGHUP'] as const;
