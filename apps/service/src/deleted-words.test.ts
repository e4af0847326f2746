import { randomUUID } from 'node:crypto';
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import Libsql from 'libsql';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { chatsOf, message } from '../../../tests/support/chats';
import { startService, type TestService } from '../../../tests/support/service';

let service: TestService;
beforeEach(async () => {
  service = await startService();
});
afterEach(() => service.close());

const WORDS = 'Too dear for us';
/** Longer than a page of the database. */
const TEXT = `${WORDS}. `.repeat(500);

/** The files that hold the words, whatever they are for. */
async function filesWithWords(): Promise<string[]> {
  const entries = await readdir(service.folder, { recursive: true, withFileTypes: true });
  const files = entries.filter((entry) => entry.isFile()).map(({ parentPath, name }) => join(parentPath, name));
  const contents = await Promise.all(files.map((file) => readFile(file)));
  return files.filter((_, at) => contents[at]?.includes(WORDS));
}

async function writeChat(): Promise<string> {
  const id = await chatsOf(service).create();
  expect(await chatsOf(service).send(id, message(TEXT))).toEqual({ status: 200 });
  return id;
}

async function writeCanvas(): Promise<string> {
  const node = { id: randomUUID(), x: 0, y: 0, prompt: TEXT };
  const body = { id: randomUUID(), title: 'House', node, temporary: true };
  expect((await service.ask('POST /api/chat/create', { body })).status).toBe(200);
  return body.id;
}

const upload = (signal?: AbortSignal) =>
  fetch(`${service.origin}/api/chat/documents`, {
    method: 'POST',
    headers: {
      authorization: `Bearer ${service.account.token}`,
      'x-file-name': encodeURIComponent(`${WORDS}.txt`),
      'x-document-kind': 'txt',
    },
    body: TEXT,
    signal,
  });

test.each<[string, () => Promise<Response>]>([
  ['a chat', async () => service.ask(`DELETE /api/chat/conversations/${await writeChat()}`)],
  ['an attached file', async () => service.ask(`DELETE /api/chat/images/${(await (await upload()).json()).id}`)],
  ['a canvas', async () => service.ask(`POST /api/chat/create/${await writeCanvas()}/finish`)],
  [
    'an account',
    async () => {
      await Promise.all([writeChat(), writeCanvas()]);
      return service.ask('POST /api/account/delete', { body: { password: service.account.password } });
    },
  ],
])('no file holds the words of %s that was deleted', async (_, writeAndDelete) => {
  expect((await writeAndDelete()).status).toBe(200);
  expect(await filesWithWords()).toEqual([]);
});

test('an upload whose sender has gone meanwhile leaves nothing', async () => {
  const leaving = new AbortController();
  const uploading = upload(leaving.signal).catch(() => 'gone');
  await expect.poll(filesWithWords, { interval: 5 }).not.toEqual([]);
  leaving.abort();
  expect(await uploading).toBe('gone');
  await expect.poll(filesWithWords).toEqual([]);
});

test('what an older version left of deleted chats is gone after the next start', async () => {
  const kept = await writeChat();
  const file = join(service.folder, 'chats.db');
  await service.goAway();
  const older = new Libsql(file);
  older.exec('pragma auto_vacuum = none; vacuum; create table old (text)');
  older.prepare('insert into old values (?)').run(['Sold already. '.repeat(500)]);
  older.exec('drop table old; pragma wal_checkpoint(truncate)');
  older.close();
  expect((await readFile(file)).includes('Sold already')).toBe(true);
  await service.comeBack();
  expect((await readFile(file)).includes('Sold already')).toBe(false);
  expect((await chatsOf(service).snapshot(kept)).messages[0]).toMatchObject({ text: TEXT });
});
