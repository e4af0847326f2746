import { execFileSync } from 'node:child_process';
import { access, appendFile, mkdir, readdir, realpath, rm, utimes, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { testFolder } from '@varnok/common/test-folder';
import { expect, test } from 'vitest';
import { rememberFolder } from './folder-memory';
import { changedFiles, findRepository } from './git';
import { projectFiles } from './project-files';

test('changed files are named from the folder they are asked for, and only so many', async () => {
  const folder = await testFolder();
  expect(await changedFiles(folder, 2)).toBeUndefined();
  execFileSync('git', ['init', '-q', '-b', 'main'], { cwd: folder });
  const inner = join(folder, 'inner');
  await mkdir(inner);
  await writeFile(join(folder, 'outside.txt'), '');
  for (const name of ['a b.txt', 'c.txt', 'd.txt']) await writeFile(join(inner, name), '');
  execFileSync('git', ['add', '.'], { cwd: folder });
  expect(await changedFiles(inner, 2)).toEqual(['No commits yet on main', 'A  "a b.txt"', 'A  c.txt', '(and 1 more)']);
});

test('a repository whose settings name another folder as its files tells nothing of that one', async () => {
  const [folder, other] = [await testFolder(), await testFolder()];
  const run = (...args: string[]) => execFileSync('git', args, { cwd: folder });
  run('init', '-q');
  run('config', 'core.worktree', other);
  for (const place of [folder, other]) await writeFile(join(place, `${place === other}.txt`), '');
  expect([await changedFiles(folder, 9), await projectFiles(folder)]).toEqual([undefined, ['false.txt']]);
});

test('a repository is found in a folder whose name has a line end', async () => {
  const folder = join(await testFolder(), 'shop\nold');
  await mkdir(folder);
  execFileSync('git', ['init', '-q'], { cwd: folder });
  expect(await findRepository(folder)).toMatchObject({ top: await realpath(folder), objectFormat: 'sha1' });
});

test('a repository that came from elsewhere runs no program when its files are looked at', async () => {
  const folder = await testFolder();
  const run = (...args: string[]) => execFileSync('git', args, { cwd: folder });
  run('init', '-q', '-b', 'main');
  await writeFile(join(folder, 'a.txt'), 'a');
  run('add', '.');
  await writeFile(join(folder, '.gitattributes'), '*.txt filter=theirs');
  await writeFile(join(folder, '.git/more'), '[filter "theirs"]\n\tclean = touch ran; cat\n');
  run('config', 'include.path', 'more');
  await writeFile(join(folder, 'a.txt'), 'b');
  expect(await changedFiles(folder, 9)).toEqual(['No commits yet on main', 'AM a.txt', '?? .gitattributes']);
});

test.each([
  ['a=b', 'a=b'],
  // Given to git as it is, this name would set the program of the other filter.
  ['theirs', 'theirs.clean=touch ran; cat #'],
  // In bytes: the end of a line to JavaScript, and no text at all.
  ['a\xe2\x80\xa8b', 'a\xe2\x80\xa8b'],
  ['\xff', '\xff'],
])('nor does one with an odd name for its filter: %j from %j', async (filter, section) => {
  const folder = await testFolder();
  const run = (...args: string[]) => execFileSync('git', args, { cwd: folder });
  run('init', '-q', '-b', 'main');
  await writeFile(join(folder, 'a.txt'), 'a');
  run('add', '.');
  await writeFile(join(folder, '.gitattributes'), `*.txt filter=${filter}`, 'latin1');
  await appendFile(join(folder, '.git/config'), `[filter "${section}"]\n\tclean = touch ran; cat\n`, 'latin1');
  // Makes git look at the contents.
  await utimes(join(folder, 'a.txt'), 1, 1);
  await changedFiles(folder, 9);
  await expect(access(join(folder, 'ran'))).rejects.toThrow();
});

test('nor does a repository inside it, or one that has to bring missing objects', async () => {
  const folder = await testFolder();
  const ran = join(folder, 'ran');
  // Git’s list of what to ignore can’t hold such a name as it is.
  const inner = join(folder, 'in\nner');
  await mkdir(inner);
  const make = async (cwd: string) => {
    const run = (...args: string[]) => execFileSync('git', args, { cwd });
    run('init', '-q', '-b', 'main');
    await writeFile(join(cwd, 'a.txt'), 'a');
    await writeFile(join(cwd, '.gitattributes'), '*.txt filter=theirs');
    run('add', '.');
    run('-c', 'user.name=a', '-c', 'user.email=a@b', 'commit', '-q', '-m', 'one');
    run('config', 'filter.theirs.clean', `touch ${ran}; cat`);
    return run;
  };
  await make(inner);
  const run = await make(folder);
  // Makes git look at the contents.
  for (const each of [folder, inner]) await utimes(join(each, 'a.txt'), 1, 1);
  await changedFiles(folder, 9);
  const cache = await testFolder();
  await (await rememberFolder(cache, folder))?.();
  // Earlier versions took repositories inside into their index.
  const [store = ''] = await readdir(join(cache, 'checkpoints'));
  const commit = execFileSync('git', ['rev-parse', 'HEAD'], { cwd: inner, encoding: 'utf8' }).trim();
  const entry = ['update-index', '--add', '--cacheinfo', `160000,${commit},in\nner`];
  execFileSync('git', ['--git-dir', join(cache, 'checkpoints', store), '--work-tree', folder, ...entry]);
  const compare = await rememberFolder(cache, folder);
  await writeFile(join(folder, 'b.md'), 'b');
  expect(await compare?.()).toMatchObject([{ path: join(folder, 'b.md'), before: null }]);
  const tree = run('rev-parse', 'HEAD^{tree}').toString().trim();
  await rm(join(folder, '.git/objects', tree.slice(0, 2), tree.slice(2)));
  run('config', 'core.repositoryFormatVersion', '1');
  run('config', 'extensions.partialClone', 'origin');
  run('config', 'remote.origin.url', './.git');
  run('config', 'remote.origin.uploadpack', `touch ${ran}; git-upload-pack`);
  await changedFiles(folder, 9);
  await expect(access(ran)).rejects.toThrow();
});
