import { setTimeout as wait } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { createSerialQueue } from './serial-queue';

test('tasks of one key run in order, also after a failure; other keys do not wait', async () => {
  const queue = createSerialQueue();
  const seen: string[] = [];
  const slow = queue.run('a', async () => {
    await wait(20);
    seen.push('a1');
    throw new Error('a1 failed');
  });
  const next = queue.run('a', () => seen.push('a2'));
  const other = queue.run('b', () => seen.push('b1'));
  await expect(slow).rejects.toThrow('a1 failed');
  await Promise.all([next, other]);
  expect(seen).toEqual(['b1', 'a1', 'a2']);
  await queue.settled();
});
