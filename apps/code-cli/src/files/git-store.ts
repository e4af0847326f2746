import { appendFile, lstat, mkdir, readFile, writeFile } from 'node:fs/promises';
import { devNull } from 'node:os';
import { join, sep } from 'node:path';
import { inGroups } from '@varnok/common/in-groups';
import { type Apart, MAX_FILE_BYTES, MAX_GROWN_BYTES } from './folder-mark';
import { git, isExit, type Repository } from './git';

/*
 * A folder in which git keeps an index and objects of our own for the files of a repository, whose
 * own index, objects and settings stay as they are.
 */

/** A file in a tree of Git; where there is none, both are zeros. */
export interface Entry {
  mode: string;
  hash: string;
}
export interface Difference {
  name: string;
  old: Entry;
  now: Entry;
}
export const isSame = (a: Entry, b: Entry) => a.hash === b.hash && a.mode === b.mode;
/** The mode of a repository inside another one. */
export const REPOSITORY = '160000';

export interface GitStore {
  /** Makes the folder, or puts it in order. */
  prepare(): Promise<void>;
  /** Takes the files as they are now, and gives the hash of their tree, and on demand their paths: these may be many. */
  tree(): Promise<Apart & { hash: string; files: () => string[] }>;
  /** What git ignores: files, and folders with all that is in them. */
  ignored(): Promise<string[]>;
  /** Between two commits or trees; of a single commit, all that it holds. */
  differences(...between: string[]): Promise<Difference[]>;
  /** Contents by their hashes. */
  contents(hashes: string[]): Promise<Map<string, Buffer>>;
}

/** For the files in `part` of a repository, relative to its top folder with slashes. */
export function gitStore(store: string, repository: Repository, part: string): GitStore {
  const { top, common } = repository;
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
  /** Takes what is committed though it is ignored; from then on git looks at it like at other files. */
  const takeIgnored = async () => {
    const which = ['--cached', '--ignored', '--exclude-standard'];
    const listed = (await git(['ls-files', '-z', ...which], { cwd: top })).toString('latin1');
    const paths = listed.split('\0').filter(Boolean);
    const apart = new Set(await leftOut(top, paths.map(asNew)));
    const taken = paths.filter((path) => !apart.has(path));
    if (taken.length === 0) return;
    await own(['update-index', '--add', '--remove', '-z', '--stdin'], Buffer.from(taken.join('\0'), 'latin1'));
  };

  return {
    prepare: () => prepareStore(store, repository),
    async tree() {
      const known = trees.get(store);
      const users = await stampOf(repository.folder);
      // A pull may bring more of these, and an index made anew has none.
      const hasIgnored = known?.users === users && known.stamp === (await stampOf(store));
      if (!hasIgnored) await takeIgnored().catch(() => {});
      const which = ['--stage', '--others', '--modified', '--exclude-standard'];
      // Names keep their bytes as Latin-1, whatever they are written in.
      const listed = (await own(['ls-files', '-t', ...which, '-z', '--', part])).toString('latin1');
      const all = listed.split('\0').filter(Boolean);
      const rows = all.filter(isUnsettled);
      const apart = await leftOut(top, rows);
      const found = {
        files: () => all.map((row) => join(top, fromLatin1(pathIn(row)))),
        inner: apart.filter((path) => path.endsWith('/')).map((path) => join(top, fromLatin1(path), '.')),
        large: apart.filter((path) => !path.endsWith('/')).map((path) => join(top, fromLatin1(path))),
      };
      // Mostly nothing has changed, and each further git would hold up the command.
      const isSettled = rows.length === apart.length && rows.every((row) => row.startsWith('?'));
      if (isSettled && known && known.stamp === (await stampOf(store))) {
        known.users = users;
        return { hash: known.hash, ...found };
      }
      if (apart.length > 0) {
        await own(['update-index', '--force-remove', '-z', '--stdin'], Buffer.from(apart.join('\0'), 'latin1'));
        await appendFile(join(store, 'info/exclude'), apart.map(ignoreLine).join(''), 'latin1');
      }
      await own(['add', '-A', '--ignore-errors', '--', part]).catch((error: unknown) => {
        // Files that can't be read make it fail at the end, after all others were taken.
        if (!(error instanceof Error) || !isExit(error.cause) || error.cause.code !== 1) throw error;
      });
      const hash = (await own(['write-tree', '--missing-ok'])).toString('utf8').trim();
      trees.set(store, { hash, stamp: await stampOf(store), users });
      return { hash, ...found };
    },
    async ignored() {
      const which = ['--others', '--ignored', '--exclude-standard', '--directory'];
      const listed = (await own(['ls-files', ...which, '-z', '--', part])).toString('utf8').split('\0').filter(Boolean);
      // Of a folder in which it ignores single files, git names these after it.
      const paths = listed.filter((path, at) => !path.endsWith('/') || !listed[at + 1]?.startsWith(path));
      return paths.map((path) => join(top, path, '.'));
    },
    async differences(...between) {
      const options = ['-r', '-z', '--no-renames', '--root', '--no-commit-id'];
      const out = await own(['diff-tree', ...options, ...between, '--', part]);
      const rows = out.toString('utf8').matchAll(/:(\d+) (\d+) (\w+) (\w+) \w\0([^\0]+)\0/g);
      return [...rows].map(([, mode = '', nextMode = '', hash = '', nextHash = '', name = '']) => ({
        name,
        old: { mode, hash },
        now: { mode: nextMode, hash: nextHash },
      }));
    },
    async contents(hashes) {
      const contents = new Map<string, Buffer>();
      if (hashes.length === 0) return contents;
      // A git of its own for each would take minutes for a thousand.
      const out = await own(['cat-file', '--batch'], `${hashes.join('\n')}\n`).catch((error: unknown) => {
        if (hashes.length === 1) throw error;
      });
      if (!out) {
        // Together they are more than is taken from a git.
        const half = Math.ceil(hashes.length / 2);
        return new Map([...(await this.contents(hashes.slice(0, half))), ...(await this.contents(hashes.slice(half)))]);
      }
      for (let at = 0; at < out.length; ) {
        const end = out.indexOf('\n', at);
        const [hash = '', , size] = out.toString('latin1', at, end).split(' ');
        if (size === undefined) throw new Error(`The old content ${hash} is gone.`);
        at = end + 1 + Number(size) + 1;
        contents.set(hash, out.subarray(end + 1, at - 1));
      }
      return contents;
    },
  };
}

/** The tree that a store's index stands for, as long as nobody writes that anew, and what the user's own index was then. */
const trees = new Map<string, { hash: string; stamp: string; users: string }>();
async function stampOf(folder: string): Promise<string> {
  const [index, lock] = await Promise.all(
    ['index', 'index.lock'].map((name) => lstat(join(folder, name)).catch(() => undefined)),
  );
  return `${index?.ino} ${index?.size} ${index?.mtimeMs} ${lock?.ino}`;
}

/** A folder in which git keeps an index and objects of our own. */
async function prepareStore(store: string, { common, objectFormat }: Repository): Promise<void> {
  // Git's objects can be read by all who reach them, whoever may read the files.
  await mkdir(join(store, 'objects'), { recursive: true, mode: 0o700 });
  await mkdir(join(store, 'refs'), { recursive: true });
  await mkdir(join(store, 'info'), { recursive: true });
  await writeFile(join(store, 'HEAD'), 'ref: refs/heads/none\n');
  const sha1 = objectFormat === 'sha1';
  const format = sha1 ? '' : `[extensions]\n\tobjectFormat = ${objectFormat}\n`;
  // Where capitals don't count, "a" may be what "A" was. A repository's own setting may come from another disk.
  const ignoresCase = await lstat(join(common, 'hEaD')).then(
    () => true,
    () => false,
  );
  const core = `[core]\n\trepositoryFormatVersion = ${sha1 ? 0 : 1}\n\tignoreCase = ${ignoresCase}\n`;
  await writeFile(join(store, 'config'), `${core}${format}`);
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
    const [isNew, path] = [row.startsWith('?'), pathIn(row)];
    if (path.endsWith('/') || row.startsWith(REPOSITORY, 2)) return [path];
    const stats = await lstat(Buffer.concat([Buffer.from(join(top, sep)), Buffer.from(path, 'latin1')])).catch(
      () => undefined,
    );
    const isLarge = stats && stats.size > (isNew ? MAX_FILE_BYTES : MAX_GROWN_BYTES);
    return isLarge || (isNew && stats?.isDirectory()) ? [path] : [];
  });
  return found.flat();
}

const fromLatin1 = (path: string) => Buffer.from(path, 'latin1').toString('utf8');

/** Of a row "? path" for a new file, else "H mode hash stage<tab>path". */
const pathIn = (row: string) => row.slice(row.startsWith('?') ? 2 : row.indexOf('\t') + 1);

const asNew = (path: string) => `? ${path}`;

/** All but the files that are as the index has them. */
const isUnsettled = (row: string) => !row.startsWith('H') || row.startsWith(REPOSITORY, 2);

/** A line by which git ignores just this path; a pattern can't hold the end of a line. */
const ignoreLine = (path: string) => `/${path.replace(/[\\*?[ ]/g, '\\$&').replace(/[\r\n]/g, '?')}\n`;
