/*
 * Runs real child processes from the Node.js binary under test, each with a short inline script,
 * and checks messages, back pressure and the ways a process can end. `start` collects the parsed
 * messages and turns `onEnd` into a promise.
 */
import { expect, test, vi } from 'vitest';
import { type JsonLinesOptions, startJsonLines } from './json-lines-process';

function start(script: string, options: Partial<JsonLinesOptions> = {}) {
  const messages: unknown[] = [];
  // Set as soon as the promise is created, so it is ready before the child can end.
  let finish: (failure?: Error) => void;
  const ended = new Promise<Error | undefined>((resolve) => {
    finish = resolve;
  });
  // The options are spread last, so a test can replace the command or any callback.
  const child = startJsonLines({
    command: process.execPath,
    args: ['-e', script],
    onMessage: (message) => messages.push(message),
    onEnd: (failure) => finish(failure),
    ...options,
  });
  return { child, messages, ended };
}

test('messages both ways, nonsense between them, then the end of the input', async () => {
  const echo = `console.log('starting'); process.stdin.on('data', (text) => process.stdout.write(text));`;
  const nonsense = vi.fn();
  const { child, messages, ended } = start(echo, { onNonsense: nonsense });
  child.send({ id: 1 });
  await expect.poll(() => messages).toEqual([{ id: 1 }]);
  expect(nonsense).toHaveBeenCalledWith('starting');
  await child.close();
  expect(await ended).toBeUndefined();
  // Sending after the end must do nothing, and above all not throw.
  child.send({ id: 2 });
});

test('a message that its reader can not take is left out', async () => {
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {});
  const taken: unknown[] = [];
  const onMessage = (message: unknown) => {
    // The error stays with this one message: it is logged once, and 2 still arrives.
    if (message === 1) throw new RangeError('Too deep');
    taken.push(message);
  };
  const { ended } = start('console.log(1); console.log(2)', { onMessage });
  await ended;
  expect([taken, logged.mock.calls.length]).toEqual([[2], 1]);
  logged.mockRestore();
});

test('a process has to wait while its reader is behind', async () => {
  const seen: number[] = [];
  // `push` returns the new length, so the first four looks say "behind" and the fifth, 5 < 5, lets
  // reading go on.
  const isBehind = () => seen.push(messages.length) < 5;
  const script = `for (let i = 0; i < 100_000; i++) console.log(i); setInterval(() => {}, 1000)`;
  const { child, messages } = start(script, { isBehind });
  await expect.poll(() => messages.length).toBe(100_000);
  // The first five looks saw the same count, so nothing was read while the reader was behind.
  expect(new Set(seen.slice(0, 5))).toEqual(new Set([seen[0]]));
  // The interval keeps the script alive, so it takes the kill, here with no time allowed, to end
  // it.
  await child.close(0);
});

test('a process that ignores the end of its input is killed', async () => {
  const { child, messages } = start(`console.log(1); setInterval(() => {}, 1000)`);
  await expect.poll(() => messages).toEqual([1]);
  await child.close(50);
});

test('a program that is missing', async () => {
  const { child, ended } = start('', { command: '/nowhere/program' });
  // Written before the failure to start is reported, so this must not throw either.
  child.send({ id: 1 });
  expect(await ended).toMatchObject({ code: 'ENOENT' });
  await child.close();
});
