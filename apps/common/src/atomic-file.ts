import { randomBytes } from 'node:crypto';
import { mkdir, open, readdir, rename, rm, stat, writeFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { errorCode } from './error-code';

export interface AtomicWriteOptions {
  /**
   * The file is one of the user's, not of Varnok: it keeps its permissions, and the
   * temporary file beside it is hidden so that nothing in a project takes it for content.
   */
  usersFile?: boolean;
  /** Its permissions, where they aren't to be those it has. */
  mode?: number;
  /** Asked when the new content is on disk, right before it takes the place of the old. Learns its time of change. */
  mayReplace?: (modified: number) => Promise<boolean>;
}

const PRIVATE = 0o600;
const PERMISSION_BITS = 0o7777;
const RENAME_ATTEMPTS = 5;
const RENAME_WAIT_MS = 20;

/**
 * Writes a whole file: readers see the old or the new content, never a part of it, also after a power cut.
 * Content in pieces is taken piece by piece, as each is written.
 */
export async function writeFileAtomically(
  target: string,
  content: string | Uint8Array | Iterable<string>,
  { usersFile = false, mode: given, mayReplace }: AtomicWriteOptions = {},
): Promise<void> {
  const folder = dirname(target);
  await mkdir(folder, { recursive: true });
  if (usersFile && !tidied.has(folder)) await removeHalfWritten(folder);
  const mode = given ?? (usersFile ? await permissionsOf(target) : PRIVATE);
  const suffix = `${process.pid}.${randomBytes(4).toString('hex')}.tmp`;
  // Without the user's own name for the file, which may be as long as names can be.
  const temporary = usersFile ? join(folder, `.varnok-${suffix}`) : `${target}.${suffix}`;
  const file = await open(temporary, 'wx', mode ?? 0o666);
  try {
    try {
      // The mode given to `open` is narrowed by the process's umask.
      if (mode !== undefined) await file.chmod(mode);
      await writeFile(file, content);
      await file.sync();
    } finally {
      await file.close();
    }
    if (mayReplace && !(await mayReplace((await stat(temporary)).mtimeMs))) await rm(temporary, { force: true });
    else await atomicRename(temporary, target);
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {});
    throw error;
  }
}

/** The process that writes the temporary file, if it is one beside the user's files. */
const writerOf = (path: string) => /^\.varnok-(\d+)\.[0-9a-f]{8}\.tmp$/.exec(basename(path))?.[1];

/** Whether this is the temporary file beside one of the user's. */
export const isUnfinished = (path: string) => writerOf(path) !== undefined;

/** Folders of the user's where this process has looked. */
const tidied = new Set<string>();

/** Removes what a kill in the middle of writing one of the user's files left in a folder: a commit would take it. */
export async function removeHalfWritten(folder: string): Promise<void> {
  tidied.add(folder);
  const names = await readdir(folder).catch(() => []);
  const left = names.filter((name) => isUnfinished(name) && !isRunning(Number(writerOf(name))));
  await Promise.all(left.map((name) => rm(join(folder, name), { force: true }).catch(() => {})));
}

function isRunning(id: number): boolean {
  try {
    return process.kill(id, 0);
  } catch (error) {
    return errorCode(error) !== 'ESRCH';
  }
}

/** Removes what a kill in the middle of writing the file left beside it. No other process may be writing it. */
export async function removeUnfinished(target: string): Promise<void> {
  const names = await readdir(dirname(target)).catch(() => []);
  const unfinished = names.filter((name) => name.startsWith(`${basename(target)}.`) && name.endsWith('.tmp'));
  await Promise.all(unfinished.map((name) => rm(join(dirname(target), name), { force: true })));
}

/** Writes a value as JSON that people can read too. */
export function saveJson(target: string, value: unknown): Promise<void> {
  return writeFileAtomically(target, `${JSON.stringify(value, null, 2)}\n`);
}

/** Windows refuses a rename while another program, a virus scanner for example, has the target open. */
export async function atomicRename(
  from: string,
  to: string,
  move: (from: string, to: string) => Promise<void> = rename,
): Promise<void> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await move(from, to);
    } catch (error) {
      const code = errorCode(error);
      if ((code !== 'EPERM' && code !== 'EBUSY') || attempt === RENAME_ATTEMPTS) throw error;
      await wait(RENAME_WAIT_MS * attempt);
    }
  }
}

async function permissionsOf(file: string): Promise<number | undefined> {
  try {
    return (await stat(file)).mode & PERMISSION_BITS;
  } catch {
    return undefined;
  }
}
