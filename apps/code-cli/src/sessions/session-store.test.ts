/*
 * Runs the session store on real files, in a fresh folder for each test. `makeSession` fills a
 * session through one store; the tests then open others on the same root, which know only what is
 * on disk, as after a restart. In between, some tests cut the log or spoil the summary by hand to
 * see what is recovered.
 */
import { mkdir, readdir, readFile, rm, stat, truncate, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { testFolder } from '@varnok/common/test-folder';
import type { UserMessage } from '@varnok/desktop/shared/session-records';
import { beforeEach, expect, test } from 'vitest';
import { createSessionStore } from './session-store';
import { waitFor } from './unsettled';

let root: string;
beforeEach(async () => {
  root = await testFolder();
});

const openStore = () => createSessionStore({ root, changed() {}, opened() {} });
/**
 * JSON leaves U+2028 as it is, though it counts as a line separator, so the log may be split at
 * newline bytes only.
 */
const message = (id: string): UserMessage => ({ type: 'user', id, text: `${id}\u2028`, time: { created: 1 } });

async function makeSession(): Promise<string> {
  const store = await openStore();
  const session = store.create({
    directory: '/p',
    title: 'First',
    mode: 'build',
    permissions: { mode: 'ask', custom: { edit: 'ask', shell: 'ask', external_directory: 'ask' } },
    choice: { kind: 'auto', profile: 'balanced' },
  });
  for (const id of ['a', 'b', 'c']) session.keep({ message: message(id) });
  // Changes kept in one call share one line of the log, so a torn line loses them together.
  session.keep({ cut: 'c' }, { message: message('d') }, { set: { title: 'Second' } });
  await store.settled();
  return session.id;
}

test('a log cut off anywhere gives everything before the cut, and goes on', async () => {
  const id = await makeSession();
  const log = join(root, id, 'log.jsonl');
  // A kill in the middle of the last line, which holds three changes.
  await truncate(log, (await stat(log)).size - 20);
  const session = await (await openStore()).open(id);
  expect(session.messages.map((each) => each.id)).toEqual(['a', 'b', 'c']);
  // The torn log has no newline at its end, so this write must begin with one; else `e` would join
  // the broken line and be skipped with it.
  session.keep({ message: message('e') });
  const again = await (await openStore()).open(id);
  expect(again.messages.map((each) => each.id)).toEqual(['a', 'b', 'c', 'e']);
  expect(again.messages[0]).toEqual(message('a'));
});

test('the list needs the summaries only, and does without them', async () => {
  const id = await makeSession();
  expect((await openStore()).summaries()).toMatchObject([{ id, directory: '/p', title: 'Second' }]);
  // An unreadable summary makes the store build the row from the log, where the later `set` turns
  // “First” into “Second”.
  await writeFile(join(root, id, 'summary.json'), '{"id":');
  expect((await openStore()).summaries()).toMatchObject([{ id, directory: '/p', title: 'Second' }]);
});

test('a kill right after the first message doesn’t hide in which session it is', async () => {
  const id = await makeSession();
  // A new store for each call, so that the answer comes from disk and not from memory.
  const found = async () => (await openStore()).summaries().map(({ lastMessage }) => lastMessage);
  expect(await found()).toEqual(['d']);
  // The next start reads no log for it.
  expect(await readFile(join(root, id, 'summary.json'), 'utf8')).toContain('"lastMessage": "d"');
  await rm(join(root, id, 'summary.json'));
  expect(await found()).toEqual(['d']);
});

test('a copy stands by itself, and a removed session is gone for good', async () => {
  const id = await makeSession();
  const store = await openStore();
  const copy = await store.copy(id, 'Copy', 'b');
  await store.remove(id);
  copy.keep({ set: { title: 'Later' } });
  await store.settled();
  expect(await readdir(root)).toEqual([copy.id]);
  // `until` itself is left out: only `a` comes before `b`.
  expect((await (await openStore()).open(copy.id)).messages).toHaveLength(1);
  await expect((await openStore()).open(id)).rejects.toThrow('no longer exists');
});

test('nothing is left of a session that is removed while a stopped command still ends', async () => {
  const id = await makeSession();
  const store = await openStore();
  // Making the files folder also makes the session's folder again, so a removal that didn't wait
  // for this would leave it behind.
  const end = wait(50).then(() => mkdir(store.filesFolder(id), { recursive: true }));
  waitFor(
    await store.open(id),
    end.then(() => {}),
  );
  await store.remove(id);
  await end;
  expect(await readdir(root)).toEqual([]);
});

test('what was undone is no part of a copy', async () => {
  const id = await makeSession();
  const store = await openStore();
  // A step back to `b` hides `b` and what follows, which leaves `a` to copy.
  (await store.open(id)).keep({ set: { stepsBack: [{ message: 'b', files: [] }] } });
  const copy = await store.copy(id, 'Copy');
  await store.settled();
  expect(copy.visible().map((each) => each.id)).toEqual(['a']);
});
