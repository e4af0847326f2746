import { spawn } from 'node:child_process';
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { sandboxFlags } from './sandbox-flags';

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
    await openPath(url);
  } catch (error) {
    if (!chromium || !/^https?:/.test(url)) throw error;
    const profile = join(userData, 'outside-pages');
    await mkdir(profile, { recursive: true, mode: 0o700 });
    await runOpener(chromium, [...sandboxFlags(), '--no-first-run', `--user-data-dir=${profile}`, url]);
  }
}

/** The default application of a file or an address, or the file manager for a folder. */
export function openPath(target: string): Promise<void> {
  return runOpener(process.platform === 'darwin' ? 'open' : 'xdg-open', [target]);
}

/** Starts a program that opens something, and waits until it has handed it over. */
export function runOpener(program: string, args: readonly string[]): Promise<void> {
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
