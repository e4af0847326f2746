import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startWorker } from './worker-process';

test('a worker answers and ends; one that cannot start only ends', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'varnok-worker-'));
  const script = join(folder, 'worker.cjs');
  await writeFile(
    script,
    `process.on('message', (value) => process.send({ got: value, title: process.title }, () => process.exit(3)));`,
  );
  const run = async (file: string) => {
    const worker = startWorker('Varnok test', file);
    const events: unknown[] = [];
    worker.onMessage(({ message }) => events.push(message));
    const ended = new Promise<number>((resolve) => worker.onExit(({ code }) => resolve(code)));
    worker.post({ a: [1] });
    return [await ended, ...events];
  };
  expect(await run(script)).toEqual([3, { got: { a: [1] }, title: 'Varnok test' }]);
  expect(await run(join(folder, 'none.cjs'))).toEqual([1]);
  await rm(folder, { recursive: true });
});
