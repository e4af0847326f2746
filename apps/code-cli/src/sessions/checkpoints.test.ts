import { execFileSync } from 'node:child_process';
import { appendFile, mkdir, readdir, readFile, rm, stat, symlink, utimes, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { writeFileAtomically } from '@varnok/common/atomic-file';
import { testFolder } from '@varnok/common/test-folder';
import { beforeEach, describe, expect, test } from 'vitest';
import { bringBack } from './bring-back';
import { changesAsDiffs } from './change-diffs';
import { createCheckpoints } from './checkpoints';
import { userSaves } from './command-changes';
import { openInterrupted, settleCommands } from './interrupted-commands';
import { Session, type SessionRecords } from './session';
import { commandsEnded } from './unsettled';
import { waysBack } from './ways-back';

let folder: string;
let cache: string;
beforeEach(async () => {
  [folder, cache] = [await testFolder(), await testFolder()];
});

const file = (name: string) => join(folder, name);
const read = (name: string) => readFile(file(name), 'utf8');

function openSession(id: string): Session {
  const records = { id, directory: folder, unguarded: [], stepsBack: [] } as unknown as SessionRecords;
  return new Session(
    records,
    () => {},
    () => {},
  );
}
const storeOf = ({ id }: Session) => join(cache, id);
const checkpointsOf = (session: Session) =>
  createCheckpoints({ session, turn: 't', store: storeOf(session), cache, enabled: () => true });
const runCommand = (session: Session, ...elsewhere: string[]) => checkpointsOf(session).aroundCommand(elsewhere);
const undo = (session: Session) => bringBack(storeOf(session), folder, waysBack(session.changes));

test('of two sessions’ commands that ran at once, each takes back its own', async () => {
  const [long, short] = [openSession('ses_long'), openSession('ses_short')];
  await writeFile(file('a.txt'), 'a');
  await writeFile(file('b.txt'), 'b');
  const endLong = await runCommand(long);
  await writeFile(file('a.txt'), 'A');
  const endShort = await runCommand(short);
  await writeFile(file('b.txt'), 'B');
  expect(await Promise.all([endShort(), endLong()])).toEqual([['b.txt'], ['a.txt']]);
  await undo(long);
  expect([await read('a.txt'), await read('b.txt')]).toEqual(['a', 'B']);
});

test('what a command changed can be undone though a session that worked beside it was deleted meanwhile', async () => {
  const [session, other] = [openSession('ses_a'), openSession('ses_b')];
  const end = await runCommand(session);
  const content = Buffer.from('theirs');
  await checkpointsOf(other).of(file('b.txt'), null, { content, mode: 0o644 });
  for (const name of ['a.txt', 'b.txt']) await writeFile(file(name), content);
  await rm(storeOf(other), { recursive: true });
  expect(await end()).toEqual(['a.txt']);
  await undo(session);
  expect(await readdir(folder)).toEqual(['b.txt']);
});

/** Tests write a report line by line; beside them another session’s command pulls, say. */
test.each([
  ['meanwhile', ['tests', 'line', 'pull', 'line', 'pull', 'line', 'tests']],
  ['as it was begun', ['tests', 'pull', 'line', 'pull', 'line', 'tests']],
  ['as it was ended', ['tests', 'line', 'pull', 'line', 'pull', 'tests']],
  ['twice meanwhile', ['tests', 'line', 'pull', 'line', 'pull', 'pull', 'line', 'pull', 'line', 'tests']],
  ['since before', ['pull', 'tests', 'line', 'pull', 'line', 'tests']],
  ['until after', ['tests', 'line', 'pull', 'line', 'tests', 'pull']],
  ['all the time', ['pull', 'tests', 'line', 'tests', 'pull']],
])('nothing is left of a report that tests wrote when all is undone, and another command ran %s', async (_, steps) => {
  for (const order of [
    ['tests', 'pull'],
    ['pull', 'tests'],
  ]) {
    const sessions = new Map(order.map((name) => [name, openSession(`ses_${name}`)]));
    const ends = new Map<string, () => Promise<string[]>>();
    for (const step of steps) {
      const [session, end] = [sessions.get(step), ends.get(step)];
      ends.delete(step);
      if (end) await end();
      else if (session) ends.set(step, await runCommand(session));
      else await appendFile(file('report.txt'), 'a line\n');
    }
    for (const session of sessions.values()) await undo(session);
    expect(await readdir(folder)).toEqual([]);
  }
});

test.each(['a repository', 'a plain folder'])(
  'in a repository inside %s a command’s work is taken back, and what it merged stays',
  async (kind) => {
    const inner = file('vendor/lib');
    await mkdir(inner, { recursive: true });
    const git = (line: string, cwd = inner) =>
      execFileSync('git', ['-c', 'user.name=A', '-c', 'user.email=a@b', ...line.split(' ')], { cwd });
    const commit = async (name: string) => {
      await writeFile(join(inner, name), 'old');
      git('add .');
      git('commit -q -m next');
    };
    if (kind === 'a repository') git('init -q', folder);
    git('init -q');
    await commit('a.txt');
    git('checkout -q -b other');
    await commit('b.txt');
    git('checkout -q -');
    const session = openSession('ses_a');
    const end = await runCommand(session);
    git('merge -q other');
    await writeFile(join(inner, 'a.txt'), 'new');
    expect(await end()).toEqual(['vendor/lib/a.txt']);
    await undo(session);
    expect([await read('vendor/lib/a.txt'), await read('vendor/lib/b.txt')]).toEqual(['old', 'old']);
  },
);

/** The session of a command that follows another one: what has not changed since that is not looked through again. */
async function afterAnother(command: () => void) {
  // Longer than the steps in which file systems count time.
  await wait(100);
  const session = openSession('ses_a');
  await (await runCommand(session))();
  const end = await runCommand(session);
  command();
  await end();
  return session;
}

describe.each(['a repository', 'a plain folder'])('in %s, undo leaves alone what no command made:', (kind) => {
  test.each([
    ['a large file that one made small', 'echo small > photo', 'photo'],
    ['a file that one moved here', 'mv "$OUTSIDE/notes" notes', 'notes'],
    ['one that came with its folder and is as empty as another one was', 'mv "$OUTSIDE/a" a; echo > empty', 'a/b'],
    [
      'the files of a repository inside that one made a part of this',
      'rm -rf lib/.git; echo new > lib/main',
      'lib/main',
    ],
    [
      'what a repository without a working tree was sent',
      'git -C lib push -q ../shared.git HEAD:main',
      'shared.git/refs/heads/main',
    ],
  ])('%s', async (_, command, name) => {
    const outside = await testFolder();
    const run = (line: string) =>
      execFileSync('sh', ['-ec', line], { cwd: folder, env: { ...process.env, OUTSIDE: outside }, stdio: 'pipe' });
    if (kind === 'a repository') run('git init -q');
    run('git init -q --bare shared.git; git init -q lib; echo old > lib/main; git -C lib add .');
    run('git -C lib -c user.name=A -c user.email=a@b commit -q -m first');
    run(
      'head -c 6000000 /dev/zero > photo; echo mine > "$OUTSIDE/notes"; mkdir "$OUTSIDE/a"; touch empty "$OUTSIDE/a/b"',
    );
    const session = await afterAnother(() => run(command));
    const made = await read(name);
    await undo(session);
    expect(await read(name)).toBe(made);
    // The user is told that not all is as it was.
    expect(session.records.partly).toEqual(['t']);
  });
});

test.each([
  ['removes', 'rm .gitignore'],
  ['contradicts', "echo '!keys' > lib/.gitignore"],
])(
  'when a command %s what Git ignores by, undo brings back what was ignored and removes what is new',
  async (_, line) => {
    const run = (commands: string) => execFileSync('sh', ['-ec', commands], { cwd: folder });
    run('git init -q; echo keys > .gitignore; mkdir lib; echo mine > lib/keys');
    const session = await afterAnother(() => run(`${line}; echo > lib/new; echo more > next; mv next lib/keys`));
    await undo(session);
    expect([await read('.gitignore'), await read('lib/keys')]).toEqual(['keys\n', 'mine\n']);
    expect(await readdir(file('lib'))).toEqual(['keys']);
    expect(session.records.partly).toBe(undefined);
  },
);

test('what a command moved stays where it is when something of the user’s has taken its old place', async () => {
  for (const name of ['notes', 'plan', 'other']) await writeFile(file(name), name);
  const session = await afterAnother(() => {
    execFileSync('sh', ['-ec', 'mv plan moved; mv notes plan; mv other new'], { cwd: folder });
  });
  await writeFile(file('notes'), 'mine');
  await undo(session);
  const left = await Promise.all(['notes', 'plan', 'moved', 'other'].map(read));
  expect(left).toEqual(['mine', 'notes', 'plan', 'other']);
});

describe.each(['a repository', 'a plain folder'])('in %s, the user is told that undo may leave', (kind) => {
  test.each([
    ['a new repository', 'git init -q new', ['t']],
    ['a new large file', 'head -c 6000000 /dev/zero > new', ['t']],
    ['the end of a large file', 'rm photo', ['t']],
    ['a folder that was moved and made again', 'mv old kept; cp -r kept old', ['t']],
    ['nothing of small ones', 'rm small; echo > new; head -c 6000000 /dev/zero > grown', undefined],
    ['nothing that was moved and changed', 'mv small moved; echo more >> moved', undefined],
  ])('%s', async (_, command, told) => {
    const run = (line: string) => execFileSync('sh', ['-ec', line], { cwd: folder });
    if (kind === 'a repository') run('git init -q');
    run('mkdir old; echo > old/a; echo text > small; echo > grown; head -c 6000000 /dev/zero > photo; git init -q lib');
    const session = await afterAnother(() => run(command));
    const { partly, lost } = session.records;
    expect(partly ?? lost?.map(({ turn }) => turn)).toEqual(told);
  });
});

test('a command has deleted for good what Git ignored, but for what tools make again', async () => {
  const run = (line: string) => execFileSync('sh', ['-ec', line], { cwd: folder });
  run('git init -q; printf "keys\nnode_modules" > .gitignore; mkdir node_modules keys; touch keys/a node_modules/a');
  const session = await afterAnother(() => run('rm -r node_modules keys'));
  expect(session.records.lost).toEqual([{ turn: 't', path: file('keys') }]);
});

test.each([
  ['git clean -fdxq', '.env .env.local'],
  ['mv .env.local .env', '.env .env.local'],
  ['rm .env; mv .env.local .env.old', '.env .env.local'],
  ['sed -i s/one/ONE/ .env; chmod 644 .env', '.env .env.local'],
  ['cp .env .env.new; echo more >> .env.local', '.env .env.local .env.new'],
])('secrets that Git ignores are private again after “%s”, and shown and kept nowhere', async (command, left) => {
  const run = (line: string) => execFileSync('sh', ['-ec', line], { cwd: folder });
  run('git init -q; echo ".env*" > .git/info/exclude; umask 077; echo one > .env; echo two > .env.local');
  const session = openSession('ses_a');
  const end = await runCommand(session);
  run(command);
  expect(await end()).toEqual([]);
  expect(await changesAsDiffs(storeOf(session), folder, session.changes)).toEqual([]);
  expect(await readdir(join(cache, 'checkpoints'), { recursive: true })).not.toContainEqual(
    expect.stringMatching('settings-'),
  );
  await undo(session);
  expect((await readdir(folder)).filter((name) => name !== '.git').join(' ')).toBe(left);
  expect([await read('.env'), (await stat(file('.env'))).mode & 0o777]).toEqual(['one\n', 0o600]);
  // Another message has ended redo.
  session.changes.length = 0;
  await (await runCommand(session))();
  expect(await readdir(storeOf(session)).catch(() => [])).toEqual([]);
});

test('what the user saves in Varnok while a command runs is not the command’s, also behind a link', async () => {
  await writeFile(file('a.txt'), 'one\n\ntwo\n');
  const project = join(await testFolder(), 'project');
  await symlink(folder, project);
  const session = openSession('ses_a');
  const end = await runCommand(session);
  for (const text of ['ONE\n\ntwo\n', 'ONE!\n\ntwo\n']) {
    await userSaves(cache, join(project, 'a.txt'), text);
    await writeFile(file('a.txt'), text);
  }
  await userSaves(cache, join(project, 'mine.txt'), 'mine');
  await writeFile(file('mine.txt'), 'mine');
  execFileSync('sed', ['-i', 's/two/TWO/', file('a.txt')]);
  expect(await end()).toEqual(['a.txt']);
  await undo(session);
  expect([await read('a.txt'), await read('mine.txt')]).toEqual(['ONE!\n\ntwo\n', 'mine']);
});

test.each([
  ['once both run', []],
  ['before and after the second began', ['ONE!\n\ntwo\n']],
])('what the user saves in Varnok is no part of two commands that overlap: %s', async (_, early) => {
  const [session, other] = [openSession('ses_a'), openSession('ses_b')];
  const save = async (text: string) => {
    await userSaves(cache, file('a.txt'), text);
    await writeFile(file('a.txt'), text);
  };
  await writeFile(file('a.txt'), 'one\n\ntwo\n');
  const end = await runCommand(session);
  await writeFile(file('a.txt'), 'ONE\n\ntwo\n');
  for (const text of early) await save(text);
  const endOther = await runCommand(other);
  await save('ONE!\n\ntwo, mine\n');
  expect([await end(), await endOther()]).toEqual([['a.txt'], []]);
});

test('what the user saved in Varnok before a second command began stays when that one is undone', async () => {
  const [session, other] = [openSession('ses_a'), openSession('ses_b')];
  const end = await runCommand(session);
  await writeFile(file('a.txt'), 'one\n\ntwo\n\nthree\n');
  await userSaves(cache, file('a.txt'), 'mine\n\ntwo\n\nthree\n');
  await writeFile(file('a.txt'), 'mine\n\ntwo\n\nthree\n');
  const endOther = await runCommand(other);
  await end();
  await writeFile(file('a.txt'), 'mine\n\ntwo\n\nTHREE\n');
  await endOther();
  await undo(other);
  expect(await read('a.txt')).toBe('mine\n\ntwo\n\nthree\n');
});

test.each(['a repository', 'a plain folder'])(
  'in %s, a save that a command falls into leaves nothing behind',
  async (kind) => {
    if (kind === 'a repository') execFileSync('git', ['init', '-q', folder]);
    const session = openSession('ses_a');
    let end = async (): Promise<string[]> => [];
    const mayReplace = async () => {
      end = await runCommand(session);
      await userSaves(cache, file('a.txt'), 'mine');
      return true;
    };
    await writeFileAtomically(file('a.txt'), 'mine', { usersFile: true, mayReplace });
    expect(await end()).toEqual([]);
    await undo(session);
    expect((await readdir(folder)).filter((name) => name !== '.git')).toEqual(['a.txt']);
    expect(session.records.partly).toBe(undefined);
  },
);

test('what a command changed where it ran, outside of the project, is taken back too', async () => {
  const session = openSession('ses_a');
  const outside = await testFolder();
  execFileSync('git', ['init', '-q', 'lib'], { cwd: outside });
  const others = [join(outside, 'a.txt'), join(outside, 'lib/a.txt')];
  for (const path of others) await writeFile(path, 'old');
  const end = await runCommand(session, outside);
  for (const path of [...others, file('b.txt')]) await writeFile(path, 'new');
  expect(await end()).toEqual(['b.txt', ...others]);
  await undo(session);
  expect(await readdir(folder)).toEqual([]);
  for (const path of others) expect(await readFile(path, 'utf8')).toBe('old');
});

test('what the user did after a kill in the middle of a command is no part of it', async () => {
  const [session, other] = [openSession('ses_a'), openSession('ses_b')];
  await writeFile(file('a.txt'), 'old');
  await writeFile(file('b.txt'), 'old');
  await writeFile(file('c.txt'), 'old');
  await runCommand(session);
  await userSaves(cache, file('c.txt'), 'typed');
  await writeFile(file('c.txt'), 'typed');
  await writeFile(file('a.txt'), 'new');
  await runCommand(other);
  await writeFile(file('a.txt'), 'newer');
  const signs = join(cache, 'running');
  const killed = new Date((await stat(file('a.txt'))).ctimeMs + 50 - 10_000);
  for (const sign of await readdir(signs)) await utimes(join(signs, sign), killed, killed);
  await wait(100);
  await writeFile(file('b.txt'), 'mine');
  const again = new Map([session, other].map(({ id, records }) => [id, Object.assign(openSession(id), { records })]));
  const interrupted = await openInterrupted(cache, async (id) => {
    const opened = again.get(id) ?? expect.fail(`${id} had no command`);
    settleCommands({ session: opened, store: storeOf(opened), cache });
    return opened;
  });
  await Promise.all(interrupted.map(commandsEnded));
  // What the user wrote is left out, and perhaps more.
  expect(again.get('ses_a')?.records.partly).toEqual(['t']);
  for (const each of again.values()) await undo(each);
  expect([await read('a.txt'), await read('b.txt'), await read('c.txt')]).toEqual(['old', 'mine', 'typed']);
  expect(await readdir(signs)).toEqual([]);
});
