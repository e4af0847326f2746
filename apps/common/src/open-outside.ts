import { spawn } from 'node:child_process';
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { sandboxFlags } from './sandbox-flags';

const OPENER = process.platform === 'darwin' ? 'open' : 'xdg-open';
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
  const begun = Date.now();
  const ended = start(OPENER, [url]);
  try {
    await handedOver(ended);
  } catch (error) {
    return await openOurs(error as Error);
  }
  // On a slow computer "xdg-open" tries its browsers for longer than anyone waits here.
  ended.catch((error: Error) => (Date.now() - begun < LATE_MS ? openOurs(error) : undefined)).catch(() => {});
}

/** The default application of a file or an address, or the file manager for a folder. */
export const openPath = (target: string): Promise<void> => runOpener(OPENER, [target]);

/** Starts a program that opens something, and waits until it has handed it over. */
export const runOpener = (program: string, args: readonly string[]): Promise<void> => handedOver(start(program, args));

const handedOver = (ended: Promise<void>) => Promise.race([ended, delay(HANDED_OVER_MS)]);

/** Completes when the program has ended. */
function start(program: string, args: readonly string[]): Promise<void> {
  return new Promise((resolve, reject) => {
    const child = spawn(program, args, { stdio: 'ignore', detached: true });
    child.unref();
    child.on('error', () => reject(new Error(`The program ${program} is missing or does not start`)));
    child.on('exit', (code) => {
      if (code === 0) resolve();
      else reject(new Error(REASONS[code ?? 0] ?? 'It could not be opened'));
    });
  });
}
