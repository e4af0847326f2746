import { execFileSync } from 'node:child_process';
import { mkdir, readdir, readFile, rename, utimes, writeFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { testFolder } from '@varnok/common/test-folder';
import type { Message } from '@varnok/desktop/shared/session-records';
import { expect, test } from 'vitest';
import { readContent } from '../files/file-content';
import type { CodeHost } from '../host/code-host';
import { createCheckpoints } from './checkpoints';
import { keepState } from './file-states';
import { changesBetween, finishStepBack, isMoving, redo, undo } from './history';
import { forgetPutAside } from './put-aside';
import { Session, type SessionRecords } from './session';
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
  const checkpoints = createCheckpoints({ session, turn: 't', store, cache: store, enabled: () => true });
  return { session, host, checkpoints };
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

  const { session, host, checkpoints } = sessionIn(folder, store);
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
  const { session, host, checkpoints } = sessionIn(folder, store);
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
  ['popped the user’s stash', 'git stash -q', ['git stash pop', 'echo new > b.txt'], 'mine'],
  [
    'popped it in the midst of other changes',
    'git stash push -q -m work; git merge -q other',
    ['git stash pop || true', 'echo both > a.txt; git reset -q', 'git stash drop'],
    'theirs',
    'On main: work',
  ],
  ['cleared it', 'git stash push -q -u -m work', ['git stash clear'], 'old', 'On main: work'],
  ['stashed by itself', '', ['echo more >> a.txt', 'git stash', 'git stash pop'], 'mine'],
  ['stashed by itself and dropped that', '', ['echo more >> a.txt', 'git stash', 'git stash drop'], 'mine'],
  [
    'stashed, merged, and took the other side',
    '',
    [
      'git stash push -m work',
      'git merge -q other',
      'git stash pop || true',
      'git checkout -q HEAD a.txt',
      'git stash drop',
    ],
    'theirs',
    'On main: work',
  ],
  [
    'ended a rebase for which the user had stashed',
    'git commit -q -m mine b.txt; git rebase -q --autostash side || true',
    ['echo both > b.txt; git add .; GIT_EDITOR=true git rebase --continue'],
    'mine',
  ],
])('undo loses no work of the user’s when the agent %s', async (_, before, commands, content, again?: string) => {
  const [folder, store] = [await testFolder(), await testFolder()];
  const run = (line: string) => execFileSync('sh', ['-ec', line], { cwd: folder, encoding: 'utf8', stdio: 'pipe' });
  run('git init -q -b main; git config user.name A; git config user.email a@b; echo old | tee a.txt > b.txt');
  run('git add .; git commit -q -m first; git branch side; git checkout -q -b other; echo theirs > a.txt');
  run('git commit -q -a -m second; git checkout -q side; echo theirs > b.txt; git commit -q -a -m third');
  run(`git checkout -q main; echo mine | tee a.txt > b.txt; ${before}`);
  const { session, host, checkpoints } = sessionIn(folder, store);
  for (const command of commands) {
    const end = await checkpoints.aroundCommand();
    run(command);
    await end();
  }
  const { notice = '' } = await undo(host, session);
  expect(await readFile(join(folder, 'a.txt'), 'utf8')).toBe(`${content}\n`);
  expect(run('git stash list --format=%gs')).toBe(again ? `${again}\n` : '');
  expect(/Stashed again: “(.*?)”/.exec(notice)?.[1]).toBe(again);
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
  const { session, host, checkpoints } = sessionIn(folder, store);
  const end = await checkpoints.aroundCommand([checkout]);
  run(`mkdir -p text; ${command}`);
  await end();
  const { notice } = await undo(host, session);
  expect(notice).toBe(staged && `Still staged for the next commit: ${staged.replace('CHECKOUT', checkout)}.`);
});

const OWN = ['-one', '+ONE', '-nine', '+NINE'];

test.each([
  ['the agent pulled', 'git push -q', '', ['git pull -q'], OWN],
  [
    'the agent rebased on commits that somebody had forced',
    'git commit -q --amend -m forced; git push -q -f',
    '',
    ['git fetch -q; git rebase -q --onto origin/main HEAD^'],
    OWN,
  ],
  [
    'the agent resolved a merge',
    'sed -i "s/one/their one/" a.txt; git commit -q -a -m more; git push -q',
    '',
    ['git pull -q || true', 'sed -i "/^[<=>]/d; /their one/d; s/ONE/BOTH/" a.txt', 'git commit -q -a -m merged'],
    ['-one', '-their one', '+BOTH', '-nine', '+NINE'],
  ],
  [
    'the user pulled, committed, and took back a line',
    'git push -q',
    'git pull -q; sed -i "s/ONE/one/; s/seven/mine/" a.txt; git commit -q -a -m mine',
    [],
    ['-nine', '+NINE'],
  ],
])('lines of others are no part of what a session changed: %s', async (_, theirs, users, commands, expected) => {
  const [top, store] = [await testFolder(), await testFolder()];
  const run = (line: string, name = 'mine') =>
    execFileSync('sh', ['-ec', line], { cwd: join(top, name), stdio: 'pipe' });
  run('git init -q --bare -b main remote; git clone -q remote theirs; git clone -q remote mine', '.');
  const setUp = 'git config user.name A; git config user.email a@b; git config pull.rebase false';
  run(`${setUp}; git checkout -q -b main; printf "%s\\n\\n" one five seven nine > a.txt; git add .`, 'theirs');
  run('git commit -q -m first; git push -q -u origin main', 'theirs');
  run(`${setUp}; git pull -q; git checkout -q main`);
  const { session, host } = sessionIn(join(top, 'mine'), store);
  const work = async (turn: string, ...lines: string[]) => {
    session.keep({ message: { type: 'user', id: turn, text: 'Go on' } as Message });
    const checkpoints = createCheckpoints({ session, turn, store, cache: store, enabled: () => true });
    for (const line of lines) {
      const end = await checkpoints.aroundCommand();
      run(line);
      await end();
    }
  };
  await work('t', 'sed -i s/one/ONE/ a.txt; git commit -q -a -m one');
  run(`sed -i s/five/theirs/ a.txt; git commit -q -a -m theirs; ${theirs}`, 'theirs');
  run(users);
  await work('t2', ...commands, 'sed -i s/nine/NINE/ a.txt');
  const diffs = await changesBetween(host, session, 't', 't2');
  expect(diffs.map(({ patch }) => patch.match(/^[-+].*/gm))).toEqual([expected]);
});

/** A session that a kill has left in the middle of an undo. */
async function killedInUndo() {
  const [folder, store] = [await testFolder(), await testFolder()];
  const { session, host } = sessionIn(folder, store);
  const path = join(folder, 'a.txt');
  const state = (text: string) => keepState(store, { content: Buffer.from(text), mode: 0o644 });
  await writeFile(path, 'new');
  const files = [{ path, from: await state('new'), to: await state('old') }];
  session.keep({ set: { stepsBack: [{ message: 't', files, unfinished: true }] } });
  return { folder, store, session, host, read: () => readFile(path, 'utf8') };
}

test('redo right after a kill in the middle of an undo brings everything back', async () => {
  const { store, session, host, read } = await killedInUndo();
  finishStepBack(session, store);
  // Nor may a message begin a task among half of the files.
  expect(isMoving(session)).toBe(true);
  await redo(host, session);
  await commandsEnded(session);
  expect([await read(), session.records.stepsBack]).toEqual(['new', []]);
});

test('what is still undone after a kill is not taken for the work of another session’s command', async () => {
  const { folder, store, session, read } = await killedInUndo();
  const end = await sessionIn(folder, store).checkpoints.aroundCommand();
  finishStepBack(session, store);
  await commandsEnded(session);
  expect([await read(), await end()]).toEqual(['old', []]);
});

test('what undo takes away after a command, which may be the only copy, is kept where people find it', async () => {
  const [folder, store] = [await testFolder(), await testFolder()];
  const { session, host, checkpoints } = sessionIn(folder, store);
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
  expect(named).toEqual(['a.txt', 'a.txt', 'a.txt from before the task', undefined, 'a.txt, 1, 2 and 2 more']);
});

/** A session whose agent edits files one after the other, and the user in between. */
async function editedSession(...edits: { by: 'agent' | 'user'; name?: string; text: string }[]) {
  const [folder, store] = [await testFolder(), await testFolder()];
  const { session, host, checkpoints } = sessionIn(folder, store);
  for (const { by, name = 'a.txt', text } of edits) {
    const path = join(folder, name);
    const after = { content: Buffer.from(text), mode: 0o644 };
    if (by === 'agent') await checkpoints.of(path, (await readContent(path)) ?? null, after);
    await writeFile(path, text);
  }
  return { folder, store, session, host, read: (name = 'a.txt') => readFile(join(folder, name), 'utf8') };
}

test('a task is undone though the user has kept an own version of a line, and written on in it', async () => {
  const typed = 'Old Quil took his hat and went. The rain had stopped, and nobody was on the stairs.\n';
  const { session, host, read } = await editedSession(
    { by: 'user', text: 'Old Quil took his hat and\n' },
    { by: 'agent', text: 'Old Quill took his hat and\n' },
    { by: 'user', text: typed },
    { by: 'agent', text: typed.replace('Quil', 'Quill') },
  );
  const [diff] = await changesBetween(host, session, 't');
  expect(diff?.patch.match(/^[-+].*/gm)).toEqual([`-${typed.trim()}`, `+${typed.replace('Quil', 'Quill').trim()}`]);
  await undo(host, session);
  expect(await read()).toBe(typed);
});

test('an undo that was refused takes back the rest when it is tried again', async () => {
  const { session, host, read } = await editedSession(
    { by: 'user', text: 'one\n2\nthree\n4\nfive\n' },
    { by: 'user', name: 'b.txt', text: 'old' },
    { by: 'agent', text: 'one\nmore\n2\nTHREE\n4\nFIVE\n' },
    { by: 'agent', name: 'b.txt', text: 'new' },
    { by: 'user', text: 'one\nmore\n2\nmine\n4\nFIVE\n' },
  );
  await expect(undo(host, session)).rejects.toThrow('“a.txt” (line 4) was changed in the same place since.');
  expect(await read('b.txt')).toBe('new');
  const { notice, keptIn } = await undo(host, session);
  expect([await read(), await read('b.txt')]).toEqual(['one\n2\nmine\n4\nfive\n', 'old']);
  expect(notice).toBe('Not all taken back, since it was changed in the same place: a.txt.');
  expect(await readFile(join(keptIn?.folder ?? '', 'a.txt'), 'utf8')).toBe('one\n2\nthree\n4\nfive\n');
});

test('undo says which file is no longer there, and goes on without it when it is tried again', async () => {
  const { folder, session, host, read } = await editedSession(
    { by: 'user', text: 'old' },
    { by: 'user', name: 'b.txt', text: 'old' },
    { by: 'agent', text: 'new' },
    { by: 'agent', name: 'b.txt', text: 'new' },
  );
  await rename(join(folder, 'b.txt'), join(folder, 'c.txt'));
  await expect(undo(host, session)).rejects.toThrow(/^“b.txt” is no longer there under this name\./);
  const { notice } = await undo(host, session);
  expect([await read(), await read('c.txt')]).toEqual(['old', 'new']);
  expect(notice).toBe('Not taken back, since it is no longer there under this name: b.txt.');
});

test('redo brings back also what a copy of the session had taken back before the undo', async () => {
  const { folder, store, session, host, read } = await editedSession(
    { by: 'user', text: 'old' },
    { by: 'agent', text: 'new' },
  );
  const copy = sessionIn(folder, store).session;
  copy.keep(...session.changes.map((file) => ({ file })));
  // The user is told how many files each of them has restored.
  expect([(await undo(host, copy)).restored, (await undo(host, session)).restored]).toEqual([1, 0]);
  await redo(host, session);
  expect(await read()).toBe('new');
});

test('what the user kept when they tried a redo again also stays when that is undone', async () => {
  const [folder, store] = [await testFolder(), await testFolder()];
  const { session, host, checkpoints } = sessionIn(folder, store);
  const run = (line: string) => execFileSync('sh', ['-ec', line], { cwd: folder, encoding: 'utf8' });
  run('echo old > feast; printf "one\\n\\n\\ntwo\\n" > plan');
  const end = await checkpoints.aroundCommand();
  run('mv feast festival; sed -i "s/one/ONE/; s/two/TWO/" plan');
  await end();
  await undo(host, session);
  run('echo mine >> feast; sed -i "s/one/mine/" plan');
  await expect(redo(host, session)).rejects.toThrow('“feast” and “plan” (line 1) were changed');
  await redo(host, session);
  expect(run('head *')).toBe('==> feast <==\nold\nmine\n\n==> festival <==\nold\n\n==> plan <==\nmine\n\n\nTWO\n');
  const diffs = await changesBetween(host, session, 't');
  expect(diffs.map(({ file, additions, deletions }) => [file, additions, deletions])).toEqual([
    ['festival', 1, 0],
    ['plan', 1, 1],
  ]);
  expect((await undo(host, session)).notice).toBe(undefined);
  expect(run('head *')).toBe('==> feast <==\nold\nmine\n\n==> plan <==\nmine\n\n\ntwo\n');
});
