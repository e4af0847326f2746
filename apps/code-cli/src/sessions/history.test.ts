import { execFileSync } from 'node:child_process';
import { mkdir, readdir, readFile, utimes, writeFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { testFolder } from '@varnok/common/test-folder';
import type { Message } from '@varnok/desktop/shared/session-records';
import { expect, test } from 'vitest';
import { readContent } from '../files/file-content';
import type { CodeHost } from '../host/code-host';
import { createCheckpoints } from './checkpoints';
import { finishStepBack, isMoving, redo, undo } from './history';
import { forgetPutAside } from './put-aside';
import { Session, type SessionRecords } from './session';
import { keepState } from './snapshots';
import { commandsEnded } from './unsettled';

const COMMITTED = 'Commits stay in the history: undo takes back files only.';

/** A session with one turn, `t`, whose files are kept in the store. */
function sessionIn(folder: string, store: string) {
  const records = { id: 'ses_a', directory: folder, unguarded: [], stepsBack: [] as unknown, goal: null };
  const session = new Session(
    records as unknown as SessionRecords,
    () => {},
    () => {},
  );
  session.keep({ message: { type: 'user', id: 't', text: 'Merge' } as Message });
  const host = {
    work: { running: () => [] },
    sessions: { filesFolder: () => store },
    paths: { data: store },
  } as unknown as CodeHost;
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

test.each([
  ['committed', 'add .; commit -q -m next', COMMITTED],
  ['committed, once picked', 'cherry-pick other', COMMITTED],
  ['committed, once reverted', 'revert --no-edit HEAD', COMMITTED],
  ['committed, once mailed', 'format-patch -q -1 other -o .git; am -q .git/0001-more.patch', COMMITTED],
  ['staged', 'add .', 'Still staged for the next commit: a.txt.'],
  [
    'away',
    'add .; clean -fdxq',
    'Not brought back, since it wasn’t remembered: keys. Still staged for the next commit: a.txt.',
  ],
])('undo of a turn says what stays %s', async (_, commands, notice) => {
  const [folder, store] = [await testFolder(), await testFolder()];
  const git = (lines: string) => {
    for (const line of lines.split('; ')) {
      const args = ['-c', 'user.name=A', '-c', 'user.email=a@b', ...line.split(' ')];
      execFileSync('git', args, { cwd: folder, stdio: 'ignore' });
    }
  };
  git('init -q');
  await writeFile(join(folder, 'b.txt'), 'old');
  git('add .; commit -q -m first; checkout -q -b other');
  await writeFile(join(folder, 'c.txt'), 'old');
  git('add .; commit -q -m more; checkout -q -');
  const { session, host } = sessionIn(folder, store);
  const checkpoints = createCheckpoints({ session, turn: 't', store, cache: store, enabled: () => true });
  await writeFile(join(folder, '.git/info/exclude'), 'keys');
  await mkdir(join(folder, 'keys'));
  await writeFile(join(folder, 'keys/a'), 'mine');
  const end = await checkpoints.aroundCommand();
  await writeFile(join(folder, 'a.txt'), 'new');
  git(commands);
  await end();
  expect((await undo(host, session)).notice).toBe(notice);
});

test.each([
  ['git mv "ä b.md" text', 'the deletion of ä b.md, and text/ä b.md'],
  ['git mv "ä b.md" c.md', 'the deletion of ä b.md, and c.md'],
  ['git rm -q "ä b.md"', 'the deletion of ä b.md'],
  // These change no file, but what the next commit does to it.
  ['git rm -q --cached "ä b.md"', 'the deletion of ä b.md'],
  ['git add own.md', 'own.md'],
  ['echo new > text/new.md; git add text', 'text/new.md'],
  ['cd ../checkout; git rm -q --cached "ä b.md"', 'the deletion of CHECKOUT/ä b.md'],
  ['git add own.md; git reset -q own.md', undefined],
])('after undo of %s the user hears what the next commit takes', async (command, staged) => {
  const [top, store] = [await testFolder(), await testFolder()];
  const [folder, checkout] = [join(top, 'folder'), join(top, 'checkout')];
  await mkdir(folder);
  const run = (line: string) => execFileSync('sh', ['-ec', line], { cwd: folder, stdio: 'ignore' });
  run('git init -q; echo old > "ä b.md"; echo old > users.md; git add .');
  run('git -c user.name=A -c user.email=a@b commit -q -m first; git worktree add -q ../checkout');
  run('echo mine > own.md; git rm -q --cached users.md');
  const { session, host } = sessionIn(folder, store);
  const checkpoints = createCheckpoints({ session, turn: 't', store, cache: store, enabled: () => true });
  const end = await checkpoints.aroundCommand([checkout]);
  run(`mkdir -p text; ${command}`);
  await end();
  const { notice } = await undo(host, session);
  expect(notice).toBe(staged && `Still staged for the next commit: ${staged.replace('CHECKOUT', checkout)}.`);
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

test('what undo takes away after a command, which may be the only copy, is kept where people find it', async () => {
  const [folder, store] = [await testFolder(), await testFolder()];
  const { session, host } = sessionIn(folder, store);
  const checkpoints = createCheckpoints({ session, turn: 't', store, cache: store, enabled: () => true });
  const named: unknown[] = [];
  const undoCommand = async (command: string, ...later: string[]) => {
    for (const line of [command, ...later]) {
      const end = await checkpoints.aroundCommand();
      execFileSync('sh', ['-ec', line], { cwd: folder });
      await end();
    }
    if (later.length > 0) await writeFile(join(folder, 'a.txt'), 'mine');
    const { keptIn } = await undo(host, session);
    session.keep({ set: { stepsBack: [] } });
    session.changes.length = 0;
    named.push(keptIn?.files);
    return keptIn?.folder ?? '';
  };
  await writeFile(join(folder, 'a.txt'), 'old');
  const kept = [await undoCommand('printf one > a.txt'), await undoCommand('printf two > a.txt')];
  expect(await Promise.all(kept.map((path) => readFile(join(path, 'a.txt'), 'utf8')))).toEqual(['one', 'two']);
  const old = new Date(Date.now() - 32 * 24 * 3600_000);
  await utimes(kept[0] ?? '', old, old);
  await forgetPutAside(store);
  expect(await readdir(join(store, 'undone'))).toEqual([basename(kept[1] ?? '')]);
  // Something of the user's lies in its old place, or a later command has deleted it.
  const both = await undoCommand('rm a.txt; printf brought > b.txt', 'rm b.txt');
  expect(await Promise.all(['a.txt', 'b.txt'].map((name) => readFile(join(both, name), 'utf8')))).toEqual([
    'old',
    'brought',
  ]);
  await writeFile(join(folder, 'a.txt'), 'old');
  // What was only moved lies in its old place again.
  expect([await undoCommand('mv a.txt b.txt'), await readdir(folder)]).toEqual(['', ['a.txt']]);
  await undoCommand('echo new | tee 1 2 3 > 4; echo mine > a.txt');
  // Of the third, a.txt is named among what wasn't taken back.
  expect(named).toEqual(['a.txt', 'a.txt', '', undefined, 'a.txt, 1, 2 and 2 more']);
});
