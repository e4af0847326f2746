import { mkdir, mkdtemp, readFile, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { readEnvironment } from '@varnok/desktop/environment';
import { startHost } from '@varnok/desktop/host/start-host';
import { run } from '@varnok/desktop/run';
import { createShellState } from '@varnok/desktop/shell-state';
import type { Browser, Page } from 'playwright';
import sharp from 'sharp';
import { connect, freePort } from './application';
import type { TestService } from './service';
import { type TestWindows, testWindows } from './windows-only';

const built = fileURLToPath(new URL('../../dist', import.meta.url));
const helper = fileURLToPath(new URL('windows-helper.js', import.meta.url));

/** A window of the small desktop on which the stand-in for the Windows helper works. */
export interface DesktopWindow {
  pid: number;
  hwnd: number;
  app: string;
  title: string;
  identity?: string;
  /** In screen pixels. */
  area: { x: number; y: number; width: number; height: number };
  fields: { name: string; value: string; password?: boolean }[];
  text?: string;
  image?: string;
}
export interface Desktop {
  /** The front one comes first. */
  windows: DesktopWindow[];
  /** How often both Alt keys were pressed. */
  presses: number;
  /** Clicks and keys that the helper has sent. */
  done: object[];
  /** What a window shows that has no picture of its own. */
  image: string;
  /** What the helper does wrong, and at which action. */
  fault?: { action: string; kind: 'die' | 'silence' | 'nonsense' | 'answer'; result?: unknown };
}

/** Process of the application's own window. */
export const OWN_PROCESS = 4000;

export const CASHBOOK: DesktopWindow = {
  pid: 11,
  hwnd: 101,
  app: 'Cashbook',
  title: 'March – Cashbook',
  identity: 'C:\\Apps\\Cashbook.exe',
  area: { x: 100, y: 80, width: 800, height: 600 },
  fields: [
    { name: 'Date', value: '' },
    { name: 'Amount', value: '' },
    { name: 'PIN', value: '1234', password: true },
  ],
  text: 'Balance 120.50',
};
export const NOTES: DesktopWindow = {
  pid: 12,
  hwnd: 102,
  app: 'Notes',
  title: 'Shopping',
  area: { x: 1400, y: 100, width: 900, height: 600 },
  fields: [{ name: 'Text', value: 'Milk' }],
  text: 'Milk',
};
const OWN: DesktopWindow = {
  pid: OWN_PROCESS,
  hwnd: 1,
  app: 'Varnok',
  title: 'Varnok',
  area: { x: 0, y: 0, width: 1280, height: 800 },
  fields: [],
};

/** The desktop of the helper, in a file that the test changes as a user would. */
export interface TestDesktop {
  file: string;
  read(): Promise<Desktop>;
  change(edit: (desktop: Desktop) => void): Promise<void>;
}

export async function testDesktop(folder: string): Promise<TestDesktop> {
  const file = join(folder, 'desktop.json');
  const picture = sharp({ create: { width: 1200, height: 900, channels: 3, background: '#2f6f5f' } }).png();
  const read = async () => JSON.parse(await readFile(file, 'utf8')) as Desktop;
  const write = (desktop: Desktop) => writeFile(file, JSON.stringify(desktop));
  await write({
    windows: [OWN, CASHBOOK, NOTES],
    presses: 0,
    done: [],
    image: (await picture.toBuffer()).toString('base64'),
  });
  return {
    file,
    read,
    async change(edit) {
      const desktop = await read();
      edit(desktop);
      await write(desktop);
    },
  };
}

/** Puts the stand-in where a development build looks for the helper. */
export async function installHelper(folder: string): Promise<void> {
  const bin = join(folder, 'native/appshot/bin');
  await mkdir(bin, { recursive: true });
  await symlink(helper, join(bin, 'varnok-appshot.exe'));
}

export interface WindowsApplication {
  page: Page;
  windows: TestWindows;
  desktop: TestDesktop;
  /** Quits; `keep` leaves what it stored for another start. */
  close(options?: { keep?: boolean }): Promise<void>;
  folder: string;
}

/** The whole application in this process, as if it ran on Windows. */
export async function startWindowsApplication(
  service: TestService,
  env: Readonly<Record<string, string>>,
  earlier?: string,
): Promise<WindowsApplication> {
  const folder = earlier ?? (await mkdtemp(join(tmpdir(), 'varnok-windows-')));
  const application = join(folder, 'dist');
  const userData = join(folder, 'user-data');
  if (!earlier) {
    await installHelper(application);
    for (const part of ['programs', 'page', 'resources']) await symlink(join(built, part), join(application, part));
    // Development builds find the programs of account and agents beside their folder.
    for (const part of ['crates', 'artifacts']) await symlink(join(built, '..', part), join(folder, part));
    await service.signIn(userData);
  }
  const desktop = await testDesktop(folder);
  const variables = {
    ...service.env,
    ...env,
    VARNOK_USER_DATA: userData,
    VARNOK_CODE_HOME: join(folder, 'code'),
    HELPER_DESKTOP: desktop.file,
  };
  // Its child processes get what this one has.
  Object.assign(process.env, variables);
  const environment = { ...readEnvironment(join(application, 'programs')), platform: 'win32' as const };
  const devToolsPort = await freePort();
  let end = (_code: number): void => undefined;
  const exited = new Promise<number>((resolve) => (end = resolve));
  const host = startHost({
    ...environment,
    folder: application,
    userData: userData,
    headless: true,
    devToolsPort,
    exit: end,
  });
  const windows = await testWindows(OWN_PROCESS);
  const shell = createShellState();
  host.updates.start(() => undefined);
  if (!(await host.app.takeLock())) throw new Error('The folder is in use');
  await host.app.ready;
  await run({ ...host, windowsOnly: windows }, environment, shell);
  const [browser, page]: [Browser, Page] = await connect(devToolsPort);
  return {
    page,
    windows,
    desktop,
    folder,
    async close({ keep = false } = {}) {
      await browser.close();
      shell.startQuitting();
      host.app.quit();
      await exited;
      await windows.end();
      for (const name of Object.keys(variables)) delete process.env[name];
      if (!keep) await rm(folder, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}
