import { spawn } from 'node:child_process';
import { mkdirSync, readlinkSync, rmdirSync, rmSync } from 'node:fs';
import { readFile, rm } from 'node:fs/promises';
import { delimiter, dirname, join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { setTimeout as delay } from 'node:timers/promises';
import { writeFileAtomically } from '@varnok/common/atomic-file';
import { sandboxFlags } from '@varnok/common/sandbox-flags';
import { DevToolsPipe } from './devtools-pipe';

export interface Chromium {
  readonly devTools: DevToolsPipe;
  readonly exited: Promise<void>;
  /** Ends it, with its storage written. */
  end(): Promise<void>;
}

/** Chromium writes its storage when it ends by itself; this is how long it may take. */
const END_MS = 5000;
const LEFT_OVER_MS = 2000;

const FLAGS = [
  '--remote-debugging-pipe',
  '--no-first-run',
  '--no-default-browser-check',
  // Hides the warnings about the flags below and those of the caller.
  '--test-type',
  // The profile belongs to the application: no keyring question, no offers, no traffic of its own.
  '--password-store=basic',
  '--hide-crash-restore-bubble',
  '--disable-extensions',
  '--disable-sync',
  '--disable-component-update',
  '--disable-background-networking',
];
/**
 * BackgroundResourceFetch compiles scripts anew at each start, although the profile has them compiled.
 * IntensiveWakeUpThrottling gives a window that is hidden for long one timer a minute, and what it has
 * begun would stand still.
 */
const FEATURES_OFF = [
  'Translate',
  'AutofillServerCommunication',
  'BackgroundResourceFetch',
  'IntensiveWakeUpThrottling',
];

export interface LaunchOptions {
  flags: readonly string[];
  /** Chromium's features to do without. A flag of the caller's own would undo our list: only the last one counts. */
  featuresOff?: readonly string[];
  /** Folder of programs that it finds before the system's. */
  programs?: string;
}

/** Starts Chromium with a profile folder of its own and nothing but a pipe to drive it. */
export async function launchChromium(
  program: string,
  profile: string,
  { flags, featuresOff = [], programs }: LaunchOptions,
): Promise<Chromium> {
  mkdirSync(profile, { recursive: true, mode: 0o700 });
  const lock = lockOf(profile);
  if (lock) await endLeftOver(profile, lock);
  await rememberNothingTyped(profile);
  const off = `--disable-features=${[...FEATURES_OFF, ...featuresOff].join()}`;
  const child = spawn(program, [...FLAGS, off, ...sandboxFlags(), `--user-data-dir=${profile}`, ...flags], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
    // Out of our process group: Ctrl+C in a terminal is for the application to answer.
    detached: true,
    env: programs
      ? { ...process.env, PATH: [programs, process.env.PATH].filter(Boolean).join(delimiter) }
      : process.env,
  });
  const exited = new Promise<void>((resolve, reject) => {
    child.on('exit', () => {
      // It has ended by a signal or a crash.
      if (processOf(lockOf(profile)) === child.pid) removeLock(profile);
      resolve();
    });
    child.on('error', (error) => reject(new Error(`Could not start ${program}: ${error.message}`)));
  });
  const started = new Promise<void>((resolve) => child.on('spawn', () => resolve()));
  await Promise.race([started, exited]);
  const devTools = new DevToolsPipe(child.stdio[3] as Writable, child.stdio[4] as Readable);
  return {
    devTools,
    exited,
    async end() {
      devTools.close();
      const slow = new AbortController();
      const tooLate = delay(END_MS, undefined, { signal: slow.signal }).then(
        () => child.kill('SIGKILL'),
        () => undefined,
      );
      await Promise.race([exited, tooLate]);
      slow.abort();
      await exited;
    },
  };
}

/**
 * A Chromium that outlived a crash would take the next start as a request for one more
 * window; and its lock, when it names another host, stops the start with a question.
 */
async function endLeftOver(profile: string, lock: string): Promise<void> {
  const pid = processOf(lock);
  if (pid && (await usesProfile(pid, profile))) {
    kill(pid, 'SIGTERM');
    const limit = Date.now() + LEFT_OVER_MS;
    while (Date.now() < limit && (await usesProfile(pid, profile))) await delay(20);
    if (await usesProfile(pid, profile)) kill(pid, 'SIGKILL');
  }
  removeLock(profile);
}

/** The links in the profile, and the folder among the system's temporary ones that they lead to. */
function removeLock(profile: string): void {
  const socket = linkOf(profile, 'SingletonSocket');
  for (const name of ['SingletonLock', 'SingletonSocket', 'SingletonCookie']) {
    rmSync(join(profile, name), { force: true });
    if (socket && name !== 'SingletonLock') rmSync(join(dirname(socket), name), { force: true });
  }
  try {
    if (socket) rmdirSync(dirname(socket));
  } catch {
    // It is gone, or something else lies in it.
  }
}

/**
 * Chromium would offer to save the account's password, in a bubble of its own over the interface, and suggest in each
 * field what was typed there once, such as the names of deleted chats. No flag keeps it from that.
 */
async function rememberNothingTyped(profile: string): Promise<void> {
  const file = join(profile, 'Default/Preferences');
  const text = await readFile(file, 'utf8').catch(() => '{}');
  try {
    const preferences = JSON.parse(text);
    const { credentials_enable_service: passwords, autofill } = preferences;
    if (passwords === false && autofill?.profile_enabled === false) return;
    // What it has noted so far.
    await rm(join(profile, 'Default/Web Data'), { force: true });
    const off = { credentials_enable_service: false, autofill: { ...autofill, profile_enabled: false } };
    await writeFileAtomically(file, JSON.stringify({ ...preferences, ...off }));
  } catch {
    // Chromium replaces what it can't read; the next start sees to it.
  }
}

/** "<host>-<process id>" of the browser that has the profile; it removes that when it ends. */
const lockOf = (profile: string) => linkOf(profile, 'SingletonLock');
const processOf = (lock: string | undefined) => Number(/-(\d+)$/.exec(lock ?? '')?.[1]);

function linkOf(profile: string, name: string): string | undefined {
  try {
    return readlinkSync(join(profile, name));
  } catch {
    return undefined;
  }
}

async function usesProfile(pid: number, profile: string): Promise<boolean> {
  const command = await readFile(`/proc/${pid}/cmdline`, 'utf8').catch(() => '');
  return command.split('\0').includes(`--user-data-dir=${profile}`);
}

function kill(pid: number, signal: NodeJS.Signals): void {
  try {
    process.kill(pid, signal);
  } catch {
    // It has ended by itself.
  }
}
