import { isUtf8 } from 'node:buffer';
import { execFile } from 'node:child_process';
import { lstat, realpath } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';

const MAX_OUTPUT = 256 * 1024 * 1024;

interface GitOptions {
  cwd: string;
  env?: NodeJS.ProcessEnv;
  input?: string | Buffer;
  signal?: AbortSignal;
  timeoutMs?: number;
}

/**
 * Runs git for Varnok itself and gives its output as bytes. Nothing of the
 * surroundings steers it: no repository named by the environment, no prompt, no
 * lock on the user's index, and no program that a repository's own settings name
 * as its file monitor.
 */
export function git(args: string[], { cwd, env, input, signal, timeoutMs = 30_000 }: GitOptions): Promise<Buffer> {
  const clean = Object.fromEntries(Object.entries(process.env).filter(([name]) => !/^GIT_|^VARNOK_/.test(name)));
  return new Promise((resolve, reject) => {
    const child = execFile(
      'git',
      ['-C', cwd, '-c', 'core.fsmonitor=false', '-c', 'core.quotePath=false', ...args],
      {
        // Not the project: Windows looks for the program in the working folder first.
        cwd: dirname(process.execPath),
        env: {
          ...clean,
          GIT_OPTIONAL_LOCKS: '0',
          GIT_TERMINAL_PROMPT: '0',
          // A repository may lack objects and name a program that brings them.
          GIT_ALLOW_PROTOCOL: 'none',
          LC_ALL: 'C',
          ...env,
        },
        encoding: 'buffer',
        maxBuffer: MAX_OUTPUT,
        windowsHide: true,
        timeout: timeoutMs,
        signal,
      },
      (error, output, errors) => {
        if (!error) return resolve(output);
        const said = errors.toString('utf8').trim().split('\n').at(-1);
        reject(new Error(said || error.message, { cause: error }));
      },
    );
    // A git that ended early doesn't read on; its exit says why.
    child.stdin?.on('error', () => {});
    child.stdin?.end(input);
  });
}

/**
 * Like `git`, for commands that read or write files of the working tree: a repository
 * that came from elsewhere may name programs as filters. Those of the user stay.
 */
export async function gitInTree(args: string[], options: GitOptions, tree = options.cwd): Promise<Buffer> {
  const names = ['config', '--show-scope', '--name-only', '--get-regexp', '^filter\\.'];
  const filters = await git(names, { cwd: tree }).catch((error: Error) => {
    // There are none. Where git can't say so, it must not go on either.
    if (isExit(error.cause) && error.cause.code === 1) return Buffer.of();
    throw error;
  });
  const off = filters
    .toString()
    .split('\n')
    .flatMap((line) => /^(?:local|worktree)\t(.+)/s.exec(line)?.[1] ?? []);
  // Of such a name git would take another setting, and what follows the "=" for its value.
  if (!isUtf8(filters) || off.some((name) => name.includes('='))) {
    throw new Error('This repository’s settings have a filter that can’t be turned off.');
  }
  return git([...off.flatMap((name) => ['-c', `${name}=`]), ...args], options);
}

/** A git that ended by itself, other than one that took too long. */
export const isExit = (cause: unknown): cause is Error & { code: number } =>
  cause instanceof Error && 'code' in cause && typeof cause.code === 'number';

export interface Repository {
  /** The top folder of the working tree. */
  top: string;
  /** Where this working tree keeps its own state, and where the repository keeps what all trees share. */
  folder: string;
  common: string;
  objectFormat: string;
}

const ABOUT_REPOSITORY = [
  '--is-inside-work-tree',
  '--show-toplevel',
  '--absolute-git-dir',
  '--git-common-dir',
  '--show-object-format',
];

/** The repository a folder belongs to; undefined outside of one and without git. */
export async function findRepository(directory: string): Promise<Repository | undefined> {
  const ask = async (...what: string[]) =>
    (await git(['rev-parse', ...what], { cwd: directory })).toString('utf8').replace(/\n$/, '');
  try {
    let answers = (await ask(...ABOUT_REPOSITORY)).split('\n');
    // A path may have line ends of its own.
    if (answers.length > ABOUT_REPOSITORY.length) answers = await Promise.all(ABOUT_REPOSITORY.map((one) => ask(one)));
    const [inside, top, folder, shared, objectFormat] = answers;
    // Its settings may name a working tree elsewhere.
    if (inside !== 'true' || !top || !folder || !shared || !objectFormat) return undefined;
    // Only newer versions of git can be asked for its absolute path.
    const common = resolve(await realpath(directory), shared);
    // A project that its surrounding repository ignores is none of that repository's.
    const ignored = await git(['check-ignore', '-q', '--', directory], { cwd: directory }).then(
      () => true,
      () => false,
    );
    return ignored ? undefined : { top, folder, common, objectFormat };
  } catch {
    return undefined;
  }
}

/** Branch and changed files of a folder in a line each, at most so many files; undefined outside of a repository. */
export async function changedFiles(directory: string, most: number): Promise<string[] | undefined> {
  const args = [
    '-c',
    'status.relativePaths=true',
    '-c',
    'color.status=false',
    'status',
    '--short',
    '--branch',
    // Git would look into repositories inside this one, and run the filters that they name.
    '--ignore-submodules=dirty',
    '--',
    '.',
  ];
  if (!(await findRepository(directory))) return undefined;
  const out = await gitInTree(args, { cwd: directory, timeoutMs: 3000 }).catch(() => undefined);
  if (!out) return undefined;
  const [branch = '', ...files] = out.toString('utf8').trimEnd().split('\n');
  const shown = files.slice(0, most);
  if (files.length > most) shown.push(`(and ${files.length - most} more)`);
  return [branch.replace(/^## /, ''), ...shown];
}

/** A content that the repository around a folder keeps, by its hash or another name of Git's. */
export const keptByGit = (folder: string, name: string): Promise<Buffer | undefined> =>
  git(['cat-file', 'blob', name], { cwd: folder }).catch(() => undefined);

/** What the next commit would hold of a file; undefined where that is nothing, or a merge has yet to be resolved. */
export const stagedContent = (path: string) => keptByGit(dirname(path), `:./${basename(path)}`);

/** A file that the next commit would change. */
export interface StagedFile {
  path: string;
  /** Git's hash of its coming content; absent when the commit would delete it. */
  hash?: string;
}

/** What is staged in a folder; nothing outside of a repository. A file in the middle of a merge isn't yet. */
export async function stagedFiles(folder: string): Promise<StagedFile[]> {
  // Of a renamed file Git would name only the new place, and not that the old one is deleted.
  const options = ['--raw', '--no-abbrev', '--no-renames', '--relative', '--no-ext-diff', '--ignore-submodules', '-z'];
  const [out, top] = await Promise.all([
    git(['diff', '--cached', ...options], { cwd: folder }).catch(() => Buffer.of()),
    realpath(folder).catch(() => folder),
  ]);
  const rows = out.toString('utf8').matchAll(/:\d+ \d+ \w+ (\w+) ([A-TV-Z])\0([^\0]+)\0/g);
  return [...rows].map(([, hash, change, name = '']) => ({
    path: join(top, name),
    ...(change === 'D' ? {} : { hash }),
  }));
}

/** Whether a file is git's own, in a repository without a working tree for example. */
export async function isGitsOwn(path: string): Promise<boolean> {
  const folder = dirname(path);
  const has = (name: string) =>
    lstat(join(folder, name)).then(
      () => true,
      () => false,
    );
  // Working trees may lie beside the files of their repository.
  if (folder === path || (await has('.git'))) return false;
  return ((await has('HEAD')) && (await has('objects')) && (await has('refs'))) || isGitsOwn(folder);
}

/** Whether a worktree of the last commit would hold this folder. */
export function isCommitted(directory: string): Promise<boolean> {
  return git(['rev-parse', '-q', '--verify', 'HEAD:./'], { cwd: directory }).then(
    () => true,
    () => false,
  );
}
