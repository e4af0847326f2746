import { createHash } from 'node:crypto';
import type { Stats } from 'node:fs';
import {
  appendFile,
  lstat,
  mkdir,
  open,
  readdir,
  readFile,
  readlink,
  realpath,
  rename,
  rm,
  writeFile,
} from 'node:fs/promises';
import { devNull } from 'node:os';
import { basename, join, relative, sep } from 'node:path';
import { errorCode } from '@varnok/common/error-code';
import { inGroups } from '@varnok/common/in-groups';
import { createSerialQueue } from '@varnok/common/serial-queue';
import { isCheckoutOf, lastLine, logSince, staysInPlace, stepsOfOthers, withChange } from './commits-of-others';
import { findRepository, git, isExit, type Repository } from './git';
import { MADE_FOLDERS } from './project-files';

/*
 * What a command changed. Nobody can say beforehand which files that will be,
 * so the folder is remembered before the command and compared after it. In a
 * repository git does this, with an index and objects of our own in the cache;
 * elsewhere contents are copied there by us.
 */

/** A file's content and mode; a link's content is where it leads, and its mode is `LINK`. */
export interface FileContent {
  content: Buffer;
  mode: number;
}
export const LINK = 0o120000;

export interface ChangedFile {
  path: string;
  before: FileContent | null;
  /** When what lies there now was written, in milliseconds since 1970. */
  written?: number;
}

/** How a folder was, for `changesSince`. */
export interface FolderMark {
  directory: string;
  /** Milliseconds since 1970. */
  from: number;
  /** Repositories inside it, which are remembered by themselves. */
  inner: string[];
  /** In a repository: its files as a tree of Git, its head and the last line of the head's log. */
  tree?: string;
  head?: string;
  lastLog?: string;
  /** The commit that is being merged, and those in which the user's stashes lie. */
  merge?: string;
  stashes?: string[];
  /** Elsewhere: the list of copies, by its hash. */
  copies?: string;
}

/** Gives the files that are no longer as they were, undefined when that can't be told. The mark does the same after a restart. */
type Comparison = (() => Promise<ChangedFile[] | undefined>) & { mark: FolderMark };

/** More changed files than this is an installation or another checkout, not an edit. */
const MAX_CHANGED = 1000;

const queue = createSerialQueue();
const storesIn = (cache: string) => join(cache, 'checkpoints');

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
export async function rememberAll(cache: string, directory: string): Promise<(Comparison | undefined)[]> {
  const compare = await rememberFolder(cache, directory);
  const inner = compare?.mark.inner ?? [];
  const tried = inner.filter((each) => !givenUp.has(each)).slice(0, MAX_INNER);
  const more = await inGroups(tried, 4, (each) =>
    rememberAll(cache, each).catch(() => {
      givenUp.add(each);
      return [undefined];
    }),
  );
  return [compare, ...more.flat(), ...(tried.length < inner.length ? [undefined] : [])];
}

/** Remembers the files of a folder. Undefined when that would take too much. */
export async function rememberFolder(cache: string, given: string): Promise<Comparison | undefined> {
  // Git and the agent's tools know files by the path behind links only.
  const directory = await realpath(given);
  const { store, memory } = await memoryOf(cache, directory);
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
  const mark = { ...found, inner, directory, from: Date.now() - CLOCK_MS };
  return Object.assign(() => changesIn(store, memory, mark), { mark });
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

/** How one kind of folder is remembered, and compared with how it was. */
interface Memory {
  remember: () => Promise<Omit<FolderMark, 'from' | 'directory'> | undefined>;
  changes: (mark: FolderMark) => Promise<ChangedFile[] | undefined>;
}

async function memoryOf(cache: string, directory: string): Promise<{ store: string; memory: Memory }> {
  const repository = await findRepository(directory);
  const key = createHash('sha256')
    .update(repository?.top ?? directory)
    .digest('hex')
    .slice(0, 32);
  const store = join(storesIn(cache), key);
  return { store, memory: repository ? repositoryMemory(store, repository, directory) : plainMemory(store, directory) };
}

async function changesIn(store: string, memory: Memory, mark: FolderMark): Promise<ChangedFile[] | undefined> {
  const changed = await queue.run(store, () => memory.changes(mark));
  if (!changed) return undefined;
  const kept = await inGroups(changed, COPIES_AT_ONCE, async (file) => {
    const stats = await lstat(file.path).catch(() => undefined);
    return (await isKept(file, stats, mark.from, changed)) ? [{ ...file, written: stats?.ctimeMs }] : [];
  });
  return kept.flat();
}

/** File systems count time in steps. */
const CLOCK_MS = 50;

async function isKept(
  { path, before }: ChangedFile,
  stats: Stats | undefined,
  from: number,
  changed: readonly ChangedFile[],
): Promise<boolean> {
  if (await isForbidden(path)) return false;
  if (stats && stats.size > MAX_GROWN_BYTES) return false;
  // It may have been overlooked before, ignored for example; undo would then delete what was there all along.
  if (before || !stats) return before !== null;
  if (stats.ctimeMs >= from) return true;
  // Files keep their times when their folder is moved.
  const old = changed.filter((other) => other.before && basename(other.path) === basename(path));
  const now = old.length > 0 ? await readContent(path) : undefined;
  return now ? old.some((other) => other.before?.content.equals(now.content)) : false;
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

/** Larger files are left out: copying them would hold up every command. */
const MAX_FILE_BYTES = 5 * 1024 * 1024;
/** A smaller one may grow so far. */
const MAX_GROWN_BYTES = 100 * 1024 * 1024;

/** The tree that a store's index stands for, as long as nobody writes that anew. */
const trees = new Map<string, { hash: string; stamp: string }>();
async function stampOf(store: string): Promise<string> {
  const [index, lock] = await Promise.all(
    ['index', 'index.lock'].map((name) => lstat(join(store, name)).catch(() => undefined)),
  );
  return `${index?.ino} ${index?.size} ${index?.mtimeMs} ${lock?.ino}`;
}

function repositoryMemory(store: string, repository: Repository, directory: string): Memory {
  const { top, common, folder } = repository;
  const part = relative(top, directory).replaceAll(sep, '/') || '.';
  const own = (args: string[], input?: string | Buffer) =>
    git(['--git-dir', store, '--work-tree', top, '-c', 'core.autocrlf=false', '--literal-pathspecs', ...args], {
      cwd: top,
      input,
      env: {
        GIT_CONFIG_GLOBAL: devNull,
        GIT_CONFIG_NOSYSTEM: '1',
        GIT_OPTIONAL_LOCKS: '1',
        // What the repository has already isn't copied.
        GIT_ALTERNATE_OBJECT_DIRECTORIES: join(common, 'objects'),
      },
    });
  const tree = async () => {
    const which = ['--stage', '--others', '--modified', '--exclude-standard'];
    // Names keep their bytes as Latin-1, whatever they are written in.
    const listed = (await own(['ls-files', '-t', ...which, '-z', '--', part])).toString('latin1');
    const rows = listed.split('\0').filter(isUnsettled);
    const apart = await leftOut(top, rows);
    const inner = apart.filter((path) => path.endsWith('/')).map((path) => join(top, fromLatin1(path), '.'));
    const known = trees.get(store);
    // Mostly nothing has changed, and each further git would hold up the command.
    const isSettled = rows.length === apart.length && rows.every((row) => row.startsWith('?'));
    if (isSettled && known && known.stamp === (await stampOf(store))) return { hash: known.hash, inner };
    if (apart.length > 0) {
      await own(['update-index', '--force-remove', '-z', '--stdin'], Buffer.from(apart.join('\0'), 'latin1'));
      await appendFile(join(store, 'info/exclude'), apart.map(ignoreLine).join(''), 'latin1');
    }
    await own(['add', '-A', '--ignore-errors', '--', part]).catch((error: unknown) => {
      // Files that can't be read make it fail at the end, after all others were taken.
      if (!(error instanceof Error) || !isExit(error.cause) || error.cause.code !== 1) throw error;
    });
    const hash = (await own(['write-tree', '--missing-ok'])).toString('utf8').trim();
    trees.set(store, { hash, stamp: await stampOf(store) });
    return { hash, inner };
  };
  const state = (name: string) => readFile(join(folder, name), 'utf8').catch(() => '');
  /** Contents by their hashes; a git of its own for each would take minutes for a thousand. */
  const blobs = async (hashes: string[]): Promise<Map<string, Buffer>> => {
    const contents = new Map<string, Buffer>();
    if (hashes.length === 0) return contents;
    const out = await own(['cat-file', '--batch'], `${hashes.join('\n')}\n`).catch((error: unknown) => {
      if (hashes.length === 1) throw error;
    });
    if (!out) {
      // Together they are more than is taken from a git.
      const half = Math.ceil(hashes.length / 2);
      return new Map([...(await blobs(hashes.slice(0, half))), ...(await blobs(hashes.slice(half)))]);
    }
    for (let at = 0; at < out.length; ) {
      const end = out.indexOf('\n', at);
      const [hash = '', , size] = out.toString('latin1', at, end).split(' ');
      if (size === undefined) throw new Error(`The old content ${hash} is gone.`);
      at = end + 1 + Number(size) + 1;
      contents.set(hash, out.subarray(end + 1, at - 1));
    }
    return contents;
  };
  const stashes = async () => {
    const log = await readFile(join(common, 'logs/refs/stash'), 'utf8').catch(() => '');
    return log.split('\n').flatMap((line) => line.split(' ')[1] ?? []);
  };
  /** Between two commits or trees; of a single commit, all that it holds. */
  const differences = async (...trees: string[]): Promise<Difference[]> => {
    const options = ['-r', '-z', '--no-renames', '--root', '--no-commit-id'];
    const out = await own(['diff-tree', ...options, ...trees, '--', part]);
    const rows = out.toString('utf8').matchAll(/:(\d+) (\d+) (\w+) (\w+) \w\0([^\0]+)\0/g);
    return [...rows].map(([, mode = '', nextMode = '', hash = '', nextHash = '', name = '']) => ({
      name,
      old: { mode, hash },
      now: { mode: nextMode, hash: nextHash },
    }));
  };
  /**
   * What pulls, merges and rebases changed, by file, and what came out of a stash that is gone since:
   * taken back here, that would undo the work of others.
   */
  const broughtByGit = async (log: string, popped: string[]): Promise<Map<string, Difference[]>> => {
    const steps = stepsOfOthers(log);
    const files = await Promise.all([
      ...steps.map(({ from, to }) => differences(from, to)),
      ...popped.map((stash) => differences(`${stash}^`, stash)),
      // New files have a commit of their own, if there were any.
      ...popped.map((stash) => differences(`${stash}^3`).catch(() => [])),
    ]);
    const brought = new Map<string, Difference[]>();
    for (const file of files.flat()) brought.set(file.name, [...(brought.get(file.name) ?? []), file]);
    return brought;
  };

  return {
    async remember() {
      await prepareStore(store, repository);
      const { hash, inner } = await tree();
      const [head, log, merge] = [await state('HEAD'), await state('logs/HEAD'), await state('MERGE_HEAD')];
      return { tree: hash, inner, head, lastLog: lastLine(log), merge, stashes: await stashes() };
    },
    async changes({ tree: before = '', head, lastLog, merge = '', stashes: stashed = [] }) {
      const { hash: after } = await tree();
      if (after === before) return [];
      const since = logSince(await state('logs/HEAD'), lastLog);
      const headNow = await state('HEAD');
      // Another commit was checked out: its files are not the command's edits.
      if (since === undefined || (headNow !== head && !staysInPlace(since, headNow))) return undefined;
      // Nor are those of a merge that has come to a halt, which the next commit completes.
      const mergeNow = await state('MERGE_HEAD');
      if (mergeNow && mergeNow !== merge) return undefined;
      const left = new Set(await stashes());
      const popped = stashed.filter((stash) => !left.has(stash));
      const brought = await broughtByGit(since, popped);
      const found = (await differences(before, after)).flatMap(({ name, old, now }) => {
        const steps = brought.get(name) ?? [];
        const merges: Difference[] = [];
        for (const step of steps) {
          if (isSame(old, step.old)) old = step.now;
          else merges.push(step);
        }
        // A repository inside this one has a history of its own. A name that isn't in UTF-8 would make another file.
        const isLeftOut = old.mode === REPOSITORY || now.mode === REPOSITORY || name.includes('\ufffd');
        return isLeftOut || isSame(old, now) ? [] : [{ name, old, now, merges, wasBrought: steps.length > 0 }];
      });
      if (found.length > MAX_CHANGED) return undefined;
      const wanted = found.flatMap(({ old, now, merges, wasBrought }) => [
        old,
        ...(wasBrought ? [now] : []),
        ...merges.flatMap((step) => [step.old, step.now]),
      ]);
      const contents = await blobs(wanted.flatMap(({ mode, hash }) => (Number.parseInt(mode, 8) ? [hash] : [])));
      const files = await inGroups(found, COPIES_AT_ONCE, async ({ name, old, now, merges, wasBrought }) => {
        const path = join(top, name);
        const content = merges.reduce(
          (text, step) => withChange(text, contents.get(step.old.hash), contents.get(step.now.hash)),
          contents.get(old.hash),
        );
        if (wasBrought && old.mode === now.mode && isCheckoutOf(contents.get(now.hash), content)) return [];
        const mode = Number.parseInt(old.mode, 8);
        // Git knows only whether a file runs; the file itself still tells who may read it.
        const stats = old.mode === now.mode ? await lstat(path).catch(() => undefined) : undefined;
        const permissions = (stats?.mode ?? mode) & 0o777;
        return [{ path, before: content ? { content, mode: mode === LINK ? LINK : permissions } : null }];
      });
      return files.flat();
    },
  };
}

/** A file in a tree of Git; where there is none, both are zeros. */
interface Entry {
  mode: string;
  hash: string;
}
interface Difference {
  name: string;
  old: Entry;
  now: Entry;
}
const isSame = (a: Entry, b: Entry) => a.hash === b.hash && a.mode === b.mode;
const REPOSITORY = '160000';

/** A folder in which git keeps an index and objects of our own. */
async function prepareStore(store: string, { common, objectFormat }: Repository): Promise<void> {
  await mkdir(join(store, 'objects'), { recursive: true });
  await mkdir(join(store, 'refs'), { recursive: true });
  await mkdir(join(store, 'info'), { recursive: true });
  await writeFile(join(store, 'HEAD'), 'ref: refs/heads/none\n');
  const sha1 = objectFormat === 'sha1';
  const format = sha1 ? '' : `[extensions]\n\tobjectFormat = ${objectFormat}\n`;
  await writeFile(join(store, 'config'), `[core]\n\trepositoryFormatVersion = ${sha1 ? 0 : 1}\n${format}`);
  // Contents as they lie on disk: whatever git would convert must come back byte for byte.
  await writeFile(join(store, 'info/attributes'), '* -text -filter -ident -working-tree-encoding\n');
  await writeFile(join(store, 'info/exclude'), await readFile(join(common, 'info/exclude')).catch(() => ''));
}

/**
 * What git must not take, of its list of unsettled files: those that are too large, and other repositories.
 * Once one of these is in the index, git looks into it and runs the filters that it names.
 */
async function leftOut(top: string, rows: readonly string[]): Promise<string[]> {
  const found = await inGroups(rows, 256, async (row) => {
    // "? path" for a new file, else "H mode hash stage<tab>path".
    const isNew = row.startsWith('?');
    const path = isNew ? row.slice(2) : row.slice(row.indexOf('\t') + 1);
    if (path.endsWith('/') || row.startsWith(REPOSITORY, 2)) return [path];
    const stats = await lstat(Buffer.concat([Buffer.from(join(top, sep)), Buffer.from(path, 'latin1')])).catch(
      () => undefined,
    );
    return stats && stats.size > (isNew ? MAX_FILE_BYTES : MAX_GROWN_BYTES) ? [path] : [];
  });
  return found.flat();
}

const fromLatin1 = (path: string) => Buffer.from(path, 'latin1').toString('utf8');

/** All but the files that are as the index has them. */
const isUnsettled = (row: string) => row !== '' && (!row.startsWith('H') || row.startsWith(REPOSITORY, 2));

/** A line by which git ignores just this path; a pattern can't hold the end of a line. */
const ignoreLine = (path: string) => `/${path.replace(/[\\*?[ ]/g, '\\$&').replace(/[\r\n]/g, '?')}\n`;

const MAX_FILES = 5000;
const MAX_ALL_BYTES = 100 * 1024 * 1024;
const COPIES_AT_ONCE = 32;

interface SeenFile {
  path: string;
  /** Unchanged as long as the file is. */
  stamp: string;
  hash: string;
  mode: number;
}
/** Files already copied, by folder; null for a folder that is too large, and not looked through again. */
const seenFolders = new Map<string, Map<string, SeenFile> | null>();

function plainMemory(store: string, directory: string): Memory {
  return {
    async remember() {
      await mkdir(store, { recursive: true });
      const inner: string[] = [];
      const files = await copyFolder(store, directory, inner);
      if (!files) return undefined;
      return { copies: await keepContent(store, Buffer.from(JSON.stringify([...files.values()]))), inner };
    },
    async changes({ copies = '' }) {
      const listed: SeenFile[] = JSON.parse(await readFile(join(store, copies), 'utf8'));
      const before = new Map(listed.map((file) => [file.path, file]));
      const after = await copyFolder(store, directory);
      if (!after) return undefined;
      const paths = [...new Set([...before.keys(), ...after.keys()])].filter((path) => {
        const [old, now] = [before.get(path), after.get(path)];
        return old?.hash !== now?.hash || old?.mode !== now?.mode;
      });
      if (paths.length > MAX_CHANGED) return undefined;
      return inGroups(paths, COPIES_AT_ONCE, async (path) => {
        const old = before.get(path);
        return { path, before: old ? { content: await readFile(join(store, old.hash)), mode: old.mode } : null };
      });
    },
  };
}

/** Adds the repositories inside the folder to `inner`. */
async function copyFolder(
  store: string,
  directory: string,
  inner: string[] = [],
): Promise<Map<string, SeenFile> | null> {
  const known = seenFolders.get(store);
  const listed = known === null ? undefined : await listFolder(directory, inner);
  const copied =
    listed &&
    (await inGroups(listed, COPIES_AT_ONCE, async ({ path, stamp }) => {
      const old = known?.get(path);
      return old?.stamp === stamp ? old : copyFile(store, path, stamp).catch(() => undefined);
    }));
  const files = copied ? new Map(copied.flatMap((file) => (file ? [[file.path, file]] : []))) : null;
  seenFolders.set(store, files);
  return files;
}

/** All files worth remembering; undefined when there are too many. */
async function listFolder(directory: string, inner: string[]): Promise<Pick<SeenFile, 'path' | 'stamp'>[] | undefined> {
  const files: Pick<SeenFile, 'path' | 'stamp'>[] = [];
  const folders = [directory];
  let bytes = 0;
  for (let folder = folders.pop(); folder !== undefined; folder = folders.pop()) {
    const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
    if (folder !== directory && entries.some(({ name }) => name === '.git')) {
      inner.push(folder);
      continue;
    }
    for (const entry of entries) {
      const path = join(folder, entry.name);
      if (entry.isDirectory()) {
        if (!MADE_FOLDERS.has(entry.name)) folders.push(path);
      } else if (entry.isFile() || entry.isSymbolicLink()) {
        const stats = await lstat(path).catch(() => undefined);
        if (!stats || stats.size > MAX_FILE_BYTES) continue;
        bytes += stats.size;
        if (files.length === MAX_FILES || bytes > MAX_ALL_BYTES) return undefined;
        files.push({ path, stamp: `${stats.size} ${stats.mtimeMs} ${stats.ctimeMs} ${stats.ino}` });
      }
    }
  }
  return files;
}

async function copyFile(store: string, path: string, stamp: string): Promise<SeenFile | undefined> {
  const file = await readContent(path);
  return file ? { path, stamp, mode: file.mode, hash: await keepContent(store, file.content) } : undefined;
}

/** What lies at a path now; null for nothing, undefined for what is neither file nor link. */
export async function readContent(path: string): Promise<FileContent | null | undefined> {
  try {
    const stats = await lstat(path);
    if (stats.isSymbolicLink()) return { content: Buffer.from(await readlink(path)), mode: LINK };
    return stats.isFile() ? { content: await readFile(path), mode: stats.mode & 0o777 } : undefined;
  } catch (error) {
    const code = errorCode(error);
    if (code === 'ENOENT' || code === 'ENOTDIR') return null;
    throw error;
  }
}

/** Keeps a content under its hash. */
export async function keepContent(folder: string, content: Buffer): Promise<string> {
  const hash = createHash('sha256').update(content).digest('hex');
  const target = join(folder, hash);
  const there = await lstat(target).catch(() => undefined);
  if (there?.size === content.length) return hash;
  await mkdir(folder, { recursive: true, mode: 0o700 });
  const temporary = `${target}.${process.pid}.${Math.random().toString(36).slice(2)}.tmp`;
  await writeFile(temporary, content, { mode: 0o600 });
  await rename(temporary, target);
  return hash;
}
