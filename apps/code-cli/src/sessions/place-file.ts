import { chmod, lstat, mkdir, readdir, readFile, rm, rmdir, symlink } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { removeHalfWritten, saveJson, writeFileAtomically } from '@varnok/common/atomic-file';
import { errorCode } from '@varnok/common/error-code';
import { inGroups } from '@varnok/common/in-groups';
import { isInside } from '@varnok/common/is-inside';
import { createSerialQueue } from '@varnok/common/serial-queue';
import { FILES_AT_ONCE, LINK } from '../files/file-content';
import type { FolderMode } from '../files/modes';
import type { FileState, Session } from './session';

/* Puts files back on disk, or takes them away, with the folders around them. */

/** Puts a state in place; `check` fails when that would overwrite something else, and is asked right before. */
export async function placeFile(store: string, path: string, state: FileState, check = async () => {}): Promise<void> {
  if (!state) {
    await check();
    return rm(path, { force: true });
  }
  const content = await readFile(join(store, state.hash));
  await removeEmptyFolder(path);
  await remakeFolder(store, dirname(path));
  if (state.mode !== LINK) {
    const mayReplace = async () => {
      await check();
      return true;
    };
    return writeFileAtomically(path, content, { usersFile: true, mode: state.mode, mayReplace });
  }
  await check();
  await rm(path, { force: true });
  await symlink(content.toString('utf8'), path);
}

const foldersFile = (store: string) => join(store, 'folders.json');
const keptFolders = async (store: string): Promise<Map<string, number>> =>
  new Map(
    await readFile(foldersFile(store), 'utf8')
      .then(JSON.parse)
      .catch(() => []),
  );
const writes = createSerialQueue();

/** Keeps the modes of folders that may go with their last file. */
export async function keepFolders(store: string, folders: readonly FolderMode[]): Promise<void> {
  if (folders.length === 0) return;
  await writes.run(store, async () => {
    await saveJson(foldersFile(store), [...new Map([...(await keptFolders(store)), ...folders])]);
  });
}

/** Makes a folder again that is gone, for those who could enter it before. */
async function remakeFolder(store: string, folder: string): Promise<void> {
  // The topmost is missing with its drive.
  if (dirname(folder) === folder || (await lstat(folder).catch(() => undefined))) return;
  await remakeFolder(store, dirname(folder));
  const kept = (await keptFolders(store)).get(folder);
  // Its files have yet to be written, even if it was write-protected.
  const mode = kept && kept | 0o700;
  await mkdir(folder, { recursive: true, mode });
  // The mode given to `mkdir` is narrowed by the process's umask.
  if (mode) await chmod(folder, mode);
}

/** Folders go with their last file, as Git does it. */
export async function removeEmptyAbove(path: string, root: string): Promise<void> {
  for (let folder = dirname(path); folder !== root && isInside(root, folder); folder = dirname(folder)) {
    const gone = await rmdir(folder).then(
      () => true,
      (error: unknown) => errorCode(error) === 'ENOENT',
    );
    if (!gone) return;
  }
}

/** Removes a folder in which no files are left. Fails when there are some. */
async function removeEmptyFolder(path: string): Promise<void> {
  const stats = await lstat(path).catch(() => undefined);
  if (!stats?.isDirectory()) return;
  for (const name of await readdir(path)) await removeEmptyFolder(join(path, name));
  await rmdir(path);
}

/** Removes what a kill may have left beside the files that the last turn, or an undo, was writing. */
export async function tidyAfterKill({ changes, records }: Session): Promise<void> {
  const last = changes.at(-1)?.turn;
  const written = changes.filter(({ turn, command }) => turn === last && !command);
  const moved = records.stepsBack.at(-1)?.files ?? [];
  const folders = new Set([...written, ...moved].map(({ path }) => dirname(path)));
  await inGroups([...folders], FILES_AT_ONCE, removeHalfWritten);
}
