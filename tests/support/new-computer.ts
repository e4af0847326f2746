import { mkdirSync, mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

/** Variables through which the user's own settings would reach the programs under test. */
const PERSONAL = /^(VARNOK|GIT|XDG|DBUS|LC)_|^(LANG|LANGUAGE|SHELL|ENV|BASH_ENV|ZDOTDIR)$|_proxy$/i;
/** One run's folder, with the id of its process. */
const RUN = /^varnok-run-(\d+)-/;

/**
 * All tests run as on a new computer: an empty home folder, no skills, shells or switches of the user, and
 * a temporary folder that goes with the run, whatever killed programs have left in it.
 */
export default function setUp(): void {
  // Each project of a run begins here, and the first one prepares it for all.
  if (process.env.HOME === join(tmpdir(), 'home')) return;
  removeKilledRuns();
  const folder = mkdtempSync(join(tmpdir(), `varnok-run-${process.pid}-`));
  process.on('exit', () => remove(folder));

  for (const name of Object.keys(process.env)) if (PERSONAL.test(name)) delete process.env[name];
  process.env.TMPDIR = folder;
  process.env.HOME = join(folder, 'home');
  mkdirSync(process.env.HOME);
  process.env.GIT_CONFIG_NOSYSTEM = '1';
  process.umask(0o022);
}

function removeKilledRuns(): void {
  for (const name of readdirSync(tmpdir())) {
    const run = RUN.exec(name)?.[1];
    if (run && !isRunning(Number(run))) remove(join(tmpdir(), name));
  }
}

function remove(folder: string): void {
  try {
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  } catch {
    // Another user's, or a program still writes there, as after Ctrl+C: the next run removes it.
  }
}

function isRunning(id: number): boolean {
  try {
    return process.kill(id, 0);
  } catch (error) {
    // Somebody else's can't be asked.
    return (error as NodeJS.ErrnoException).code === 'EPERM';
  }
}
