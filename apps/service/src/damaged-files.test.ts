import { randomUUID } from 'node:crypto';
import { mkdir, readdir, readFile, rm, truncate, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import Libsql from 'libsql';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { chatsOf, message } from '../../../tests/support/chats';
import { startService, type TestService } from '../../../tests/support/service';
import { takePlace } from './place';
import { openPreviewSite } from './preview/preview-site';

const PICTURE = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAAAAAA6fptVAAAACklEQVR4nGNgAAAAAgABSK+kcQAAAABJRU5ErkJggg==',
  'base64',
);

let service: TestService;
beforeEach(async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  service = await startService();
});
afterEach(() => service.close());

const chats = () => chatsOf(service);
const listed = async () => (await (await service.ask('GET /api/chat/conversations')).json()).length;
const damagedFolder = async () => (await chats().read('GET /api/chat/damaged')).folder;

/** A chat with a picture; answers the picture's id. */
async function write(): Promise<string> {
  const { id } = await chats().upload(PICTURE);
  const chat = await chats().create();
  expect(await chats().send(chat, message('Hello', { attachments: [id] }))).toEqual({ status: 200 });
  return id;
}

const database = () => join(service.folder, 'chats.db');

/** Changes the database of a service that has gone away; all that was in its log is in the file then. */
function edit(...statements: string[]) {
  const file = new Libsql(database());
  for (const each of [...statements, 'pragma wal_checkpoint(truncate)']) file.exec(each);
  file.close();
}

const DAMAGES = {
  missing: (file: string) => rm(file),
  empty: (file: string) => truncate(file, 0),
  'cut off': async (file: string) => truncate(file, Math.floor((await readFile(file)).length * 0.6)),
  overwritten: async (file: string) => writeFile(file, Buffer.alloc((await readFile(file)).length, 'x')),
};

test.each([
  ...Object.entries(DAMAGES),
  [
    'overwritten behind its first page',
    async (file: string) => writeFile(file, (await readFile(file)).fill('x', 4096)),
  ] as const,
  [
    'of something else',
    async (file: string) => {
      await rm(file);
      const other = new Libsql(file);
      other.exec('create table notes (text); pragma user_version = 1;');
      other.close();
    },
  ] as const,
])('a database that is %s is kept with all files, and new chats begin', async (_, damage) => {
  const folders = new Set<string>();
  for (let round = 1; round <= 2; round++) {
    const picture = await write();
    await service.goAway();
    edit();
    await damage(database());
    await service.comeBack();
    expect(await listed()).toBe(0);
    const folder = await damagedFolder();
    expect(await readFile(join(folder, picture))).toEqual(PICTURE);
    folders.add(folder);
  }
  expect(folders.size).toBe(2);
});

test.each([
  ...Object.entries(DAMAGES),
  ['of another shape', (file: string) => writeFile(file, '{"accounts":{}}')] as const,
  ['emptied', (file: string) => writeFile(file, '{}')] as const,
  [
    'without an entry that can be read',
    async (file: string) => {
      const text = await readFile(file, 'utf8');
      await writeFile(file, text.replace('"passwordHash"', '"password"'));
    },
  ] as const,
])('accounts that are %s come from their copy, also at the second start', async (_, damage) => {
  await write();
  for (let start = 1; start <= 2; start++) {
    await service.goAway();
    if (start === 1) await damage(join(service.folder, 'accounts.json'));
    await service.comeBack();
    expect(await listed()).toBe(1);
  }
});

test('a copy that can’t be opened keeps nothing from starting', async () => {
  await write();
  await service.goAway();
  const copy = join(service.folder, 'accounts.copy.json');
  await rm(copy);
  await mkdir(copy);
  await service.comeBack();
  expect(await listed()).toBe(1);
});

test('the newest chats are kept too: after a kill they are in the log of the database', async () => {
  await write();
  const log = join(service.folder, 'chats.db-wal');
  const kept = await readFile(log);
  await service.goAway();
  await rm(database());
  await writeFile(log, kept);
  await service.comeBack();
  expect(await readFile(join(await damagedFolder(), 'chats.db-wal'))).toEqual(kept);
});

test('a chat that can’t be read says so, and the others are there', async () => {
  await write();
  const [{ id }] = await (await service.ask('GET /api/chat/conversations')).json();
  const canvas = { id: randomUUID(), title: 'Quay', node: { id: randomUUID(), x: 0, y: 0 }, temporary: false };
  await service.ask('POST /api/chat/create', { body: canvas });
  await service.goAway();
  edit(
    'update sessions set graph = substr(graph, 1, 5)',
    // Also where an answer was on its way.
    'update messages set pending = 1, record = substr(record, 1, 5)',
  );
  await service.comeBack();
  for (const address of [`create/${canvas.id}`, `conversations/${id}`]) {
    expect(await chats().read(`GET /api/chat/${address}`)).toEqual({
      status: 422,
      error: 'Some of your chats are damaged and can’t be read any more.',
    });
  }
  expect(await listed()).toBe(1);
});

test('without a folder for files there are no chats, but everything else', async () => {
  await service.goAway();
  const folder = join(service.folder, 'files');
  await rm(folder, { recursive: true });
  await writeFile(folder, '');
  await service.comeBack();
  expect((await service.ask('GET /api/chat/conversations')).status).toBe(500);
  expect((await service.ask('GET /api/auth/get-session')).status).toBe(200);
});

test.each(['banana', '99999999', ''])('a port noted as “%s” is chosen anew', async (text) => {
  const noted = join(service.folder, 'preview-port');
  await writeFile(noted, text);
  const { origin, server } = await openPreviewSite(noted);
  server?.close();
  expect(origin).toBe(`http://127.0.0.1:${await readFile(noted, 'utf8')}`);
});

test('an empty key, which every program knows, is made anew', async () => {
  const key = join(service.folder, 'key');
  await writeFile(key, '');
  const { server } = await takePlace(service.folder, async () => () => {}, expect.unreachable);
  server?.close();
  expect(await readFile(key, 'utf8')).toMatch(/^[\da-f]{64}$/);
});

test('chats of a newer version stay as they are, and can be used once they can be read', async () => {
  const picture = await write();
  await service.goAway();
  edit('pragma user_version = 99');
  await service.comeBack();
  expect(await chats().read('GET /api/chat/conversations')).toEqual({
    status: 503,
    error: 'Your chats were saved by a newer Varnok. Start that one, or update this one.',
  });
  expect((await service.ask('GET /api/chat/models')).status).toBe(200);
  expect(await readdir(join(service.folder, 'files'))).toContain(picture);
  expect(await damagedFolder()).toBeNull();
  edit('pragma user_version = 1');
  expect(await listed()).toBe(1);
});
