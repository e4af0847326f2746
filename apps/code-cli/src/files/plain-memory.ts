import { lstat, mkdir, readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { inGroups } from '@varnok/common/in-groups';
import { FILES_AT_ONCE, keepContent, keepList, readContent } from './file-content';
import { type Apart, asUnknown, type ChangedFile, MAX_CHANGED, MAX_FILE_BYTES, type Memory } from './folder-mark';
import { modesOf } from './modes';
import { MADE_FOLDERS } from './project-files';

/*
 * Remembers the files of a folder without a repository, by copies.
 */

const MAX_FILES = 5000;
const MAX_ALL_BYTES = 100 * 1024 * 1024;

interface SeenFile {
  path: string;
  /** Unchanged as long as the file is. */
  stamp: string;
  hash: string;
  mode: number;
}
/** Files already copied, by folder; null for a folder that is too large, and not looked through again. */
const seenFolders = new Map<string, Map<string, SeenFile> | null>();

export function plainMemory(store: string, directory: string): Memory {
  return {
    async remember() {
      // The copies are gone when their folder was.
      if (await mkdir(store, { recursive: true, mode: 0o700 })) seenFolders.delete(store);
      const apart: Apart = { inner: [], large: [] };
      const files = await copyFolder(store, directory, apart);
      if (!files) return undefined;
      const [copies, large] = [await keepList(store, [...files.values()]), await keepList(store, apart.large)];
      const modes = await keepList(store, await modesOf(directory, [...files.keys()]));
      return { copies, inner: apart.inner, large, modes };
    },
    async changes({ copies = '' }) {
      const listed: SeenFile[] = JSON.parse(await readFile(join(store, copies), 'utf8'));
      const before = new Map(listed.map((file) => [file.path, file]));
      const apart: Apart = { inner: [], large: [] };
      const after = await copyFolder(store, directory, apart);
      if (!after) return undefined;
      const paths = [...new Set([...before.keys(), ...after.keys()])].filter((path) => {
        const [old, now] = [before.get(path), after.get(path)];
        return old?.hash !== now?.hash || old?.mode !== now?.mode;
      });
      if (paths.length > MAX_CHANGED) return undefined;
      const changed = await inGroups(paths, FILES_AT_ONCE, async (path): Promise<ChangedFile> => {
        const old = before.get(path);
        return { path, before: old ? { content: await readFile(join(store, old.hash)), mode: old.mode } : null };
      });
      return [...changed, ...asUnknown(apart).filter(({ path }) => !before.has(path))];
    },
  };
}

/** Adds to `apart` what isn't copied. */
async function copyFolder(store: string, directory: string, apart: Apart): Promise<Map<string, SeenFile> | null> {
  const known = seenFolders.get(store);
  const listed = known === null ? undefined : await listFolder(directory, apart);
  const copied =
    listed &&
    (await inGroups(listed, FILES_AT_ONCE, async ({ path, stamp }) => {
      const old = known?.get(path);
      return old?.stamp === stamp ? old : copyFile(store, path, stamp);
    }));
  const files = copied ? new Map(copied.flatMap((file) => (file ? [[file.path, file]] : []))) : null;
  seenFolders.set(store, files);
  return files;
}

/** All files worth remembering; undefined when there are too many. */
async function listFolder(directory: string, apart: Apart): Promise<Pick<SeenFile, 'path' | 'stamp'>[] | undefined> {
  const files: Pick<SeenFile, 'path' | 'stamp'>[] = [];
  const folders = [directory];
  let bytes = 0;
  for (let folder = folders.pop(); folder !== undefined; folder = folders.pop()) {
    const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
    if (folder !== directory && entries.some(({ name }) => name === '.git')) {
      apart.inner.push(folder);
      continue;
    }
    for (const entry of entries) {
      const path = join(folder, entry.name);
      if (entry.isDirectory()) {
        if (!MADE_FOLDERS.has(entry.name)) folders.push(path);
      } else if (entry.isFile() || entry.isSymbolicLink()) {
        const stats = await lstat(path).catch(() => undefined);
        if (!stats) continue;
        if (stats.size > MAX_FILE_BYTES) {
          apart.large.push(path);
          continue;
        }
        bytes += stats.size;
        if (files.length === MAX_FILES || bytes > MAX_ALL_BYTES) return undefined;
        files.push({ path, stamp: `${stats.size} ${stats.mtimeMs} ${stats.ctimeMs} ${stats.ino}` });
      }
    }
  }
  return files;
}

async function copyFile(store: string, path: string, stamp: string): Promise<SeenFile | undefined> {
  const file = await readContent(path).catch(() => undefined);
  // On a full disk this fails, and so must the memory: a file that it lacks would count as new, and undo delete it.
  return file ? { path, stamp, mode: file.mode, hash: await keepContent(store, file.content) } : undefined;
}
