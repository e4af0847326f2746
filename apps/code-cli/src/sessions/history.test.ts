import { execFileSync } from 'node:child_process';
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { testFolder } from '@varnok/common/test-folder';
import type { Message } from '@varnok/desktop/shared/session-records';
import { expect, test } from 'vitest';
import { readContent } from '../files/file-content';
import type { CodeHost } from '../host/code-host';
import { createCheckpoints } from './checkpoints';
import { finishStepBack, isMoving, redo, undo } from './history';
import { Session, type SessionRecords } from './session';
import { keepState } from './snapshots';
import { commandsEnded } from './unsettled';

/** A session with one turn, `t`, whose files are kept in the store. */
function sessionIn(folder: string, store: string) {
  const records = { id: 'ses_a', directory: folder, unguarded: [], stepsBack: [] as unknown, goal: null };
  const session = new Session(
    records as unknown as SessionRecords,
    () => {},
    () => {},
  );
  session.keep({ message: { type: 'user', id: 't', text: 'Merge' } as Message });
  const host = { work: { running: () => [] }, sessions: { filesFolder: () => store } } as unknown as CodeHost;
  return { session, host };
}

test.each([
  ['complete', 'both\n', 'Left as merged, since the merge is complete: a.txt.'],
  ['still going on', expect.stringMatching(/^<<<<<<< .*\nmine\n=======\ntheirs\n>>>>>>> other\n$/), undefined],
])('undo of a turn that resolved a merge, which is %s', async (state, content, notice) => {
  const [folder, store] = [await testFolder(), await testFolder()];
  const git = (line: string) => {
    const args = ['-c', 'user.name=A', '-c', 'user.email=a@b', ...line.split(' ')];
    execFileSync('git', args, { cwd: folder, stdio: 'ignore' });
  };
  const file = join(folder, 'a.txt');
  const commit = async (text: string) => {
    await writeFile(file, text);
    git('add .');
    git('commit -q -m next');
  };
  git('init -q');
  await commit('old\n');
  git('checkout -q -b other');
  await commit('theirs\n');
  git('checkout -q -');
  await commit('mine\n');
  expect(() => git('merge -q other')).toThrow();

  const { session, host } = sessionIn(folder, store);
  const checkpoints = createCheckpoints({ session, turn: 't', store, cache: store, enabled: () => true });
  await checkpoints.of(file, (await readContent(file)) ?? null, { content: Buffer.from('both\n'), mode: 0o644 });
  if (state === 'complete') await commit('both\n');
  else await writeFile(file, 'both\n');
  expect((await undo(host, session)).notice).toBe(notice);
  expect(await readFile(file, 'utf8')).toEqual(content);
});

test('redo right after a kill in the middle of an undo brings everything back', async () => {
  const [folder, store] = [await testFolder(), await testFolder()];
  const { session, host } = sessionIn(folder, store);
  const path = join(folder, 'a.txt');
  const state = (text: string) => keepState(store, { content: Buffer.from(text), mode: 0o644 });
  await writeFile(path, 'new');
  const files = [{ path, from: await state('new'), to: await state('old') }];
  session.keep({ set: { stepsBack: [{ message: 't', files, unfinished: true }] } });
  finishStepBack(session, store);
  // Nor may a message begin a task among half of the files.
  expect(isMoving(session)).toBe(true);
  await redo(host, session);
  await commandsEnded(session);
  expect([await readFile(path, 'utf8'), session.records.stepsBack]).toEqual(['new', []]);
});

test('of what a long command changed, undo names the files in which the user may have written too', async () => {
  const [folder, store] = [await testFolder(), await testFolder()];
  const { session, host } = sessionIn(folder, store);
  const [changed, deleted] = [join(folder, 'a.txt'), join(folder, 'b.txt')];
  const state = (text: string) => keepState(store, { content: Buffer.from(text), mode: 0o644 });
  await writeFile(changed, 'new');
  const made = { turn: 't', before: await state('old'), command: true, slow: true } as const;
  session.keep({ file: { ...made, path: changed, after: await state('new') } });
  session.keep({ file: { ...made, path: deleted, after: null } });
  expect((await undo(host, session)).notice).toBe('Your own changes to a.txt may be gone too; redo brings them back.');
  expect(await readFile(deleted, 'utf8')).toBe('old');
});
