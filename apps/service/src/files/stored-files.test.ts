import { mkdtemp, readdir, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { openStoredFiles } from './stored-files';

test('what is still being made of a file that was removed goes too', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'varnok-files-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const files = await openStoredFiles(folder);
  await files.write('lease', 'The rent is 900');
  await files.remove(['lease']);
  await files.write('lease', 'The rent is 900', 'telling');
  expect(await readdir(folder)).toEqual([]);
});
