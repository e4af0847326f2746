import { type Browser, chromium } from 'playwright';
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { chromiumPath } from '../scripts/chromium.js';
import { type Application, startApplication } from './support/application';
import { runningPrograms } from './support/running-programs';
import { startService, type TestService } from './support/service';

let browser: Browser;
let service: TestService;
let running: Application | undefined;
beforeAll(async () => {
  browser = await chromium.launch({ executablePath: chromiumPath() });
  service = await startService({ seed: undefined });
});
afterEach(async () => {
  await running?.close();
  running = undefined;
});
afterAll(async () => {
  await browser.close();
  await service.close();
});

/** Goes through the page that opens in the browser. */
async function approve(address: string, code: string): Promise<void> {
  const page = await browser.newPage();
  await page.goto(address);
  await expect.poll(() => page.getByLabel('Device code').inputValue()).toBe(code);
  await page.getByLabel('Email').fill('ada@example.com');
  await page.getByLabel('Password').fill('correct horse');
  await page.getByRole('button', { name: 'Approve' }).click();
  await page.getByRole('heading', { name: 'You’re signed in' }).waitFor();
  await page.close();
}

async function signIn({ page, openedAddresses }: Application): Promise<void> {
  await page.getByRole('button', { name: 'Continue in browser' }).click();
  const code = await page.getByLabel('Device code').inputValue();
  await approve((await openedAddresses()).at(-1) ?? '', code);
  await page.getByRole('button', { name: 'ada account' }).waitFor();
}

const codeHosts = () =>
  runningPrograms().filter(
    ({ parent, command }) => parent === running?.process.pid && command.includes('desktop-host'),
  );

test('the first e-mail and password make the account, the next start is signed in, signing out ends it', async () => {
  running = await startApplication({ env: service.env });
  await signIn(running);
  await running.close({ keep: true });

  running = await startApplication({ env: service.env, folder: running.folder });
  const { page } = running;
  // Its page asks for another host as soon as one has ended.
  await page.evaluate(() => history.pushState(null, '', '/code'));
  await page.getByRole('textbox', { name: 'Message Varnok Code' }).waitFor();
  expect(codeHosts()).toHaveLength(1);
  await page.getByRole('button', { name: 'ada account' }).click();
  await page.getByRole('button', { name: 'Sign out' }).click();
  await page.getByRole('heading', { name: 'Sign in to Varnok' }).waitFor();
  // No agent goes on where nobody could stop it.
  await expect.poll(codeHosts).toEqual([]);
  await expect.poll(() => page.getByRole('status').textContent()).toBe('');
  await signIn(running);
});

test.each([
  ['signs out in the list of devices', 'View devices', 'Sign out'],
  ['deletes the account', 'Delete account', 'Permanently delete account'],
])('no agent goes on for who %s', async (_, opens, ends) => {
  running = await startApplication({ env: service.env });
  const { page } = running;
  await signIn(running);
  await page.evaluate(() => window.varnokDesktop.code.call('conversations.list'));
  expect(codeHosts()).toHaveLength(1);
  await page.evaluate(() => history.pushState(null, '', '/settings/account'));
  await page.getByRole('button', { name: opens }).click();
  const password = page.getByLabel('Confirm with your current password');
  if (ends !== 'Sign out') await password.fill('correct horse');
  await page.getByRole('button', { name: ends, exact: true }).click();
  await page.getByRole('heading', { name: 'Sign in to Varnok' }).waitFor();
  await expect.poll(codeHosts).toEqual([]);
});

test('a session that was ended elsewhere leads back to the sign-in', async () => {
  running = await startApplication({ env: service.env });
  const { page } = running;
  await signIn(running);
  const { session } = await page.evaluate(async () => (await fetch('/api/auth/get-session')).json());
  // Several answers come at once, as when a screen is loading.
  await page.evaluate(async (token) => {
    await fetch('/api/auth/revoke-session', { method: 'POST', body: JSON.stringify({ token }) });
    await Promise.all(['quota', 'chat/models', 'quota'].map((name) => fetch(`/api/${name}`)));
  }, session.token);
  await page.getByText('Your session ended. Sign in again.').waitFor();
});

test('a deletion whose answer was lost is found out through the window', async () => {
  running = await startApplication({ env: service.env });
  const { page } = running;
  await signIn(running);
  service.loseAnswer('POST /api/account/delete');
  const answers = await page.evaluate(async () => {
    const operation = crypto.randomUUID();
    const body = JSON.stringify({ password: 'correct horse', operation });
    const first = await fetch('/api/account/delete', { method: 'POST', body });
    const state = await fetch('/api/account/delete', { headers: { 'x-deletion-operation': operation } });
    return [first.status, await state.json(), await window.varnokDesktop.account.status()];
  });
  expect(answers).toEqual([503, { state: 'deleted' }, { signedIn: false }]);
});
