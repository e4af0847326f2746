/*
 * Tests the client against real child processes: each test writes a small Node script, makes it
 * executable and lets `CoreClient` start it as if it were the core. The scripts decide when and in
 * which order they answer, or whether they exit instead.
 */
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { testFolder } from '@varnok/common/test-folder';
import { expect, test } from 'vitest';
import { CoreClient, coreExecutable } from './core-client';

/** A core that runs `script` with a function `answer` and a listener for each request. */
async function startCore(script: string): Promise<CoreClient> {
  const file = join(await testFolder(), 'varnok-core');
  // The first line names the Node that runs the tests, so the file starts like a program without
  // any arguments.
  const frame = `#!${process.execPath}
const answer = (value) => console.log(JSON.stringify(value));
let on = () => {};
require('node:readline').createInterface({ input: process.stdin }).on('line', (line) => on(JSON.parse(line)));
${script}`;
  await writeFile(file, frame, { mode: 0o755 });
  return new CoreClient(file);
}

test('answers find their calls in any order, between lines that are none', async () => {
  // `push` returns the new length, so nothing is answered until the third call is in. Then come a
  // line that is not JSON, an id nobody used, and the answers from last to first.
  const core = await startCore(`
    const calls = [];
    on = (call) => {
      if (calls.push(call) < 3) return;
      console.log('ready to answer');
      answer({ id: 99, result: 'nobody asked' });
      answer({ id: 3 });
      answer({ id: 2, error: { message: 'The code has expired.' } });
      answer({ id: 1, result: calls });
    };`);
  const calls = ['account.status', 'account.loginWait', 'account.logout'].map((method) => core.call(method));
  // Call 3 was answered without a `result`, which still counts as success.
  expect(await Promise.allSettled(calls)).toMatchObject([
    { value: [{ jsonrpc: '2.0', id: 1, method: 'account.status', params: {} }, { id: 2 }, { id: 3 }] },
    { reason: { message: 'The code has expired.' } },
    { status: 'fulfilled', value: undefined },
  ]);
  await core.close();
});

test('a core that ends fails its calls, then and later', async () => {
  const core = await startCore('on = () => process.exit(1);');
  await expect(core.call('account.status')).rejects.toThrow('varnok-core exited');
  // Made after the exit: it has to fail too instead of waiting for an answer that cannot come.
  await expect(core.call('account.status')).rejects.toThrow('varnok-core exited');
});

test('a core that is missing', async () => {
  // The constructor does not throw; the failed start reaches the caller through the call.
  await expect(new CoreClient('/nowhere/varnok-core').call('account.status')).rejects.toThrow('ENOENT');
});

test('its place', () => {
  const app = { packaged: true, folder: '/opt/varnok', resources: '/opt/varnok/resources' };
  expect(coreExecutable(app, 'linux')).toBe('/opt/varnok/resources/bin/varnok-core');
  const development = { ...app, packaged: false, folder: '/src/dist' };
  expect(coreExecutable(development, 'linux')).toBe('/src/crates/varnok-core/target/release/varnok-core');
});
