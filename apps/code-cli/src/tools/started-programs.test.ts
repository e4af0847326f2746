/*
 * Checks that the first signal goes out before `stopAllPrograms` first waits: the synchronous
 * shell call blocks the event loop, so no later step of it can run before the state is read.
 */
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { expect, test } from 'vitest';
import { newMark, programEnvironment, stopAllPrograms } from './started-programs';

test.runIf(process.platform === 'linux')('a server ends though the host is killed right behind its end', async () => {
  const server = spawn('sleep', ['60'], { env: programEnvironment(newMark()), detached: true });
  const gone = once(server, 'exit');
  await once(server, 'spawn');
  const ended = stopAllPrograms();
  // Nothing that the host still waits for happens meanwhile.
  const state = execFileSync('sh', ['-c', `sleep 0.3; ps -o stat= -p ${server.pid} || true`], { encoding: 'utf8' });
  // Z is a process that has ended but is not yet reaped; empty output means it is gone.
  expect(state).toMatch(/^Z|^$/);
  await Promise.all([gone, ended]);
});
