import { mkdir, readFile, symlink, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { writeFileAtomically } from '@varnok/common/atomic-file';
import sharp from 'sharp';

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
  const write = (desktop: Desktop) => writeFileAtomically(file, JSON.stringify(desktop));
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

/** Stands in for the two system programs that are called; answers the list of what was opened. */
export async function installSystem(folder: string, startMenu: unknown): Promise<() => Promise<string[]>> {
  const shell = join(folder, 'System32/WindowsPowerShell/v1.0');
  const opened = join(folder, 'opened');
  await mkdir(shell, { recursive: true });
  await writeFile(join(folder, 'start-menu.json'), JSON.stringify(startMenu));
  await writeFile(join(shell, 'powershell.exe'), `#!/bin/sh\ncat '${folder}/start-menu.json'\n`, { mode: 0o755 });
  await writeFile(join(folder, 'explorer.exe'), `#!/bin/sh\necho "$*" >> '${opened}'\n`, { mode: 0o755 });
  return async () => (await readFile(opened, 'utf8').catch(() => '')).split('\n').filter(Boolean);
}

/** Puts the stand-in where a development build looks for the helper. */
export async function installHelper(folder: string): Promise<void> {
  const bin = join(folder, 'native/appshot/bin');
  await mkdir(bin, { recursive: true });
  await symlink(helper, join(bin, 'varnok-appshot.exe'));
}
