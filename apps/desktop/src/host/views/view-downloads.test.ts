import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { keepAs } from './view-downloads';

test('a download takes a free name within its folder, whatever the site calls it', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'varnok-downloads-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  const [source, target] = [join(folder, 'source'), join(folder, 'target')];
  await mkdir(target);
  await writeFile(source, 'new');
  await writeFile(join(target, 'table.csv'), 'old');
  const long = 'ü'.repeat(300);
  for (const name of [
    'table.csv',
    'table.csv',
    '../../.profile',
    '..\\..\\start.bat',
    '..',
    `${long}.txt`,
    'tool-1.30_linux_x86_64_release',
    'tool-1.30_linux_x86_64_release',
    `${'版'.repeat(66)}.${'本'.repeat(19)}`,
    `a${'😀'.repeat(60)}`,
  ]) {
    await keepAs(source, target, name);
  }
  expect((await readdir(target)).sort()).toEqual([
    `a${'😀'.repeat(49)}`,
    'download',
    'profile',
    'start.bat',
    'table (1).csv',
    'table (2).csv',
    'table.csv',
    'tool-1.30_linux_x86_64_release',
    'tool-1.30_linux_x86_64_release (1)',
    `${'ü'.repeat(100)}.txt`,
    `${'版'.repeat(66)}.`,
  ]);
  expect(await readFile(join(target, 'table.csv'), 'utf8')).toBe('old');
});
