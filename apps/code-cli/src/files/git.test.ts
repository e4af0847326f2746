import { execFileSync } from 'node:child_process';
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { testFolder } from '@varnok/common/test-folder';
import { expect, test } from 'vitest';
import { changedFiles } from './git';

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
