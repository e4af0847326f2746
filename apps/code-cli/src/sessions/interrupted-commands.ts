import { lstat, mkdir, readdir, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { FolderMark } from '../files/folder-mark';
import { changesSince } from '../files/folder-memory';
import { BESIDE, beginCommand, endCommand, ends, keepChanges, without } from './command-changes';
import type { RunningCommand, Session } from './session';
import { waitFor } from './unsettled';

/*
 * A file is written anew while a command runs. After a kill of the host it tells which session had
 * one, and until when: what changed later is the user's own work, perhaps of days.
 */

const signsIn = (cache: string) => join(cache, 'running');
const lifeSign = (cache: string, session: Session, command: string) => join(signsIn(cache), `${session.id}.${command}`);
const SIGN_MS = 5000;

/** Gives signs of life of a command. The answer ends them. */
export async function giveSigns(cache: string, session: Session, command: string): Promise<() => Promise<void>> {
  const sign = lifeSign(cache, session, command);
  const give = () => writeFile(sign, '').catch(() => {});
  await mkdir(signsIn(cache), { recursive: true, mode: 0o700 });
  await give();
  const signs = setInterval(give, SIGN_MS);
  return async () => {
    clearInterval(signs);
    await rm(sign, { force: true }).catch(() => {});
  };
}

/**
 * After a kill, opens the sessions whose commands ran then: what these changed is best
 * told before anybody goes on working in their folders, and from all of them together.
 */
export async function openInterrupted(cache: string, open: (session: string) => Promise<Session>): Promise<Session[]> {
  const names = await readdir(signsIn(cache)).catch(() => []);
  const look = async (name: string) => {
    const [id = '', command] = name.split('.');
    const session = await open(id).catch(() => undefined);
    const isKnown = session?.records.commands?.some((each) => each.id === command);
    if (!isKnown) await rm(join(signsIn(cache), name), { force: true }).catch(() => {});
    return session && isKnown ? [session] : [];
  };
  return (await ends.run(BESIDE, () => Promise.all(names.map(look)))).flat();
}

interface SessionFiles {
  session: Session;
  store: string;
  cache: string;
}

/** Finds out what commands changed whose host was killed. Their processes have ended by now. */
export function settleCommands(files: SessionFiles): void {
  const { session } = files;
  for (const command of session.records.commands ?? []) waitFor(session, settle(files, command));
}

async function settle(
  { session, store, cache }: SessionFiles,
  { id, turn, marks, others: known = [] }: RunningCommand,
): Promise<void> {
  const sign = lifeSign(cache, session, id);
  const command = beginCommand(session);
  try {
    const { mtimeMs } = await lstat(sign);
    const changesIn = async (mark: FolderMark) => {
      const files = await changesSince(cache, mark);
      return files?.map((file) =>
        (file.written ?? 0) > mtimeMs + 2 * SIGN_MS ? { ...file, before: undefined } : file,
      );
    };
    await ends.run(BESIDE, async () => {
      const [project, ...others] = marks.map(changesIn);
      // A repository inside may be gone altogether.
      const folders = await Promise.all([project, ...others.map((changes) => changes.catch(() => undefined))]);
      const from = marks[0]?.from ?? 0;
      await keepChanges({ id, session, turn, store, from, others: [...known, ...command.others] }, folders);
    });
  } catch (error) {
    console.error(error);
    session.keepIfPossible({ set: { unknown: [...(session.records.unknown ?? []), turn] } }, without(session, id));
  }
  endCommand(command);
  await rm(sign, { force: true }).catch(() => {});
}
