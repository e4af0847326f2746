import { appendFile, lstat, mkdir, readFile, writeFile } from 'node:fs/promises';
import { devNull } from 'node:os';
import { join, relative, sep } from 'node:path';
import { inGroups } from '@varnok/common/in-groups';
import { isCheckoutOf, lastLine, logSince, staysInPlace, stepsOfOthers, withChange } from './commits-of-others';
import { keepList, LINK } from './file-content';
import { asUnknown, COPIES_AT_ONCE, MAX_CHANGED, MAX_FILE_BYTES, MAX_GROWN_BYTES, type Memory } from './folder-mark';
import { git, isExit, type Repository } from './git';

/*
 * Remembers the files of a repository by git itself, with an index and objects of our own.
 */

/** The tree that a store's index stands for, as long as nobody writes that anew. */
const trees = new Map<string, { hash: string; stamp: string }>();
async function stampOf(store: string): Promise<string> {
  const [index, lock] = await Promise.all(
    ['index', 'index.lock'].map((name) => lstat(join(store, name)).catch(() => undefined)),
  );
  return `${index?.ino} ${index?.size} ${index?.mtimeMs} ${lock?.ino}`;
}

export function repositoryMemory(store: string, repository: Repository, directory: string): Memory {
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
    const large = apart.filter((path) => !path.endsWith('/')).map((path) => join(top, fromLatin1(path)));
    const known = trees.get(store);
    // Mostly nothing has changed, and each further git would hold up the command.
    const isSettled = rows.length === apart.length && rows.every((row) => row.startsWith('?'));
    if (isSettled && known && known.stamp === (await stampOf(store))) return { hash: known.hash, inner, large };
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
    return { hash, inner, large };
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
      const { hash, inner, large } = await tree();
      const [head, log, merge] = [await state('HEAD'), await state('logs/HEAD'), await state('MERGE_HEAD')];
      const lists = { inner, large: await keepList(store, large), stashes: await stashes() };
      return { tree: hash, head, lastLog: lastLine(log), merge, ...lists };
    },
    async changes({ tree: before = '', head, lastLog, merge = '', stashes: stashed = [] }) {
      const { hash: after, ...apart } = await tree();
      if (after === before) return asUnknown(apart);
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
        // What Git brought is there with or without the command, so the file is compared with that.
        const steps = brought.get(name) ?? [];
        // Where the user had changed the file too, it has to be merged.
        const mixed: Difference[] = [];
        for (const step of steps) {
          if (isSame(old, step.old)) old = step.now;
          else mixed.push(step);
        }
        // A repository inside this one has a history of its own. A name that isn't in UTF-8 would make another file.
        const isLeftOut = old.mode === REPOSITORY || now.mode === REPOSITORY || name.includes('\ufffd');
        return isLeftOut || isSame(old, now) ? [] : [{ name, old, now, mixed, wasBrought: steps.length > 0 }];
      });
      if (found.length > MAX_CHANGED) return undefined;
      const wanted = found.flatMap(({ old, now, mixed, wasBrought }) => [
        old,
        ...(wasBrought ? [now] : []),
        ...mixed.flatMap((step) => [step.old, step.now]),
      ]);
      const contents = await blobs(wanted.flatMap(({ mode, hash }) => (Number.parseInt(mode, 8) ? [hash] : [])));
      const files = await inGroups(found, COPIES_AT_ONCE, async ({ name, old, now, mixed, wasBrought }) => {
        const path = join(top, name);
        const content = mixed.reduce(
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
      return [...files.flat(), ...asUnknown(apart)];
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
