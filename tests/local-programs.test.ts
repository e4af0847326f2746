import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdir, mkdtemp, readdir, rm, writeFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { type Browser, chromium } from 'playwright';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest';
import { chromiumPath } from '../scripts/chromium.js';
import { startService, type TestService } from './support/service';

const program = (name: string) => fileURLToPath(new URL(`../dist/programs/${name}.js`, import.meta.url));

let userData: string;
const children: ChildProcess[] = [];
beforeEach(async () => {
  userData = await mkdtemp(join(tmpdir(), 'varnok-programs-'));
});
afterEach(async () => {
  for (const child of children.splice(0)) child.kill('SIGKILL');
  await rm(userData, { recursive: true, force: true, maxRetries: 5 });
});

async function startProgram(): Promise<{ service: ChildProcess; origin: string }> {
  const seed = JSON.stringify({ email: 'ada@example.com', password: 'correct horse', token: 'seeded' });
  const service = spawn(process.execPath, [program('service')], {
    env: { ...process.env, VARNOK_USER_DATA: userData, VARNOK_SERVICE_SEED: seed },
    stdio: ['ignore', 'inherit', 'inherit', 'ipc'],
  });
  children.push(service);
  const [{ origin }] = await once(service, 'message');
  return { service, origin };
}

test('what the service has confirmed outlives a kill at any moment', async () => {
  const headers = { authorization: 'Bearer seeded' };
  let count = 0;
  let confirmed = 'ada';
  let sent = confirmed;
  for (let round = 0; round < 8; round++) {
    const { service, origin } = await startProgram();
    const session = await (await fetch(`${origin}/api/auth/get-session`, { headers })).json();
    // The change under way at the kill may have been stored or not.
    expect([confirmed, sent]).toContain(session.user.name);
    for (let next = 0; ; next++) {
      sent = String(++count);
      const body = JSON.stringify({ name: sent });
      const stored = await fetch(`${origin}/api/auth/update-user`, { method: 'POST', headers, body }).catch(() => {});
      if (!stored) break;
      confirmed = sent;
      // Each round stores a change, however slow the computer is.
      if (next === 0) void wait(15 * round).then(() => service.kill('SIGKILL'));
    }
  }
  expect(count).toBeGreaterThan(8);
  await startProgram();
  const left = (await readdir(join(userData, 'service'))).filter((name) => !name.startsWith('chats.db-'));
  expect(left.toSorted()).toEqual([
    'accounts.copy.json',
    'accounts.json',
    'chats.db',
    'files',
    'key',
    'port',
    'preview-port',
  ]);
});

test.each(['service', 'desktop', 'code'])('%s says in one sentence that its folder can’t be written', async (name) => {
  // Nobody may make anything there, the administrator included.
  const env = {
    ...process.env,
    VARNOK_USER_DATA: '/sys/varnok',
    VARNOK_CODE_HOME: '/sys/varnok',
    VARNOK_HEADLESS: '1',
  };
  const child = spawn(process.execPath, [program(name), 'desktop-host'], { env, stdio: ['pipe', 'ignore', 'pipe'] });
  children.push(child);
  let errors = '';
  child.stderr.setEncoding('utf8').on('data', (text: string) => {
    errors += text;
  });
  expect(await once(child, 'close')).toEqual([1, null]);
  expect(errors).toBe('Varnok has no permission for /sys. Change its permissions, then try again.\n');
});

test('one service a folder: a second one leaves it alone and takes its place when it ends', async () => {
  const first = await startProgram();
  const second = await startProgram();
  expect(second.origin).toBe(first.origin);
  first.service.disconnect();
  await once(first.service, 'exit');
  await once(second.service, 'message');
  const headers = { authorization: 'Bearer seeded' };
  expect((await fetch(`${first.origin}/api/quota`, { headers })).status).toBe(200);
});

test('no other program gets the ports of a service that starts again, and who asks meanwhile is answered', async () => {
  const module = new URL('../scripts/local-service.js', import.meta.url).href;
  const code = `import(${JSON.stringify(module)}).then(async ({ startLocalService }) => {
    const { variables, restart } = await startLocalService(${JSON.stringify(dirname(program('service')))});
    process.on('message', restart);
    process.send(variables);
  })`;
  const env = { ...process.env, VARNOK_USER_DATA: userData };
  const starter = spawn(process.execPath, ['-e', code], { env, stdio: ['ignore', 'inherit', 'inherit', 'ipc'] });
  children.push(starter);
  const [{ VARNOK_DESKTOP_API: service, VARNOK_PREVIEW_URL: preview }] = await once(starter, 'message');
  starter.send('restart');
  // Asked before it has ended, it may still answer itself.
  await wait(300);
  for (const { port } of [new URL(service), new URL(preview)]) {
    const other = createServer().listen(Number(port), '127.0.0.1');
    expect(await once(other, 'error')).toMatchObject([{ code: 'EADDRINUSE' }]);
  }
  const answers = await Promise.all([fetch(`${service}/api/quota`), fetch(preview)]);
  expect(answers.map(({ status }) => status)).toEqual([401, 200]);
});

test('a port that another program has taken meanwhile is given up for good', async () => {
  const other = createServer((_, response) => response.end('Hello')).listen(0, '127.0.0.1');
  await once(other, 'listening');
  const { port } = other.address() as AddressInfo;
  await mkdir(join(userData, 'service'));
  await writeFile(join(userData, 'service/port'), String(port));
  const { service, origin } = await startProgram();
  expect(origin).not.toContain(String(port));
  other.close();
  service.kill('SIGKILL');
  expect((await startProgram()).origin).toBe(origin);
});

test('the core speaks in lines, skips nonsense and ends with its input', async () => {
  const service = await startService();
  const core = spawn(process.execPath, [program('core')], {
    env: { ...process.env, ...service.env, VARNOK_USER_DATA: userData },
    stdio: ['pipe', 'pipe', 'inherit'],
  });
  children.push(core);
  let output = '';
  core.stdout.setEncoding('utf8').on('data', (text: string) => {
    output += text;
  });
  let id = 0;
  const call = async (method: string) => {
    const own = ++id;
    core.stdin.write(`what?\n${JSON.stringify({ jsonrpc: '2.0', id: own, method, params: {} })}\n`);
    const answer = () => output.split('\n').find((line) => line.includes(`"id":${own},`));
    await expect.poll(answer).toBeDefined();
    const { result, error } = JSON.parse(answer() ?? '');
    return error ? error.message : result;
  };

  expect(await call('account.status')).toEqual({ signedIn: false });
  const { url, userCode } = await call('account.loginStart');
  expect(url).toBe(`${service.origin}/device?user_code=${userCode}`);
  const signedIn = call('account.loginWait');
  expect(await call('account.nothing')).toBe('This request is not known.');
  await service.goAway();
  await service.comeBack();
  await service.approve(userCode);
  expect(await signedIn).toMatchObject({ signedIn: true, user: { email: 'ada@example.com' } });
  const { token } = await call('account.token');
  expect((await service.ask('GET /api/quota', { token })).status).toBe(200);
  core.stdin.end();
  expect(await once(core, 'exit')).toEqual([0, null]);
  await service.close();
});

let browser: Browser;
beforeAll(async () => {
  browser = await chromium.launch({ executablePath: chromiumPath() });
});
afterAll(() => browser.close());

test('the sign-in page works by keyboard alone, in the dark, with nothing from outside', async () => {
  const service: TestService = await startService();
  const code = async () => {
    const answer = await service.ask('POST /api/auth/device/code', { body: {} });
    return answer.json();
  };
  const page = await browser.newPage({ colorScheme: 'light' });
  const troubles: string[] = [];
  page.on('console', (message) => {
    if (!message.text().includes('status of 400')) troubles.push(message.text());
  });
  page.on('request', (request) => {
    if (!request.url().startsWith(service.origin)) troubles.push(request.url());
  });
  const heading = () => page.locator('h1').textContent();
  /** The browser gives the first field its focus only with the first picture it draws. */
  const openSignIn = async () => {
    await page.goto((await code()).verification_uri_complete);
    await page.locator('[autofocus]:focus').waitFor();
  };

  await openSignIn();
  expect(await page.evaluate(() => getComputedStyle(document.querySelector('h1') ?? document.body).color)).toBe(
    'rgb(235, 235, 235)',
  );
  const email = '"><b>ada</b>@example.com';
  await page.keyboard.type('ada@example.com');
  await page.keyboard.press('Tab');
  await page.keyboard.type('wrong');
  await page.keyboard.press('Enter');
  await page.getByRole('alert').waitFor();
  expect(await page.getByRole('alert').textContent()).toBe('This password is not right. Try again.');
  await page.keyboard.type('correct horse');
  await page.keyboard.press('Enter');
  await expect.poll(heading).toBe('You’re signed in');

  await openSignIn();
  for (const key of ['Tab', 'Tab', 'Tab', 'Enter']) await page.keyboard.press(key);
  await expect.poll(heading).toBe('Sign-in denied');
  expect(troubles).toEqual([]);

  // What was typed comes back as text.
  const body = new URLSearchParams({ user_code: (await code()).user_code, email, password: 'x' });
  const answer = await fetch(`${service.origin}/device`, { method: 'POST', body });
  expect(await answer.text()).not.toContain('<b>');
  await page.close();
  await service.close();
});
