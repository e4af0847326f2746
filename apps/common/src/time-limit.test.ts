import { once } from 'node:events';
import { setTimeout as wait } from 'node:timers/promises';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { expect, test } from 'vitest';
import { withTimeLimit } from './time-limit';

test('a time limit comes even when memory was cleaned up before it', async () => {
  const limited = withTimeLimit(new AbortController().signal, 200);
  const raised = once(limited, 'abort');
  setFlagsFromString('--expose-gc');
  const collectGarbage: () => void = runInNewContext('gc');
  await wait(20);
  collectGarbage();
  await Promise.race([raised, wait(2000)]);
  expect(limited.reason).toMatchObject({ name: 'TimeoutError' });
});
