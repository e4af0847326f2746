import { mkdir, readdir, rename, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { errorCode } from '@varnok/common/error-code';
import type { DamagedChats } from '@varnok/desktop/shared/service-records';
import { json, type SignedInRoutes } from '../http/answer';
import type { Store } from '../store';

const ASIDE = 'files.damaged-';
/** The newest chats are in the log, as long as nobody has closed the database. */
const DATABASE = ['chats.db', 'chats.db-wal', 'chats.db-shm'];

/**
 * Whether there are files, or the log of a database, but not the database that knows them. A new one
 * knows none, and all of them would be swept away.
 */
export async function isDatabaseLost(store: Store): Promise<boolean> {
  const sizeOf = async (name: string) => (await stat(store.path(name)).catch(() => undefined))?.size ?? 0;
  if ((await sizeOf('chats.db')) > 0) return false;
  return (await sizeOf('chats.db-wal')) > 0 || (await hasFiles(store));
}

export const hasFiles = async (store: Store) => (await readdir(store.path('files')).catch(() => [])).length > 0;

/** Keeps what is left of chats, pictures and documents in a folder of its own, where nothing touches it again. */
export async function setAside(store: Store): Promise<void> {
  const folder = store.path(ASIDE + new Date().toISOString().replace(/\W/g, '-'));
  await moveIfThere(store.path('files'), folder);
  await mkdir(folder, { recursive: true });
  for (const name of DATABASE) await moveIfThere(store.path(name), join(folder, name));
  console.error(`The chats are damaged. They are kept in ${folder}`);
}

async function moveIfThere(from: string, to: string): Promise<void> {
  await rename(from, to).catch((error: unknown) => {
    if (errorCode(error) !== 'ENOENT') throw error;
  });
}

/** Tells the page where the chats are that were damaged last. */
export const damageRoutes = (store: Store): SignedInRoutes => ({
  'GET /api/chat/damaged': async () => {
    const names = await readdir(store.path());
    const newest = names
      .filter((name) => name.startsWith(ASIDE))
      .toSorted()
      .at(-1);
    return json({ folder: newest ? store.path(newest) : null } satisfies DamagedChats);
  },
});
