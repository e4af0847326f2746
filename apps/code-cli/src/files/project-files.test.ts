import { execFileSync } from 'node:child_process';
import { mkdir, rename, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { testFolder } from '@varnok/common/test-folder';
import { expect, test } from 'vitest';
import { globPattern, namedFile, projectFiles, rankFiles } from './project-files';

test.each<[string, string[], string[]]>([
  ['*.ts', ['a.ts', 'src/deep/b.ts'], ['a.tsx', 'ts']],
  ['src/*.ts', ['src/a.ts'], ['src/deep/a.ts', 'a.ts']],
  ['src/**/*.{ts,tsx}', ['src/a.ts', 'src/x/y/b.tsx'], ['src/a.js', 'lib/src/a.ts']],
  ['./docs/**', ['docs/a', 'docs/b/c'], ['docs2/a']],
  ['file-[ab]?.txt', ['file-a1.txt'], ['file-c1.txt', 'file-a.txt']],
  ['a+b(1).txt', ['a+b(1).txt'], ['aab1.txt']],
])('the pattern %s', (pattern, yes, no) => {
  const matcher = globPattern(pattern);
  expect([...yes, ...no].filter((path) => matcher.test(path))).toEqual(yes);
});

test('the best file matches come first', () => {
  const files = [
    'ui/z.ts',
    'docs/composer-notes.md',
    'src/compose.ts',
    'src/composer.ts',
    'src/com/pose/r.ts',
    'README.md',
  ];
  expect(rankFiles(files, 'composer', 3)).toEqual(['src/composer.ts', 'docs/composer-notes.md', 'src/com/pose/r.ts']);
  expect(rankFiles(files, '', 3)).toEqual(['README.md', 'docs/composer-notes.md', 'src/compose.ts']);
  expect(rankFiles(files, 'xyz', 9)).toEqual([]);
  expect(rankFiles(['U\u0308ber.md'], 'üb', 9)).toEqual(['U\u0308ber.md']);
});

test.each([
  ['logs/day.log', 'logs/day.log'],
  [' ./logs/../logs/day.log ', 'logs/day.log'],
  ['logs', undefined],
  ['', undefined],
  ['../other.log', undefined],
])('the path %j names a file, also where the list leaves it out', async (words, named) => {
  const folder = join(await testFolder(), 'shop');
  await mkdir(join(folder, 'logs'), { recursive: true });
  for (const name of ['logs/day.log', '../other.log']) await writeFile(join(folder, name), '');
  expect(await namedFile(folder, words)).toBe(named);
});

test('a file that was renamed since the last commit is listed under its new name alone', async () => {
  const folder = await testFolder();
  await writeFile(join(folder, 'old.txt'), '');
  execFileSync('git', ['init', '-q'], { cwd: folder });
  execFileSync('git', ['add', '.'], { cwd: folder });
  await rename(join(folder, 'old.txt'), join(folder, 'new.txt'));
  expect(await projectFiles(folder)).toEqual(['new.txt']);
});

test('files of a repository inside another one are listed too', async () => {
  const folder = await testFolder();
  const inner = join(folder, 'vendor/lib');
  await mkdir(inner, { recursive: true });
  for (const each of [folder, inner]) execFileSync('git', ['init', '-q'], { cwd: each });
  await writeFile(join(inner, 'a.txt'), '');
  expect(await projectFiles(folder)).toEqual(['vendor/lib/a.txt']);
  const commit = ['-c', 'user.name=A', '-c', 'user.email=a@b', 'commit', '-q', '-m', 'one'];
  for (const args of [['add', '.'], commit]) execFileSync('git', args, { cwd: inner });
  execFileSync('git', ['-c', 'advice.addEmbeddedRepo=false', 'add', '.'], { cwd: folder });
  expect(await projectFiles(folder)).toEqual(['vendor/lib/a.txt']);
  // A damaged one is a folder like others.
  await rm(join(inner, '.git/HEAD'));
  expect(await projectFiles(folder)).toEqual(['vendor/lib/a.txt']);
});
