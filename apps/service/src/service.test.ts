import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { createAuthClient } from 'better-auth/client';
import { afterEach, expect, test } from 'vitest';
import { startService, type TestService } from '../../../tests/support/service';
import type { ServiceOptions } from './service';

let service: TestService;
const start = async (options?: Partial<ServiceOptions>) => {
  service = await startService(options);
};
afterEach(() => service.close());

const HOUR = 3_600_000;
const PNG = Uint8Array.of(0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a, 1, 2, 3, 4);

const read = async (request: string, options?: Parameters<TestService['ask']>[1]) => {
  const response = await service.ask(request, options);
  return { status: response.status, ...(await response.json()) };
};
const newCode = () => read('POST /api/auth/device/code', { body: { client_id: 'test' } });
const tokenFor = (code: { device_code: string }) => read('POST /api/auth/device/token', { body: code });
/** Signs in on a further device. */
const signIn = async (values?: Record<string, string>): Promise<string> => {
  const code = await newCode();
  await service.approve(code.user_code, values);
  return (await tokenFor(code)).access_token;
};
const signInAsEva = () => service.signUp('eva@example.com');

test('a device gets its token once its code was approved, also over a restart and a lost answer', async () => {
  await start();
  const code = await newCode();
  expect(code.verification_uri_complete).toBe(`${service.origin}/device?user_code=${code.user_code}`);
  expect(await tokenFor(code)).toEqual({ status: 400, error: 'authorization_pending' });
  await service.goAway();
  await service.comeBack();
  expect(await service.approve(code.user_code, { email: ' ADA@example.com ' })).toBe('You’re signed in');
  service.loseAnswer('POST /api/auth/device/token');
  await expect(tokenFor(code)).rejects.toThrow();
  const { access_token: token } = await tokenFor(code);
  expect(await read('GET /api/auth/get-session', { token })).toMatchObject({ user: { email: 'ada@example.com' } });

  expect(await read('POST /api/auth/sign-out', { token, body: {} })).toEqual({ status: 200 });
  expect(await tokenFor(code)).toEqual({ status: 400, error: 'expired_token' });
  expect(await read('GET /api/auth/get-session', { token })).toMatchObject({ status: 401 });
});

test('a code that was denied, used or outlived opens nothing', async () => {
  let now = Date.now();
  await start({ now: () => now });
  const denied = await newCode();
  expect(await service.approve(denied.user_code, { decision: 'deny' })).toBe('Sign-in denied');
  expect(await service.approve(denied.user_code)).toBe('Sign-in denied');
  expect(await tokenFor(denied)).toEqual({ status: 400, error: 'access_denied' });
  const used = await newCode();
  await service.approve(used.user_code);
  expect(await service.approve(used.user_code, { decision: 'deny' })).toBe('Already approved');
  for (const jump of [HOUR, -2 * HOUR]) {
    const code = await newCode();
    now += jump;
    expect(await service.approve(code.user_code)).toBe('This code has expired');
    expect(await tokenFor(code)).toEqual({ status: 400, error: 'expired_token' });
  }
});

test('an unknown address makes an account at the first sign-in, later only when it is given twice', async () => {
  await start({ seed: undefined });
  const first = await newCode();
  expect(await service.approve(first.user_code, { password: 'short' })).toBe('Create your account');
  expect(await service.approve(first.user_code)).toBe('You’re signed in');
  const second = await newCode();
  const eva = { email: 'eva@example.com' };
  expect(await service.approve(second.user_code, eva)).toBe('Create a new account?');
  expect(await service.approve(second.user_code, { ...eva, new_email: 'eve@example.com' })).toBe(
    'Create a new account?',
  );
  expect(await service.approve(second.user_code, { ...eva, new_email: eva.email })).toBe('You’re signed in');
});

test('a new password signs out every other device and leaves the asking one signed in', async () => {
  await start();
  const token = await signIn();
  const unclaimed = await newCode();
  await service.approve(unclaimed.user_code);
  const change = (currentPassword: string) =>
    read('POST /api/auth/change-password', { body: { currentPassword, newPassword: 'battery staple' } });
  expect(await change('wrong')).toMatchObject({ status: 400, message: 'This password is not right. Try again.' });
  expect(await change(service.account.password)).toEqual({ status: true });
  expect(await read('GET /api/auth/get-session', { token })).toMatchObject({ status: 401 });
  expect(await tokenFor(unclaimed)).toMatchObject({ error: 'expired_token' });
  expect((await service.ask('GET /api/auth/get-session')).status).toBe(200);
  expect(await signIn()).toBeUndefined();
  expect(await signIn({ password: 'battery staple' })).toEqual(expect.any(String));
});

test('the device list asks for the password after a day, and giving it keeps the same session', async () => {
  let now = Date.now();
  await start({ now: () => now });
  const list = () => service.ask('GET /api/auth/list-sessions');
  const again = (password: string) =>
    service.ask('POST /api/auth/sign-in/email', { body: { email: service.account.email, password } });
  await signInAsEva();
  expect(await (await list()).json()).toHaveLength(1);
  // Also when the clock was set back, or the list would stay open until it has caught up.
  for (const jump of [25 * HOUR, -60 * HOUR]) {
    now += jump;
    const refused = await list();
    expect([refused.status, (await refused.json()).code]).toEqual([403, 'SESSION_NOT_FRESH']);
    expect((await again('wrong')).status).toBe(400);
    expect((await again(service.account.password)).status).toBe(200);
    expect((await list()).status).toBe(200);
  }
});

test('the auth client of the interface finds its operations', async () => {
  await start({ freshForMs: 0, sendMail: async () => {} });
  const headers = { authorization: `Bearer ${service.account.token}` };
  const client = createAuthClient({ baseURL: service.origin, fetchOptions: { headers } });
  const { email, password } = service.account;
  expect(await client.updateUser({ name: ' Ada L. ' })).toMatchObject({ error: null });
  expect((await client.getSession()).data?.user).toMatchObject({ email, name: 'Ada L.', image: null });
  expect(await client.changeEmail({ newEmail: 'a@new.example' })).toMatchObject({ error: null });
  expect((await client.listSessions()).error).toMatchObject({ code: 'SESSION_NOT_FRESH' });
  expect(await client.signIn.email({ email, password })).toMatchObject({ error: null });
  const change = { currentPassword: password, newPassword: 'short', revokeOtherSessions: true };
  expect((await client.changePassword(change)).error?.message).toBe('Choose a password with at least 8 characters.');
  expect(await client.revokeSession({ token: 'gone already' })).toMatchObject({ error: null });
});

test('messages of Code lower what is left of the week, and none is refused', async () => {
  await start({ weeklyRequests: 2 });
  for (const left of [50, 0, 0]) {
    expect((await service.ask('POST /api/quota/code')).status).toBe(200);
    expect(await read('GET /api/quota')).toMatchObject({ remaining: left });
  }
  const { days } = await read('GET /api/quota/activity?timeZone=UTC');
  expect(days.at(-1)).toMatchObject({ code: 3, chat: 0 });
});

test('nobody reaches what belongs to another account', async () => {
  await start();
  const token = await signInAsEva();
  const { session } = await read('GET /api/auth/get-session');
  await service.ask('POST /api/auth/revoke-session', { token, body: { token: session.token } });
  await service.ask('POST /api/account/avatar', { body: PNG });
  const { user } = await read('GET /api/auth/get-session');
  expect((await service.ask(`GET ${user.image}`)).status).toBe(200);
  expect((await service.ask(`GET ${user.image}`, { token })).status).toBe(404);
  expect((await service.ask('GET /api/quota', { token: 'made up' })).status).toBe(401);
  const foreign = await fetch(`${service.origin}/api/auth/device/code`, {
    method: 'POST',
    headers: { origin: 'https://evil.example' },
    body: '{}',
  });
  expect(foreign.status).toBe(403);
});

test('a photo is checked by its content and size, kept over a restart, and gets a new address each time', async () => {
  await start();
  const limit = 5 * 1024 * 1024;
  const upload = (body: Uint8Array<ArrayBuffer>) => read('POST /api/account/avatar', { body });
  const picture = new Uint8Array(limit);
  picture.set(PNG);
  const image = async () => (await read('GET /api/auth/get-session')).user.image;
  expect(await upload(picture)).toEqual({ status: 200 });
  const first = await image();
  expect(await upload(new Uint8Array(limit + 1))).toEqual({
    status: 413,
    error: 'Choose a profile photo up to 5 MiB.',
  });
  expect((await upload(new TextEncoder().encode('<svg/>'))).status).toBe(415);
  expect(await image()).toBe(first);
  await upload(PNG);
  expect(await image()).not.toBe(first);
  await service.goAway();
  await service.comeBack();
  const shown = await service.ask(`GET ${await image()}`);
  expect([shown.headers.get('content-type'), new Uint8Array(await shown.arrayBuffer())]).toEqual(['image/png', PNG]);
  await service.ask('DELETE /api/account/avatar');
  expect(await image()).toBeNull();
});

test('a body without length that never seems to end is refused with an answer', async () => {
  await start();
  const piece = new Uint8Array(1024 * 1024);
  let left = 40;
  const body = new ReadableStream({
    pull: (controller) => (left-- > 0 ? controller.enqueue(piece) : controller.close()),
  });
  const options = { method: 'POST', duplex: 'half', headers: { authorization: `Bearer ${service.account.token}` } };
  const response = await fetch(`${service.origin}/api/account/avatar`, { ...options, body } as RequestInit);
  expect([response.status, left]).toEqual([413, -1]);
  expect((await service.ask('POST /api/auth/update-user', { body: new TextEncoder().encode('{') })).status).toBe(400);
});

test('a deletion is finished after a kill, and its lost answer can be asked for', async () => {
  await start();
  const remove = (password: string) =>
    read('POST /api/account/delete', { body: { password, operation: 'a deletion' } });
  const state = () => read('GET /api/account/delete');
  expect(await state()).toEqual({ status: 200, state: null });
  expect(await remove('wrong')).toEqual({ status: 403, error: 'This password is not right. Try again.' });
  service.loseAnswer('POST /api/account/delete');
  await expect(remove(service.account.password)).rejects.toThrow();
  expect(await state()).toEqual({ status: 200, state: 'deleted' });
  expect(await remove(service.account.password)).toEqual({ status: 200 });
  expect(await read('GET /api/auth/get-session')).toMatchObject({ status: 401, code: 'ACCOUNT_DELETED' });

  await service.goAway();
  const file = join(service.folder, 'accounts.json');
  await writeFile(file, (await readFile(file, 'utf8')).replace('"done": true', '"done": false'));
  await service.comeBack();
  expect(await state()).toEqual({ status: 200, state: 'deleted' });
});

test('a new email address counts once both links were opened', async () => {
  const mails: { to: string; text: string }[] = [];
  await start({ sendMail: async (mail) => void mails.push(mail) });
  const change = (newEmail: string) => read('POST /api/auth/change-email', { body: { newEmail } });
  const open = async () => {
    const link = /http\S+/.exec(mails.at(-1)?.text ?? '')?.[0] ?? '';
    return /<h1>(.*)<\/h1>/.exec(await (await fetch(link)).text())?.[1];
  };
  await signInAsEva();
  expect(await change('eva@example.com')).toEqual(await change('ada@new.example'));
  expect(mails.map(({ to }) => to)).toEqual(['ada@example.com']);
  expect(await open()).toBe('Change approved');
  expect(mails.map(({ to }) => to)).toEqual(['ada@example.com', 'ada@new.example']);
  expect((await read('GET /api/auth/get-session')).user.email).toBe('ada@example.com');
  expect(await open()).toBe('Email address changed');
  expect(await open()).toBe('This link has expired');
  expect((await read('GET /api/auth/get-session')).user.email).toBe('ada@new.example');
});
