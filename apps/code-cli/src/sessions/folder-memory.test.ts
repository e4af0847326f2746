import { execFileSync } from 'node:child_process';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { testFolder } from '../shared/test-folder';
import { forgetOldCopies, rememberFolder } from './folder-memory';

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
