import { execFileSync } from 'node:child_process';
import { mkdir, readdir, rename, rm, symlink, writeFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { testFolder } from '@varnok/common/test-folder';
import { expect, test, vi } from 'vitest';
import { hashOf } from './file-content';
import { forgetOldCopies, rememberFolder } from './folder-memory';

/** Root, as whom tests may run, can read whatever its mode says. */
const unreadable = new Set<unknown>();
/** Where capitals don't count, a file answers to other names too. */
const otherNames = new Map<unknown, string>();
vi.mock('node:fs/promises', async (load) => {
  const files = await load<typeof import('node:fs/promises')>();
  const guarded = <Values extends unknown[], Answer>(work: (...values: Values) => Promise<Answer>) => {
    return async (...values: Values) => {
      if (unreadable.has(values[0])) throw Object.assign(new Error('Permission denied'), { code: 'EACCES' });
      return work(...values);
    };
  };
  const lstat = (path: string) => files.lstat(otherNames.get(path) ?? path);
  return { ...files, lstat, open: guarded(files.open), readFile: guarded(files.readFile) };
});

test('a command that begins while old copies are removed can be undone all the same', async () => {
  const [cache, folder] = [await testFolder(), await testFolder()];
  execFileSync('git', ['init', '-q'], { cwd: folder });
  const names = Array.from({ length: 300 }, (_, number) => `${number}.txt`);
  for (const name of names) await writeFile(join(folder, name), name);
  await rememberFolder(cache, folder);
  const now = Date.now();
  vi.spyOn(Date, 'now').mockReturnValueOnce(now + 30 * 24 * 3600_000);
  const forgotten = forgetOldCopies(cache).catch(() => {});
  const compare = await rememberFolder(cache, folder);
  await forgotten;
  await writeFile(join(folder, '7.txt'), 'changed');
  const changed = await compare?.();
  expect(changed?.map(({ path, before }) => [path, before?.content.toString()])).toEqual([
    [join(folder, '7.txt'), '7.txt'],
  ]);
});

test.each([
  ['checkout -q -b topic', ['a.txt']],
  ['checkout -q --detach', ['a.txt']],
  ['checkout -q other', undefined],
  ['merge -q other', ['a.txt']],
  ['reset -q --hard other', ['a.txt', 'b.txt']],
  ['merge -q other; reset -q --hard ORIG_HEAD', ['a.txt']],
  ['checkout -q side; merge -q other; checkout -q main-line', ['a.txt']],
])('what a command changes beside “git %s”', async (commands, changed) => {
  const [cache, folder] = [await testFolder(), await testFolder()];
  const git = (line: string) =>
    execFileSync('git', ['-c', 'user.name=A', '-c', 'user.email=a@b', ...line.split(' ')], { cwd: folder });
  git('init -q');
  await writeFile(join(folder, 'a.txt'), 'old');
  git('add .');
  git('commit -q -m first');
  for (const name of ['main-line', 'side']) git(`branch ${name}`);
  git('checkout -q -b other');
  git('rm -q a.txt');
  await writeFile(join(folder, 'b.txt'), 'of others');
  git('add .');
  git('commit -q -m second');
  git('checkout -q main-line');
  const compare = await rememberFolder(cache, folder);
  for (const command of commands.split('; ')) git(command);
  await writeFile(join(folder, 'a.txt'), 'new');
  git('add .');
  git('commit -q -m third');
  const found = await compare?.();
  expect(found?.map(({ path }) => basename(path))).toEqual(changed);
  // As it was before, unless others have deleted it.
  const old = commands === 'merge -q other' ? undefined : 'old';
  for (const { path, before } of found ?? []) {
    if (basename(path) === 'a.txt') expect(before?.content.toString()).toBe(old);
  }
});

test.each(['uncommitted', 'committed'])('a rebase beside %s work of the user is not the command’s', async (kind) => {
  const [cache, folder] = [await testFolder(), await testFolder()];
  const git = (line: string) =>
    execFileSync('git', ['-c', 'user.name=A', '-c', 'user.email=a@b', ...line.split(' ')], { cwd: folder });
  const write = (...lines: string[]) => writeFile(join(folder, 'a.txt'), `${lines.join('\n\n')}\n`);
  git('init -q');
  await write('a', 'b', 'c');
  git('add .');
  git('commit -q -m first');
  git('checkout -q -b other');
  await write('a', 'b', 'of others');
  git('commit -q -a -m second');
  git('checkout -q -');
  await write('mine', 'b', 'c');
  if (kind === 'committed') git('commit -q -a -m third');
  const compare = await rememberFolder(cache, folder);
  git('rebase -q --autostash other');
  await write('mine', 'new', 'of others');
  expect((await compare?.())?.map(({ before }) => before?.content.toString())).toEqual(['mine\n\nb\n\nof others\n']);
});

test.each([
  ['a merge', 'merge -q other', []],
  ['a merge in a repository that converts line ends', 'merge -q other', [], 'true'],
  ['a stash', 'stash pop -q', []],
  ['a merge that has come to a halt', 'merge -q --no-commit --no-ff other', undefined],
])('nothing that %s brings is the command’s', async (_, command, expected, autocrlf = 'false') => {
  const [cache, folder] = [await testFolder(), await testFolder()];
  const git = (line: string) =>
    execFileSync('git', ['-c', 'user.name=A', '-c', 'user.email=a@b', ...line.split(' ')], { cwd: folder });
  const write = (name: string, text: string) => writeFile(join(folder, name), text);
  git('init -q');
  git(`config core.autocrlf ${autocrlf}`);
  for (const name of ['changed', 'deleted', 'mine']) await write(name, 'old\r\n');
  git('add .');
  git('commit -q -m first');
  git('checkout -q -b other');
  await write('changed', 'of others\r\n');
  await write('new', 'of others\r\n');
  git('rm -q deleted');
  git('add .');
  git('commit -q -m second');
  git('checkout -q -');
  await write('mine', 'mine\r\n');
  await write('mine too', 'mine\r\n');
  git('stash -q -u');
  const compare = await rememberFolder(cache, folder);
  git(command);
  expect(await compare?.()).toEqual(expected);
});

test('what a command changes in a file that is committed, though ignored, is its change too', async () => {
  const [cache, folder] = [await testFolder(), await testFolder()];
  const git = (...args: string[]) => execFileSync('git', args, { cwd: folder });
  git('init', '-q');
  await writeFile(join(folder, '.gitignore'), '*.log');
  for (const name of ['a.log', 'b.log']) await writeFile(join(folder, name), 'old', { mode: 0o600 });
  await rememberFolder(cache, folder);
  git('add', '-f', 'a.log');
  const compare = await rememberFolder(cache, folder);
  for (const name of ['a.log', 'b.log']) await writeFile(join(folder, name), 'old, and new');
  const before = { content: Buffer.from('old'), mode: 0o600 };
  expect(await compare?.()).toMatchObject([{ path: join(folder, 'a.log'), before }]);
});

test.each(['a plain folder', 'a repository'])(
  'a command in %s can be undone after the cache was emptied',
  async (kind) => {
    const [cache, folder] = [await testFolder(), await testFolder()];
    await writeFile(join(folder, 'a.txt'), 'old');
    if (kind === 'a repository') {
      // What is ignored, though committed, git takes only when it is told to.
      execFileSync('sh', ['-ec', 'git init -q; git add .; echo a.txt > .git/info/exclude'], { cwd: folder });
    }
    await rememberFolder(cache, folder);
    await rm(join(cache, 'checkpoints'), { recursive: true });
    const compare = await rememberFolder(cache, folder);
    await writeFile(join(folder, 'a.txt'), 'new');
    expect((await compare?.())?.map(({ before }) => before?.content.toString())).toEqual(['old']);
  },
);

test('a command may make a file unreadable; its other changes are kept', async () => {
  const [cache, folder] = [await testFolder(), await testFolder()];
  for (const name of ['a.txt', 'b.txt']) await writeFile(join(folder, name), 'old');
  const compare = await rememberFolder(cache, folder);
  unreadable.add(join(folder, 'a.txt'));
  await writeFile(join(folder, 'b.txt'), 'new');
  expect((await compare?.())?.map(({ path }) => basename(path))).toEqual(['b.txt']);
});

test('a file that still answers to its old name is not new, so undo must not remove it', async () => {
  const [cache, folder] = [await testFolder(), await testFolder()];
  const [old, now] = [join(folder, 'A.JPG'), join(folder, 'A.jpg')];
  await writeFile(old, 'picture');
  const compare = await rememberFolder(cache, folder);
  await rename(old, now);
  otherNames.set(old, now);
  const found = await compare?.();
  expect(found?.find(({ path }) => path === now)).toMatchObject({ before: undefined });
});

test('a command can be undone in a project opened through a link, and after a kill that left a lock', async () => {
  const [cache, folder, links] = [await testFolder(), await testFolder(), await testFolder()];
  execFileSync('git', ['init', '-q'], { cwd: folder });
  const project = join(links, 'project');
  await symlink(folder, project);
  await writeFile(join(folder, 'a.txt'), 'old', { mode: 0o600 });
  for (const text of ['new', 'newer']) {
    const compare = await rememberFolder(cache, project);
    await writeFile(join(folder, 'a.txt'), text);
    expect(await compare?.()).toMatchObject([{ path: join(folder, 'a.txt'), before: { mode: 0o600 } }]);
    const [store = ''] = await readdir(join(cache, 'checkpoints'));
    await writeFile(join(cache, 'checkpoints', store, 'index.lock'), '');
  }
});

test('a folder isn’t remembered without the files for which there is no room, and half of them doesn’t stay', async () => {
  const [cache, folder] = [await testFolder(), await testFolder()];
  await rememberFolder(cache, folder);
  const [store = ''] = await readdir(join(cache, 'checkpoints'));
  const copies = join(cache, 'checkpoints', store);
  await writeFile(join(folder, 'a.txt'), 'text');
  // Where something else stands the copy fails at its end.
  await mkdir(join(copies, hashOf(Buffer.from('text')), 'taken'), { recursive: true });
  await expect(rememberFolder(cache, folder)).rejects.toThrow();
  expect((await readdir(copies)).filter((name) => name.endsWith('.tmp'))).toEqual([]);
});
