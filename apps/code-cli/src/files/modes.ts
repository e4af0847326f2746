import { constants, lstatSync, type Stats } from 'node:fs';
import { dirname } from 'node:path';
import { setImmediate as letOthersRun } from 'node:timers/promises';
import { isInside } from '@varnok/common/is-inside';

/*
 * Who may read files and enter folders. Git doesn't keep that, and once a command has deleted them nothing tells it.
 */

const { S_IFDIR: FOLDER, S_IXUSR: RUNS } = constants;
const PERMISSION_BITS = 0o7777;

/** Paths by their mode. The most common one of each kind comes first and stands for all that aren't listed. */
export type Modes = [mode: number, paths: string[]][];
export type FolderMode = [path: string, mode: number];

/** Tells apart folders, files that run and those that don't. */
const kindOf = (mode: number) => mode & (mode & FOLDER ? FOLDER : RUNS);

const AT_ONCE = 500;

/** The modes of files in a directory, and of the folders between it and them. */
export async function modesOf(directory: string, files: readonly string[]): Promise<Modes> {
  const found = new Map<number, string[]>();
  const paths = new Set(files);
  let looked = 0;
  for (const path of paths) {
    // The loop comes to it too.
    if (dirname(path) !== directory) paths.add(dirname(path));
    const stats = statsOf(path);
    if (stats?.isFile() || stats?.isDirectory()) {
      const mode = stats.mode & (FOLDER | PERMISSION_BITS);
      const alike = found.get(mode);
      if (alike) alike.push(path);
      else found.set(mode, [path]);
    }
    if (++looked % AT_ONCE === 0) await letOthersRun();
  }
  const groups = [...found].sort(([, a], [, b]) => b.length - a.length);
  const usual = new Map(groups.toReversed().map(([mode]) => [kindOf(mode), mode]));
  return groups.map(([mode, listed]) => [mode, usual.get(kindOf(mode)) === mode ? [] : listed]);
}

/** Not asynchronous: for the thousands of files of a project that takes three times as long. */
export function statsOf(path: string): Stats | undefined {
  try {
    return lstatSync(path);
  } catch {
    return undefined;
  }
}

/** The mode of a path, which was of the same kind as `like`. */
export function modeIn(modes: Modes, path: string, like: number): number {
  const alike = modes.filter(([mode]) => kindOf(mode) === kindOf(like));
  const [mode] = alike.find(([, paths]) => paths.includes(path)) ?? alike[0] ?? [like];
  return mode & PERMISSION_BITS;
}

/** The folders between a directory and a file in it, with their modes. */
export function foldersAround(modes: Modes, directory: string, path: string): FolderMode[] {
  const folder = dirname(path);
  if (folder === directory || !isInside(directory, folder)) return [];
  return [[folder, modeIn(modes, folder, FOLDER)], ...foldersAround(modes, directory, folder)];
}
