import { constants } from 'node:fs';
import { copyFile, mkdir, mkdtemp, readdir, realpath, rm, stat } from 'node:fs/promises';
import { basename, dirname, join, parse, relative } from 'node:path';
import { inGroups } from '@varnok/common/in-groups';
import { isInside } from '@varnok/common/is-inside';
import { LINK } from '../files/file-content';
import type { StepBack } from './session';

/*
 * What undo takes away after a command may be the only one: the command had packed a file and deleted it,
 * say, or the user wrote it meanwhile. Redo brings it back, but only until the next message. So it also lies
 * here for a while, where people find it.
 */

const KEPT_MS = 31 * 24 * 3600_000;
const COPIES_AT_ONCE = 32;
const placeIn = (data: string) => join(data, 'undone');

/** Copies the files as they are before a step back, and answers in which folder they lie. Fails when one can't be copied. */
export async function putAside(
  data: string,
  store: string,
  directory: string,
  files: StepBack['files'],
): Promise<string | undefined> {
  const kept = files.flatMap(({ path, from }) => (from && from.mode !== LINK ? [{ path, hash: from.hash }] : []));
  if (kept.length === 0) return undefined;
  const root = await realpath(directory).catch(() => directory);
  const time = new Date().toLocaleString('sv').slice(0, 'YYYY-MM-DD HH:MM'.length).replace(':', '.');
  await mkdir(placeIn(data), { recursive: true, mode: 0o700 });
  // Two steps back within a minute must not overwrite each other's files. Names can't be of any length.
  const folder = await mkdtemp(join(placeIn(data), `${basename(root).slice(0, 60)} ${time} `));
  try {
    await inGroups(kept, COPIES_AT_ONCE, async ({ path, hash }) => {
      const target = join(folder, relative(isInside(root, path) ? root : parse(path).root, path));
      await mkdir(dirname(target), { recursive: true });
      await copyFile(join(store, hash), target, constants.COPYFILE_FICLONE);
    });
  } catch (error) {
    // On a full disk the half of it would only take room.
    await rm(folder, { recursive: true, force: true }).catch(() => {});
    throw error;
  }
  return folder;
}

export async function forgetPutAside(data: string): Promise<void> {
  for (const name of await readdir(placeIn(data)).catch(() => [])) {
    const folder = join(placeIn(data), name);
    if (Date.now() - (await stat(folder)).mtimeMs > KEPT_MS) await rm(folder, { recursive: true, force: true });
  }
}
