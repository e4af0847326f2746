import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { readHandOver, takeLock } from './single-instance';

let folder = '';
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'varnok-lock-'));
});
afterEach(() => rm(folder, { recursive: true, force: true }));

test('of many starts at once one gets the lock and the arguments of all others', async () => {
  const arrived = vi.fn((_argv: readonly string[]) => true);
  const starts = Array.from({ length: 8 }, (_, index) => takeLock(folder, [`start ${index}`], arrived));
  const locks = (await Promise.all(starts)).flatMap((lock, index) => (lock ? [{ lock, index }] : []));
  expect(locks).toHaveLength(1);
  const others = [0, 1, 2, 3, 4, 5, 6, 7].filter((index) => index !== locks[0]?.index);
  expect(arrived.mock.calls.map(([argv]) => argv[0]).sort()).toEqual(others.map((index) => `start ${index}`));
  locks[0]?.lock.release();
});

test('a released lock is free, whatever its holder left behind; other folders have their own', async () => {
  await writeFile(join(folder, 'instance-key'), 'old');
  const first = await takeLock(folder, [], () => true);
  const elsewhere = await takeLock(join(folder, 'other'), [], () => true);
  expect([first, elsewhere]).not.toContain(undefined);
  first?.release();
  elsewhere?.release();
  const second = await takeLock(folder, [], () => true);
  expect(second).toBeDefined();
  second?.release();
});

test.each([
  ['{"key":"k","argv":["a",1]}', ['a', '1']],
  ['{"key":"other","argv":["a"]}', undefined],
  ['{"argv":["a"]}', undefined],
  ['{"key":"k"}', undefined],
  ['not JSON', undefined],
])('arguments count with the key only: %s', (text, argv) => {
  expect(readHandOver(text, 'k')).toEqual(argv);
});
