import { spawn } from 'node:child_process';
import { mkdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { sandboxFlags } from '../chromium/sandbox-flags';
import type { DesktopBus } from './desktop-bus';

/** Some openers stay as long as the application they started; by then it has been handed over. */
const HANDED_OVER_MS = 2000;

/** What `xdg-open` means by its exit codes. */
const REASONS: Record<number, string> = {
  2: 'The file does not exist',
  3: 'No application opens this',
};

/** The default browser; where the system has none, our own with a profile for such pages. */
export async function openAddress(url: string, chromium: string | undefined, userData: string): Promise<void> {
  try {
    await open(url);
  } catch (error) {
    if (!chromium || !/^https?:/.test(url)) throw error;
    const profile = join(userData, 'outside-pages');
    await mkdir(profile, { recursive: true, mode: 0o700 });
    await run(chromium, [...sandboxFlags(), '--no-first-run', `--user-data-dir=${profile}`, url]);
  }
}

/** The default application of a file, or the file manager for a folder. */
export async function openPath(path: string): Promise<void> {
  await open(path);
}

export async function showInFolder(path: string, bus: DesktopBus): Promise<void> {
  if (process.platform === 'darwin') return await run('open', ['-R', path]);
  const items = [pathToFileURL(path).href];
  try {
    await bus.call({
      service: 'org.freedesktop.FileManager1',
      path: '/org/freedesktop/FileManager1',
      interface: 'org.freedesktop.FileManager1',
      member: 'ShowItems',
      signature: 'ass',
      values: [items, ''],
    });
  } catch {
    // Not every file manager can mark a file.
    await open(dirname(path));
  }
}

function open(target: string): Promise<void> {
  return run(process.platform === 'darwin' ? 'open' : 'xdg-open', [target]);
}

function run(program: string, args: readonly string[]): Promise<void> {
  return new Promise((resolve, reject) => {
    const child = spawn(program, args, { stdio: 'ignore', detached: true });
    const timer = setTimeout(resolve, HANDED_OVER_MS);
    child.unref();
    child.on('error', () => reject(new Error(`The program ${program} is missing or does not start`)));
    child.on('exit', (code) => {
      clearTimeout(timer);
      if (code === 0) resolve();
      else reject(new Error(REASONS[code ?? 0] ?? 'It could not be opened'));
    });
  });
}
