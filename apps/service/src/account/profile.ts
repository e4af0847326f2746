import { randomUUID } from 'node:crypto';
import { readdir, rm } from 'node:fs/promises';
import { writeFileAtomically } from '@varnok/common/atomic-file';
import { pictureType } from '../files/file-types';
import { json, Refusal, type SignedInRoutes } from '../http/answer';
import { readBytes, readJson } from '../http/request-body';
import { sendFile } from '../http/send-bytes';
import type { Store, Stored } from '../store';
import { type AccountRecords, findAccount } from './account-records';

const LONGEST_NAME = 100;
const PHOTO_LIMIT = 5 * 1024 * 1024;

const FOLDER = 'photos';
/** The owner's id comes first, so that a deletion finds only its own. */
const fileName = (account: string, photo: string) => `${account}.${photo}`;

export function profileRoutes(records: Stored<AccountRecords>, store: Store): SignedInRoutes {
  const setPhoto = async (account: string, photo: { id: string; type: string } | null) => {
    const earlier = await records.change((draft) => {
      const own = findAccount(draft, account);
      const { photo: before } = own;
      own.photo = photo;
      return before;
    });
    if (earlier) await rm(store.path(FOLDER, fileName(account, earlier.id)), { force: true });
    return json();
  };

  return {
    'POST /api/auth/update-user': async ({ account, request }) => {
      const { name } = await readJson(request);
      const text = typeof name === 'string' ? name.trim() : '';
      if (text === '' || text.length > LONGEST_NAME) {
        throw new Refusal(400, `Choose a name of up to ${LONGEST_NAME} characters.`, 'INVALID_NAME');
      }
      await records.change((draft) => {
        findAccount(draft, account).name = text;
      });
      return json({ status: true });
    },

    'POST /api/account/avatar': async ({ account, request }) => {
      const content = await readBytes(request, PHOTO_LIMIT, 'Choose a profile photo up to 5 MiB.');
      const type = pictureType(content);
      if (!type) throw new Refusal(415, 'Choose a JPEG, PNG or WebP picture.');
      const id = randomUUID();
      await writeFileAtomically(store.path(FOLDER, fileName(account, id)), content);
      return setPhoto(account, { id, type });
    },

    'DELETE /api/account/avatar': ({ account }) => setPhoto(account, null),

    'GET /api/account/avatar': ({ account, url, headers }) => {
      const { photo } = findAccount(records.value, account);
      if (!photo || photo.id !== url.searchParams.get('v')) throw new Refusal(404, 'This photo is no longer used.');
      return sendFile(store.path(FOLDER, fileName(account, photo.id)), photo.type, headers);
    },
  };
}

/** Removes what a deleted account leaves. */
export const removePhotos = (store: Store, account: string) =>
  removeWhere(store, (name) => name.startsWith(fileName(account, '')));

/** Removes photos that were stored just before a kill; only while nobody uploads. */
export function removeLoosePhotos(records: Stored<AccountRecords>, store: Store): Promise<void> {
  const used = new Set(records.value.accounts.map(({ id, photo }) => photo && fileName(id, photo.id)));
  return removeWhere(store, (name) => !used.has(name));
}

async function removeWhere(store: Store, isLoose: (name: string) => boolean): Promise<void> {
  const names = await readdir(store.path(FOLDER)).catch(() => []);
  await Promise.all(names.filter(isLoose).map((name) => rm(store.path(FOLDER, name), { force: true })));
}
