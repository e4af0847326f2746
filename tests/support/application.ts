import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { type Browser, chromium, type Page } from 'playwright';
import type { TestService } from './service';

const program = fileURLToPath(new URL('../../dist/programs/desktop.js', import.meta.url));
/** How long a test waits for anything at most; on a busy machine all takes many times longer. */
export const PATIENCE_MS = 90_000;
const NEXT_LOOK_MS = 5000;

/** A test that fails before it closes its application must not leave it behind. */
const running = new Set<ChildProcess>();
process.on('exit', () => {
  for (const child of running) child.kill('SIGKILL');
});
process.on('SIGTERM', () => process.exit());

export const APP_ORIGIN = 'https://app.varnok.localhost';

export interface ApplicationOptions {
  /** Folder of an earlier run, to start with what it left. */
  folder?: string;
  /** Arguments of the process, such as a deep link. */
  args?: readonly string[];
  /** The service to use; a first run is signed in to it. */
  service?: Pick<TestService, 'env' | 'signIn'>;
  /** Further variables, such as switches for tests. */
  env?: Readonly<Record<string, string>>;
}

/** The whole application, drawn nowhere, with folders of its own. */
export interface Application {
  page: Page;
  /** Holds everything it keeps; removed at the end unless another run goes on with it. */
  folder: string;
  /** The user-data folder and the Code home inside it. */
  userData: string;
  codeHome: string;
  process: ChildProcess;
  /** Connects anew, when the page had crashed. */
  connectAgain: () => Promise<Page>;
  /** What it wrote to its output so far. */
  output: () => string;
  /** Addresses that would have opened in the system browser, and notices that would have been shown. */
  openedAddresses: () => Promise<string[]>;
  notices: () => Promise<{ title: string; body: string; kind: string }[]>;
  /** Starts the program again with the same folders; completes when that process has ended. */
  startAgain: (...args: string[]) => Promise<number | null>;
  /** Completes when the application has ended by itself. */
  ended: Promise<void>;
  /** Quits; `keep` leaves the folder for another run. */
  close: (options?: { keep?: boolean }) => Promise<void>;
}

export async function startApplication(options: ApplicationOptions = {}): Promise<Application> {
  const { folder, args = [], service, env } = options;
  const base = folder ?? (await mkdtemp(join(tmpdir(), 'varnok-test-')));
  const userData = join(base, 'user-data');
  const codeHome = join(base, 'code');
  const browserLog = join(base, 'addresses.log');
  const noticeLog = join(base, 'notices.log');
  const port = await freePort();
  if (!folder) await service?.signIn(userData);
  const variables = {
    ...process.env,
    VARNOK_HEADLESS: '1',
    VARNOK_USER_DATA: userData,
    VARNOK_CODE_HOME: codeHome,
    VARNOK_DEVTOOLS_PORT: String(port),
    VARNOK_DESKTOP_BROWSER_LOG: browserLog,
    VARNOK_DESKTOP_NOTIFY_LOG: noticeLog,
    // Nothing listens there, so that no test depends on the network.
    VARNOK_DESKTOP_API: 'http://127.0.0.1:9',
    VARNOK_ACCOUNT_URL: 'http://127.0.0.1:9',
    ...service?.env,
    ...env,
  };
  const run = (values: readonly string[]) =>
    spawn(process.execPath, [program, ...values], { env: variables, stdio: ['ignore', 'pipe', 'pipe'] });

  const child = run(args);
  let output = '';
  for (const stream of [child.stdout, child.stderr]) {
    stream.setEncoding('utf8').on('data', (text: string) => {
      output += text;
    });
  }
  const ended = once(child, 'exit').then(() => {});
  running.add(child);
  void ended.then(() => running.delete(child));

  let browser: Browser;
  let page: Page;
  try {
    [browser, page] = await Promise.race([connect(port), ended.then(() => Promise.reject(new Error('It has ended')))]);
  } catch (error) {
    child.kill('SIGKILL');
    throw new Error(`The application did not start: ${String(error)}\n${output}`);
  }
  const lines = async (file: string) => (await readFile(file, 'utf8').catch(() => '')).split('\n').filter(Boolean);

  return {
    page,
    folder: base,
    userData,
    codeHome,
    process: child,
    async connectAgain() {
      await browser.close();
      [browser, page] = await connect(port);
      return page;
    },
    output: () => output,
    openedAddresses: () => lines(browserLog),
    notices: async () => (await lines(noticeLog)).map((line) => JSON.parse(line)),
    async startAgain(...values) {
      const other = run(values);
      await once(other, 'exit');
      return other.exitCode;
    },
    ended,
    async close({ keep = false } = {}) {
      await browser.close();
      if (child.exitCode === null && child.signalCode === null) {
        child.kill();
        const inTime = await Promise.race([ended.then(() => true), wait(PATIENCE_MS, false, { ref: false })]);
        if (!inTime) {
          child.kill('SIGKILL');
          throw new Error(`The application did not end\n${output}`);
        }
      }
      if (!keep) await rm(base, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}

export async function connect(port: number): Promise<[Browser, Page]> {
  const limit = Date.now() + PATIENCE_MS;
  for (;;) {
    try {
      const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
      // A driver that came before a crashed page is back never sees it.
      const next = Math.min(limit, Date.now() + NEXT_LOOK_MS);
      while (Date.now() < next) {
        const pages = browser.contexts().flatMap((context) => context.pages());
        const page = pages.find((open) => open.url().startsWith(APP_ORIGIN));
        if (page) {
          page.setDefaultTimeout(PATIENCE_MS);
          // Closing a page that still loads asks nobody.
          await page.waitForLoadState();
          return [browser, page];
        }
        await wait(20);
      }
      await browser.close();
      throw new Error('No page was opened');
    } catch (error) {
      if (Date.now() > limit) throw error;
      await wait(50);
    }
  }
}

/** Megabytes that the shell's process takes. */
export async function memoryOf({ process: shell }: Application): Promise<number> {
  const status = await readFile(`/proc/${shell.pid}/status`, 'utf8');
  return Number(/VmRSS:\s+(\d+)/.exec(status)?.[1]) / 1024;
}

export async function freePort(): Promise<number> {
  // Below the ports that systems give out themselves; else a program started next could be given the same one.
  const port = 20_000 + Math.floor(Math.random() * 12_000);
  const server = createServer().listen(port, '127.0.0.1');
  try {
    await once(server, 'listening');
    return port;
  } catch {
    return await freePort();
  } finally {
    server.close();
  }
}
