import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { delimiter, join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { openAddress } from './open-outside';
import { testFolder } from './test-folder';

test('our own browser opens what the system fails to open, however long that takes', async () => {
  const folder = await testFolder();
  const program = async (path: string, script: string) => {
    await writeFile(path, `#!/bin/sh\n${script}\n`, { mode: 0o755 });
    return path;
  };
  const ours = await program(join(folder, 'ours'), 'for last; do :; done; echo "$last" >> "$0.log"');
  const opened = () => readFile(`${ours}.log`, 'utf8').catch(() => '');
  await mkdir(join(folder, 'bin'));
  vi.stubEnv('PATH', [join(folder, 'bin'), process.env.PATH].join(delimiter));

  await program(join(folder, 'bin/xdg-open'), 'exit 3');
  await openAddress('https://example.com/soon', ours, folder);
  await expect.poll(opened).toBe('https://example.com/soon\n');
  await expect(openAddress('tel:+491234', ours, folder)).rejects.toThrow('No application opens this');

  await program(join(folder, 'bin/xdg-open'), 'sleep 2.5; exit 3');
  await openAddress('https://example.com/late', ours, folder);
  await expect.poll(opened).toBe('https://example.com/soon\nhttps://example.com/late\n');
});
