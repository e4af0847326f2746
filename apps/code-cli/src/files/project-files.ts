import type { Dirent } from 'node:fs';
import { access, readdir, realpath, stat } from 'node:fs/promises';
import { join, relative, resolve, sep } from 'node:path';
import { isInside } from '@varnok/common/is-inside';
import { findRepository, git } from './git';

/** Folders that tools make and make again; nobody looks for anything in there. */
export const MADE_FOLDERS = new Set(['.git', 'node_modules', '.venv', 'venv', '__pycache__', '.cache', 'target']);
const MAX_FILES = 50_000;

/** The files people work on, relative to the folder with slashes: in a repository without what it ignores. */
export async function projectFiles(directory: string, signal?: AbortSignal): Promise<string[]> {
  if (await findRepository(directory)) {
    const list = async (...which: string[]) =>
      (await git(['ls-files', '-z', ...which], { cwd: directory, signal })).toString('utf8').split('\0');
    try {
      // Git knows a file until its end is committed.
      const [known, gone, entries] = await Promise.all([
        list('--cached', '--others', '--exclude-standard'),
        list('--deleted'),
        list('--stage'),
      ]);
      // A file in the middle of a merge is listed once for each side.
      const files = new Set(known);
      for (const path of gone) files.delete(path);
      files.delete('');
      // Of submodules and other repositories inside this one it lists no more than the folder.
      const submodules = entries.flatMap((entry) => /^160000 [^\t]*\t(.*)$/s.exec(entry)?.[1] ?? []);
      const root = await realpath(directory);
      for (const inner of [...submodules, ...known.filter((path) => path.endsWith('/'))]) {
        files.delete(inner);
        if (files.size >= MAX_FILES) continue;
        for (const path of await filesOfInner(root, inner, signal)) {
          files.add(join(inner, path).replaceAll(sep, '/'));
        }
      }
      return [...files].slice(0, MAX_FILES);
    } catch {
      signal?.throwIfAborted();
    }
  }
  return walk(directory, signal);
}

/** A file that a text names by its whole path: one that the list leaves out can be meant, too. */
export async function namedFile(directory: string, words: string): Promise<string | undefined> {
  const path = resolve(directory, words.trim());
  if (path === resolve(directory) || !isInside(directory, path)) return undefined;
  const isFile = await stat(path).then(
    (about) => about.isFile(),
    () => false,
  );
  return isFile ? relative(directory, path).replaceAll(sep, '/') : undefined;
}

/** The files of a submodule or another repository inside one. */
async function filesOfInner(root: string, inner: string, signal?: AbortSignal): Promise<string[]> {
  const folder = await realpath(join(root, inner)).catch(() => root);
  // A link in its place may lead anywhere, also back.
  if (folder === root || !isInside(root, folder)) return [];
  // One that was never fetched is an empty folder, and one that is damaged a folder like others:
  // there Git would speak of the repository around it.
  const top = (await exists(join(folder, '.git'))) && (await findRepository(folder))?.top;
  return top && relative(top, folder) === '' ? projectFiles(folder, signal) : walk(folder, signal);
}

const exists = (path: string) =>
  access(path).then(
    () => true,
    () => false,
  );

/** Upper folders first, so that a cut list holds what matters most. */
async function walk(directory: string, signal?: AbortSignal): Promise<string[]> {
  const files: string[] = [];
  let folders = [directory];
  while (folders.length > 0 && files.length < MAX_FILES) {
    signal?.throwIfAborted();
    const next: string[] = [];
    for (const folder of folders) {
      const entries: Dirent[] = await readdir(folder, { withFileTypes: true }).catch(() => []);
      for (const entry of entries) {
        const path = join(folder, entry.name);
        // Links are not followed: they may lead anywhere, also back.
        if (entry.isFile()) files.push(relative(directory, path).replaceAll(sep, '/'));
        else if (entry.isDirectory() && !MADE_FOLDERS.has(entry.name)) next.push(path);
      }
      if (files.length >= MAX_FILES) break;
    }
    folders = next;
  }
  return files.slice(0, MAX_FILES);
}

/** A path pattern with `*`, `**`, `?`, `[…]` and `{a,b}`; one without a slash means any folder. */
export function globPattern(pattern: string): RegExp {
  const clean = pattern.replace(/^\.?\//, '');
  const whole = clean.includes('/') ? clean : `**/${clean}`;
  let depth = 0;
  const source = whole.replace(/\*\*\/|\*\*|\*|\?|\[!?[^\]/]+\]|[{},]|[.+^$()|[\]\\]/g, (part) => {
    if (part === '**/') return '(?:[^/]+/)*';
    if (part === '**') return '.*';
    if (part === '*') return '[^/]*';
    if (part === '?') return '[^/]';
    if (part === '{') {
      depth++;
      return '(?:';
    }
    if (part === '}') {
      if (depth === 0) return '\\}';
      depth--;
      return ')';
    }
    if (part === ',') return depth > 0 ? '|' : ',';
    if (part.length > 2 && part.startsWith('[')) return part.replace('[!', '[^').replaceAll('\\', '\\\\');
    return `\\${part}`;
  });
  return new RegExp(`^${source}${')'.repeat(depth)}$`);
}

/** Files whose path holds the letters of the query in order, best first. */
export function rankFiles(files: readonly string[], query: string, count: number): string[] {
  // On disk an "ü" may be a "u" with two dots.
  const letters = query.normalize().toLowerCase().replaceAll('\\', '/').trim();
  const ranked = files.flatMap((path) => {
    const score = matchScore(path.normalize().toLowerCase(), letters);
    return score === undefined ? [] : [{ path, score }];
  });
  // Without a query it is a list to look through, and only its alphabet helps.
  const byLength = letters === '' ? 0 : 1;
  ranked.sort(
    (a, b) => b.score - a.score || byLength * (a.path.length - b.path.length) || a.path.localeCompare(b.path, 'en'),
  );
  return ranked.slice(0, count).map(({ path }) => path);
}

function matchScore(path: string, query: string): number | undefined {
  if (query === '') return -path.split('/').length;
  const name = path.slice(path.lastIndexOf('/') + 1);
  if (name === query) return 1000;
  if (name.startsWith(query)) return 900;
  if (name.includes(query)) return 800;
  if (path.includes(query)) return 700;
  let place = -1;
  let gaps = 0;
  for (const letter of query) {
    const next = path.indexOf(letter, place + 1);
    if (next < 0) return undefined;
    gaps += next - place - 1;
    place = next;
  }
  return 500 - gaps;
}
