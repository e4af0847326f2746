/*
 * Tests what the desktop side remembers of the core's answers and when it forgets them. The core
 * is a mock that looks up each method in `answers`, often a list from which every call takes the
 * next item, so the value that comes back also shows how many calls were made.
 */
import { expect, test, vi } from 'vitest';
import { createAccount } from './account';

function setUp(answers: Record<string, () => unknown>, fixedToken?: string) {
  // A method without an entry answers undefined, which reads as not signed in.
  const call = vi.fn(async (method: string) => answers[method]?.());
  const openBrowser = vi.fn(async () => {});
  const changed = vi.fn();
  const accountOrigin = 'https://account.test';
  const account = createAccount({ core: { call }, accountOrigin, fixedToken, openBrowser, changed, known: () => {} });
  const asked = () => call.mock.calls.filter(([method]) => method === 'account.token').length;
  return { account, openBrowser, changed, asked };
}

test('the token is asked for once, also when there is none, and again after the account changed', async () => {
  let token: string | null = null;
  const { account, asked, changed } = setUp({ 'account.token': () => ({ token }) });
  // Null is a remembered answer too; only undefined makes the account ask again.
  expect([await account.currentToken(), await account.currentToken(), asked()]).toEqual([null, null, 1]);
  token = 'new';
  // Waiting drops the remembered token. It ends without a sign-in here, so `changed` is first
  // called by `accountChanged` below.
  await account.wait();
  expect([await account.currentToken(), asked()]).toEqual(['new', 2]);
  account.accountChanged();
  expect(changed).toHaveBeenCalledOnce();
  await account.currentToken();
  expect(asked()).toBe(3);
});

test('a status that was asked for ahead answers once, and not after the account changed', async () => {
  const user = { id: 'u1', email: '', name: '', image: null };
  const answers = [{ signedIn: true, user }, { signedIn: false }, { signedIn: true, user }, { signedIn: false }];
  const { account } = setUp({ 'account.status': () => answers.shift() });
  account.prepareStatus();
  // The first call uses up the prepared answer, the second asks the core and gets the next item.
  expect([(await account.status()).signedIn, (await account.status()).signedIn]).toEqual([true, false]);
  account.prepareStatus();
  // The third item, already on its way, is dropped; `status` has to ask anew and gets the fourth.
  account.accountChanged();
  expect((await account.status()).signedIn).toBe(false);
});

test('every page hears of a sign-in, also one that did not wait for it', async () => {
  const answers = [{ signedIn: false }, { signedIn: true }];
  const { account, changed } = setUp({ 'account.loginWait': () => answers.shift() });
  await account.wait();
  expect(changed).not.toHaveBeenCalled();
  await account.wait();
  expect(changed).toHaveBeenCalledOnce();
});

test('a failed request for the token is not remembered', async () => {
  const answers = [() => Promise.reject(new Error('busy')), () => ({ token: 'a' })];
  const { account } = setUp({ 'account.token': () => answers.shift()?.() });
  expect([await account.currentToken(), await account.currentToken()]).toEqual([null, 'a']);
});

test('an answer from before a sign-out is thrown away', async () => {
  let answerOld: (value: unknown) => void = () => {};
  const old = new Promise((resolve) => {
    answerOld = resolve;
  });
  const answers = [old, { token: null }];
  const { account } = setUp({ 'account.token': () => answers.shift() });
  // Asked at age 0 and still open when the sign-out raises the age to 1. The late answer no longer
  // fits, so the call asks again and gets null.
  const early = account.currentToken();
  await account.logout();
  answerOld({ token: 'signed out' });
  expect([await early, await account.currentToken()]).toEqual([null, null]);
});

// A host that merely begins with the right name, the wrong scheme, a relative address and none at
// all: the whole origin has to match.
test.each(['https://account.test.evil.example/device', 'http://account.test/device', 'device', undefined])(
  'a sign-in page at %s is not opened',
  async (url) => {
    const starts: unknown[] = [{ url: 'https://account.test/device?user_code=A', userCode: 'A' }, { url }];
    const { account, openBrowser } = setUp({ 'account.loginStart': () => starts.shift() });
    expect(await account.login()).toEqual({ userCode: 'A' });
    await expect(account.login()).rejects.toThrow('Unexpected sign-in address');
    // The refused address did not replace the first one, so that is opened again.
    await account.reopen();
    expect(openBrowser.mock.calls).toEqual([
      ['https://account.test/device?user_code=A'],
      ['https://account.test/device?user_code=A'],
    ]);
  },
);

test('a development token goes before the account', async () => {
  const { account, asked } = setUp({}, 'fixed');
  expect([await account.currentToken(), asked()]).toEqual(['fixed', 0]);
});
