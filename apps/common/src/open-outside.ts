import { spawn } from 'node:child_process';
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { sandboxFlags } from './sandbox-flags';

/** Some openers stay as long as the application they started; by then it has been handed over. */
const HANDED_OVER_MS = 2000;
/** Until then a failure means that nothing was shown; later, that somebody ended the application. */
const LATE_MS = 30_000;

/** What `xdg-open` means by its exit codes. */
const REASONS: Record<number, string> = {
  2: 'The file does not exist',
  3: 'No application opens this',
};

/** The default browser; where the system has none, our own with a profile for such pages. */
export async function openAddress(url: string, chromium: string | undefined, userData: string): Promise<void> {
  const openOurs = async (error: Error) => {
    if (!chromium || !/^https?:/.test(url)) throw error;
    const profile = join(userData, 'outside-pages');
    await mkdir(profile, { recursive: true, mode: 0o700 });
    await runOpener(chromium, [...sandboxFlags(), '--no-first-run', `--user-data-dir=${profile}`, url]);
  };
  // On a slow computer "xdg-open" tries its browsers for longer than we wait.
  const latest = Date.now() + LATE_MS;
  const failedLate = (error: Error) => void (Date.now() < latest && openOurs(error).catch(() => {}));
  await openPath(url, failedLate).catch(openOurs);
}

/** The default application of a file or an address, or the file manager for a folder. */
export function openPath(target: string, failedLate?: (error: Error) => void): Promise<void> {
  return runOpener(process.platform === 'darwin' ? 'open' : 'xdg-open', [target], failedLate);
}

/** Starts a program that opens something, and waits until it has handed it over; `failedLate` hears of failures after that. */
export function runOpener(
  program: string,
  args: readonly string[],
  failedLate?: (error: Error) => void,
): Promise<void> {
  return new Promise((resolve, reject) => {
    const child = spawn(program, args, { stdio: 'ignore', detached: true });
    let isHandedOver = false;
    const timer = setTimeout(() => {
      isHandedOver = true;
      resolve();
    }, HANDED_OVER_MS);
    child.unref();
    child.on('error', () => reject(new Error(`The program ${program} is missing or does not start`)));
    child.on('exit', (code) => {
      clearTimeout(timer);
      if (code === 0) return resolve();
      const error = new Error(REASONS[code ?? 0] ?? 'It could not be opened');
      if (isHandedOver) failedLate?.(error);
      else reject(error);
    });
  });
}
