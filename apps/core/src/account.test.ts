import { mkdtemp, readdir, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createAccountMethods } from './account';
import type { AccountService, TokenAnswer, UserAnswer } from './device-sign-in';

const user = { id: 'u', email: 'ada@example.com', name: 'Ada', image: null };
const code = { deviceCode: 'd', userCode: 'ABCD-EFGH', url: 'http://127.0.0.1/device', lifeMs: 500, intervalMs: 5 };
const away = () => Promise.reject(new Error('away'));

async function setUp(service: Partial<AccountService> = {}) {
  const folder = await mkdtemp(join(tmpdir(), 'varnok-core-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  const full: AccountService = {
    requestCode: async () => code,
    requestToken: async () => ({ token: 't' }),
    readUser: async () => ({ user }),
    endSession: vi.fn(async () => {}),
    ...service,
  };
  const start = (origin = 'http://127.0.0.1:1') => {
    const methods = createAccountMethods({ service: full, origin, file: join(folder, 'account.json') });
    return async (name: string) => methods[`account.${name}`]?.();
  };
  const signIn = async (call: (name: string) => Promise<unknown>) => {
    await call('loginStart');
    return call('loginWait');
  };
  return { folder, service: full, start, signIn };
}

test('a sign-in goes through while the service comes and goes, and holds for the next start', async () => {
  const tokens: (() => Promise<TokenAnswer>)[] = [
    away,
    async () => ({ wait: 'pending' }),
    async () => ({ token: 't' }),
  ];
  const users: (() => Promise<UserAnswer>)[] = [away, async () => ({ user })];
  const { start, signIn } = await setUp({
    requestToken: () => tokens.shift()?.() ?? away(),
    readUser: () => users.shift()?.() ?? away(),
  });
  const first = start();
  expect(await first('status')).toEqual({ signedIn: false });
  expect(await signIn(first)).toEqual({ signedIn: true, user });
  // On another port, and not to be reached.
  const second = start('http://localhost:2');
  expect([await second('status'), await second('token')]).toEqual([{ signedIn: true, user }, { token: 't' }]);
  // The token is shown to nobody else.
  const elsewhere = start('https://example.com');
  expect([await elsewhere('status'), await elsewhere('token')]).toEqual([{ signedIn: false }, { token: null }]);
});

test('a refused session is reported as ended until the next sign-in, however often it is asked for', async () => {
  const answers: UserAnswer[] = [{ user }, { refused: 'ended' }, { refused: 'ended' }];
  const { start, signIn } = await setUp({ readUser: async () => answers.shift() ?? { user } });
  const call = start();
  await signIn(call);
  const ended = { signedIn: false, expired: true };
  expect(await Promise.all([call('status'), call('status')])).toEqual([ended, ended]);
  expect([await start()('status'), await call('token')]).toEqual([ended, { token: null }]);
  await signIn(call);
  expect(await call('status')).toEqual({ signedIn: true, user });
});

test('a service that is slow to confirm a session holds nobody up, and is heard later', async () => {
  const { service, start, signIn } = await setUp();
  const call = start();
  await signIn(call);
  let answer: (value: UserAnswer) => void = () => {};
  service.readUser = () =>
    new Promise((resolve) => {
      answer = resolve;
    });
  expect(await call('status')).toEqual({ signedIn: true, user });
  answer({ refused: 'ended' });
  await expect.poll(() => call('token')).toEqual({ token: null });
  expect(await call('status')).toEqual({ signedIn: false, expired: true });

  service.readUser = async () => ({ user });
  await signIn(call);
  service.readUser = () => new Promise(() => {});
  const asked = call('status');
  await call('logout');
  expect(await asked).toEqual({ signedIn: false });
});

test('signing out leaves no token on disk, also without a connection and during a question', async () => {
  let answer: (value: UserAnswer) => void = () => {};
  const { folder, service, start, signIn } = await setUp({ endSession: vi.fn(away) });
  const call = start();
  await signIn(call);
  expect(await readFile(join(folder, 'account.json'), 'utf8')).toContain('"t"');
  service.readUser = () =>
    new Promise((resolve) => {
      answer = resolve;
    });
  const asked = call('status');
  await call('logout');
  answer({ user: { ...user, name: 'Ada L.' } });
  expect(await asked).toEqual({ signedIn: false });
  expect(service.endSession).toHaveBeenCalledWith('t');
  expect([await readdir(folder), await call('token')]).toEqual([[], { token: null }]);
});

test.each([
  ['was denied', { requestToken: async () => ({ refused: 'Sign in was denied.' }) }, 'Sign in was denied.'],
  ['is never approved', { requestToken: async () => ({ wait: 'pending' as const }) }, 'The sign-in code has expired.'],
])('a code that %s ends the wait', async (_, service, message) => {
  const { start, signIn } = await setUp(service);
  await expect(signIn(start())).rejects.toThrow(message);
});

test('cancelling ends the wait at once; a new sign-in replaces the one before', async () => {
  const { start } = await setUp({ requestToken: async () => ({ wait: 'pending' }) });
  const call = start();
  await expect(call('loginWait')).rejects.toThrow('No sign-in');
  for (const end of ['loginCancel', 'loginStart']) {
    await call('loginStart');
    const waiting = expect(call('loginWait')).rejects.toThrow('cancelled');
    await call(end);
    await waiting;
  }
});
