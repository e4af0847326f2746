import { createHash } from 'node:crypto';
import type { Stats } from 'node:fs';
import { lstat, open, readdir, readFile, realpath, rm } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { isUnfinished } from '@varnok/common/atomic-file';
import { errorCode } from '@varnok/common/error-code';
import { inGroups } from '@varnok/common/in-groups';
import { isInside } from '@varnok/common/is-inside';
import { createSerialQueue } from '@varnok/common/serial-queue';
import { hasCommits, logSince } from './commits-of-others';
import { FILES_AT_ONCE, type FileContent, LINK, readContent } from './file-content';
import { type ChangedFile, type FolderMark, MAX_GROWN_BYTES, type Memory } from './folder-mark';
import { findRepository, isExit, isGitsOwn, type Repository, type StagedFile, stagedFiles } from './git';
import { isVersionOf } from './line-diff';
import { foldersAround, type Modes, modeIn, statsOf } from './modes';
import { plainMemory } from './plain-memory';
import { MADE_FOLDERS } from './project-files';
import { repositoryMemory } from './repository-memory';
import { changedSettings } from './settings-files';

/*
 * What a command changed. Nobody can say beforehand which files that will be,
 * so the folder is remembered before the command and compared after it. In a
 * repository git does this, with an index and objects of our own in the cache;
 * elsewhere contents are copied there by us.
 */

/** Gives the files that are no longer as they were, undefined when that can't be told. The mark does the same after a restart. */
type Comparison = (() => Promise<ChangedFile[] | undefined>) & {
  mark: FolderMark;
  repository?: Repository;
  /** What was staged since, and not committed. */
  staged: () => Promise<string[]>;
};

const queue = createSerialQueue();
export const storesIn = (cache: string) => join(cache, 'checkpoints');

/** Copies only serve the command they were made for, but making them anew takes time. */
const KEPT_MS = 7 * 24 * 3600_000;

export async function forgetOldCopies(cache: string): Promise<void> {
  const names = await readdir(storesIn(cache)).catch(() => []);
  const forget = async (store: string) => {
    if (Date.now() - (await lstat(store)).birthtimeMs > KEPT_MS) await rm(store, { recursive: true, force: true });
  };
  const stores = names.map((name) => join(storesIn(cache), name));
  // A command that begins meanwhile waits, and makes its copies anew.
  await Promise.all(stores.map((store) => queue.run(store, () => forget(store))));
}

/** More repositories than this would hold up every command. */
const MAX_INNER = 10;
/** Repositories inside others that took too long once; they are not tried again. */
const givenUp = new Set<string>();

/** Remembers a folder and the repositories inside it. Undefined stands for what would take too much. */
export async function rememberAll(
  cache: string,
  directory: string,
  ownStashes?: readonly string[],
): Promise<(Comparison | undefined)[]> {
  const compare = await rememberFolder(cache, directory, ownStashes);
  const inner = compare?.mark.inner ?? [];
  const tried = inner.filter((each) => !givenUp.has(each)).slice(0, MAX_INNER);
  const more = await inGroups(tried, 4, (each) =>
    rememberAll(cache, each, ownStashes).catch(() => {
      givenUp.add(each);
      return [undefined];
    }),
  );
  return [compare, ...more.flat(), ...(tried.length < inner.length ? [undefined] : [])];
}

/** Remembers the files of a folder. Undefined when that would take too much. */
export async function rememberFolder(
  cache: string,
  given: string,
  ownStashes?: readonly string[],
): Promise<Comparison | undefined> {
  // Git and the agent's tools know files by the path behind links only.
  const directory = await realpath(given);
  const { store, memory, repository } = await memoryOf(cache, directory);
  const found = await queue.run(store, () =>
    memory.remember().catch(async (error: unknown) => {
      if (!(error instanceof Error) || !isExit(error.cause)) throw error;
      // A kill or a power cut leaves a lock or half an index, with which git refuses to work.
      await rm(store, { recursive: true, force: true });
      return memory.remember();
    }),
  );
  if (!found) return undefined;
  // Git takes one that is damaged for a part of what is around it.
  const inner = found.inner.filter((each) => each !== directory);
  const mark = { ...found, inner, directory, from: Date.now() - CLOCK_MS, ownStashes };
  return Object.assign(() => changesIn(store, memory, mark), {
    mark,
    repository,
    staged: () => stagedSince(store, mark),
  });
}

/** Compares a folder with how it was before the host was killed. Fails when that isn't known any more. */
export async function changesSince(cache: string, mark: FolderMark): Promise<ChangedFile[] | undefined> {
  const { store, memory } = await memoryOf(cache, mark.directory);
  // The index may be torn, and is made anew; the old contents lie beside it.
  await queue.run(store, () =>
    Promise.all(['index', 'index.lock'].map((name) => rm(join(store, name), { force: true }))),
  );
  return changesIn(store, memory, mark);
}

/** Whether a commit was made since, other than the one that ends a merge. */
export async function hasCommitted({ log, lastLog }: FolderMark): Promise<boolean> {
  const text = log ? await readFile(log, 'utf8').catch(() => '') : '';
  return hasCommits(logSince(text, lastLog) ?? '');
}

async function stagedSince(store: string, { directory, staged }: FolderMark): Promise<string[]> {
  const before: StagedFile[] = await keptList(store, staged);
  const known = new Map(before.map((file) => [file.path, file]));
  const isNew = ({ path, hash }: StagedFile) => !known.has(path) || known.get(path)?.hash !== hash;
  return (await stagedFiles(directory)).filter(isNew).map(({ path }) => path);
}

const keptList = async (store: string, hash?: string) =>
  hash ? JSON.parse(await readFile(join(store, hash), 'utf8')) : [];

async function memoryOf(cache: string, directory: string) {
  const repository = await findRepository(directory);
  const key = createHash('sha256')
    .update(repository?.top ?? directory)
    .digest('hex')
    .slice(0, 32);
  const store = join(storesIn(cache), key);
  const memory: Memory = repository ? repositoryMemory(store, repository, directory) : plainMemory(store, directory);
  return { store, memory, repository };
}

/** A file that may have changed, with what lies there now. */
interface FoundFile extends ChangedFile {
  stats: Stats | undefined;
}

async function changesIn(store: string, memory: Memory, mark: FolderMark): Promise<ChangedFile[] | undefined> {
  const changed = await queue.run(store, () => memory.changes(mark));
  const large: string[] = await keptList(store, mark.large);
  const modes: Modes = await keptList(store, mark.modes);
  const ignored = new Set<string>(await keptList(store, mark.ignored));
  const settings = await changedSettings(store, mark.settings, async () =>
    ((await memory.ignored?.()) ?? []).filter((path) => !isAmong(ignored, path)),
  );
  const apart = new Set([mark.directory, ...large, ...settings.map(({ path }) => path)]);
  const isApart = (path: string) => apart.has(path) || mark.inner.some((folder) => isInside(folder, path));
  // What Git no longer ignores seems new, but was there all along.
  const wasIgnored = ({ path, before }: ChangedFile) => before === null && isAmong(ignored, path);
  const all = [
    ...settings,
    ...(changed ?? [])
      .filter(({ path }) => !isApart(path))
      .map((file) => (wasIgnored(file) ? { ...file, before: undefined } : file)),
    ...[...large, ...goneOf(ignored).filter((path) => !apart.has(path))].map(
      (path): ChangedFile => ({ path, before: undefined }),
    ),
  ];
  const found = await inGroups(all, FILES_AT_ONCE, async (file): Promise<FoundFile> => {
    return { ...file, stats: await lstat(file.path).catch(() => undefined) };
  });
  const kept = await inGroups(found, FILES_AT_ONCE, async (file) => {
    const { path, stats, ignored: isIgnored } = file;
    const before = await contentBefore(file, mark.from, found);
    // What came with its folder from elsewhere has old times, but isn't as it was.
    const isUntouched = file.before === undefined ? stats && stats.ctimeMs < mark.from : before === null && !stats;
    // What somebody was just saving when the command began or ended is no file of its own.
    if (isUntouched || isUnfinished(path)) return [];
    const folders = stats ? [] : foldersAround(modes, mark.directory, path);
    const changedFile = { path, before: before && withMode(before, path, modes), written: stats?.ctimeMs, folders };
    return [isIgnored ? { ...changedFile, ignored: isIgnored } : changedFile];
  });
  if (changed) return kept.flat();
  // Only of what Git ignores is it known; the folder stands for the rest.
  return kept.flat().length > 0
    ? [...kept.flat(), { path: mark.directory, before: undefined, written: Date.now() }]
    : undefined;
}

/** What Git ignored and is gone, but for what tools make again. */
const goneOf = (ignored: ReadonlySet<string>) =>
  [...ignored].filter((path) => !MADE_FOLDERS.has(basename(path)) && !statsOf(path));

/** Whether these paths have this one, or a folder in which it lies. */
const isAmong = (paths: ReadonlySet<string>, path: string): boolean =>
  paths.has(path) || (dirname(path) !== path && isAmong(paths, dirname(path)));

/** Of a mode Git keeps only whether the file runs. */
const withMode = (file: FileContent, path: string, modes: Modes): FileContent =>
  file.mode === LINK ? file : { ...file, mode: modeIn(modes, path, file.mode) & 0o777 };

/** File systems count time in steps. */
const CLOCK_MS = 50;

/** How a file was before the command; undefined when that isn't known. */
async function contentBefore(file: FoundFile, from: number, found: readonly FoundFile[]) {
  const { path, before, stats } = file;
  if (before === undefined || (stats && stats.size > MAX_GROWN_BYTES)) return undefined;
  if ((await isForbidden(path)) || (await isGitsOwn(path))) return undefined;
  return before === null && stats && !(await isNew(path, stats, from, found)) ? undefined : before;
}

/**
 * Whether a file that wasn't remembered is the command's. It may have been there all along, ignored for
 * example, or come from outside of the folder: undo would then delete the only one.
 */
async function isNew(path: string, stats: Stats, from: number, found: readonly FoundFile[]): Promise<boolean> {
  // Where capitals don't count, a file that was renamed from "A" to "a" still answers to both names.
  if (stats.nlink === 1 && found.some((other) => other.path !== path && other.stats?.ino === stats.ino)) return false;
  const isTouched = stats.ctimeMs >= from;
  // Not every file system knows when a file was made.
  if (isTouched && (stats.birthtimeMs || stats.ctimeMs) >= from) return true;
  // Else it was moved within the folder. Files keep times and names when it is their own folder that moves.
  const old = found.filter(({ before, path: other }) => before && (isTouched || basename(other) === basename(path)));
  const now = old.length > 0 ? (await readContent(path))?.content : undefined;
  if (!now) return false;
  if (old.some(({ before }) => before?.content.equals(now))) return true;
  // It may have been changed in its new place.
  return isTouched && old.some((other) => !other.stats && other.before && isVersionOf(other.before.content, now));
}

/** Whether a command took away the right to read a file. */
async function isForbidden(path: string): Promise<boolean> {
  try {
    if ((await lstat(path)).isFile()) await (await open(path)).close();
    return false;
  } catch (error) {
    return errorCode(error) === 'EACCES';
  }
}
