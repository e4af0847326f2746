import { execFile } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { readdirSync, readFileSync } from 'node:fs';
import { setTimeout as wait } from 'node:timers/promises';
import { promisify } from 'node:util';

/*
 * Programs the host starts: commands, terminals, servers. Each has a mark in its
 * environment, which all its children inherit, so that the whole family can be
 * ended, also those that left its process group.
 */

const KILL_MS = 1000;
/** The host's process, the time until which the program may be unpacking itself, and the program. */
const MARK = 'VARNOK_COMMAND';
/** Process groups of ended programs that left something running, where marks can't be read. */
const leftBehind = new Set<number>();
/** Marks of programs that may still be unpacking themselves. Whoever started them ends them, by `tellToEnd`. */
export const unpacking = new Set<string>();

export const newMark = (unpacksUntil = 0) => `${process.pid}:${unpacksUntil}:${randomUUID()}`;

/** What a started program may see: everything but the secrets of Varnok's own programs. */
export function programEnvironment(mark: string): NodeJS.ProcessEnv {
  const seen = Object.entries(process.env).filter(([name]) => !/^VARNOK_(MODEL|DESKTOP_TOKEN)/.test(name));
  return { ...Object.fromEntries(seen), [MARK]: mark };
}

/** To be called when a program has ended by itself: what it left behind ends with the host. */
export function rememberGroup(id: number | undefined): void {
  if (process.platform === 'darwin' && id && sendTo(-id, 0)) leftBehind.add(-id);
}

/** Ends a program with all that it started, kindly first. `id` also leads its process group. */
export async function stopProgram(mark: string, id: number | undefined): Promise<void> {
  if (process.platform === 'win32') {
    await promisify(execFile)('taskkill', ['/pid', String(id), '/T', '/F']).catch(() => {});
    return;
  }
  const group = id ? [-id] : [];
  await endKindly(() => [...group, ...markedProcesses((each) => each === mark)]);
}

/**
 * For a program that may still be unpacking itself. Told once, "npx" puts its files in order and ends; told twice or
 * killed, it would take the half for the whole from then on. Windows can't tell it: there it finds its input closed.
 */
export function tellToEnd(id: number): void {
  if (process.platform !== 'win32') sendTo(-id, 'SIGTERM');
}

/** Ends whatever was started and still runs; the host is about to end. */
export async function stopAllPrograms(): Promise<void> {
  const ours = (mark: string) => mark.startsWith(`${process.pid}:`) && !unpacking.has(mark);
  await endKindly(() => [...leftBehind, ...markedProcesses(ours)]);
}

/**
 * Ends programs of a host that was killed; a resumed task would run them a second time beside them. One that may still
 * be unpacking itself was told to end, or finds its input closed.
 */
export async function stopOrphans(): Promise<void> {
  const isOrphan = (mark: string) => {
    const [host = 0, unpacksUntil = 0] = mark.split(':').map(Number);
    return host !== process.pid && !sendTo(host, 0) && !(unpacksUntil > Date.now());
  };
  await endKindly(() => markedProcesses(isOrphan));
}

async function endKindly(find: () => number[]): Promise<void> {
  const told = find().filter((id) => sendTo(id, 'SIGTERM'));
  for (let waited = 0; told.some((id) => sendTo(id, 0)); waited += 50) {
    if (waited >= KILL_MS) return void find().map((id) => sendTo(id, 'SIGKILL'));
    await wait(50);
  }
}

/** Whether there was a process, or a group for a negative id, to take the signal. */
function sendTo(id: number, signal: NodeJS.Signals | 0): boolean {
  try {
    return process.kill(id, signal);
  } catch {
    return false;
  }
}

/** Without a pause: whoever ends the host may kill it a moment later, and on a busy machine each file would take one. */
function markedProcesses(isMeant: (mark: string) => boolean): number[] {
  if (process.platform !== 'linux') return [];
  const ids = readdirSync('/proc').filter((name) => /^\d+$/.test(name));
  return ids.map(Number).filter((id) => {
    const mark = new RegExp(`(?:^|\0)${MARK}=(\\d+:[^\0]*)`).exec(environmentOf(id))?.[1];
    return mark !== undefined && isMeant(mark);
  });
}

function environmentOf(id: number): string {
  try {
    return readFileSync(`/proc/${id}/environ`, 'latin1');
  } catch {
    return '';
  }
}
