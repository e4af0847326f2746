import { setImmediate as turn } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { inGroups } from './in-groups';

test('never more than a group at once, and the results in order', async () => {
  let [open, most] = [0, 0];
  const results = await inGroups([1, 2, 3, 4, 5, 6, 7], 3, async (item) => {
    most = Math.max(most, ++open);
    await turn();
    open--;
    return item * 10;
  });
  expect(results).toEqual([10, 20, 30, 40, 50, 60, 70]);
  expect(most).toBe(3);
});
