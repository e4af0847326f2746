import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { Page } from 'playwright';
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { type Application, startApplication } from './support/application';
import { startMcpServer } from './support/mcp-server';
import { startService, type TestService } from './support/service';

let service: TestService;
let running: Application | undefined;
beforeAll(async () => {
  service = await startService();
});
afterEach(async () => {
  await running?.close();
  running = undefined;
});
afterAll(() => service.close());

/** Opens a settings page as a link of the system would. */
async function open(application: Application, title: string): Promise<Page> {
  const { page } = application;
  await page.locator('#root > *').first().waitFor();
  if (!(await page.getByRole('region', { name: 'Settings' }).isVisible())) {
    await page.evaluate(() => history.pushState(null, '', '/settings/general'));
  }
  await page.getByRole('navigation', { name: 'Settings sections' }).getByRole('button', { name: title }).click();
  await page.getByRole('heading', { level: 1, name: title }).waitFor();
  return page;
}

const toggle = (page: Page, name: string) => page.getByRole('switch', { name, exact: true });

test('what was set is still set after a restart, in the shell, in Code and in the interface', async () => {
  running = await startApplication({ service });
  let page = await open(running, 'Notifications');
  await toggle(page, 'Sound').click();
  await page.locator('[aria-label=Sound][aria-checked=true]').waitFor();
  await open(running, 'Appearance');
  await page.getByRole('button', { name: 'Normandy coast' }).click();
  await page.getByRole('radio', { name: 'Dark' }).click();
  await open(running, 'Code');
  await page.getByLabel('Permissions', { exact: true }).selectOption('Custom');
  await page.getByRole('radiogroup', { name: 'Run commands' }).getByText('Deny').click();
  await page.getByRole('radio', { name: 'Power' }).click();
  await open(running, 'Advanced');
  await toggle(page, 'Automatic compaction').click();
  await page.waitForFunction(async () => {
    const stored = await window.varnokDesktop.code.call('settings.read');
    return JSON.stringify(stored).includes('"compaction":false');
  });
  await running.close({ keep: true });

  running = await startApplication({ service, folder: running.folder });
  page = await open(running, 'Notifications');
  await expect.poll(() => toggle(page, 'Sound').getAttribute('aria-checked')).toBe('true');
  await open(running, 'Appearance');
  const chosen = await page.locator('[aria-pressed=true]').getAttribute('aria-label');
  expect([chosen, await page.locator('html').getAttribute('data-varnok-theme')]).toEqual(['Normandy coast', 'dark']);
  await open(running, 'Code');
  await expect
    .poll(() => page.getByRole('radio', { checked: true }).allTextContents())
    .toEqual(['Ask', 'Deny', 'Ask', 'Power']);
  await open(running, 'Advanced');
  await expect.poll(() => toggle(page, 'Automatic compaction').getAttribute('aria-checked')).toBe('false');
});

test('instructions that were not saved are asked about, and saved ones reach Code', async () => {
  running = await startApplication({ service });
  const page = await open(running, 'Instructions');
  const field = page.getByRole('textbox', { name: 'Instructions for every session' });
  await field.fill('Write short sentences.');
  await page.getByRole('button', { name: 'About' }).click();
  await page.getByRole('button', { name: 'Keep editing' }).click();
  await expect.poll(() => field.inputValue()).toBe('Write short sentences.');

  await page.getByRole('button', { name: 'Save' }).click();
  await page.getByText('Saved', { exact: true }).waitFor();
  const stored = await page.evaluate(() => window.varnokDesktop.code.call('settings.read'));
  expect(stored).toMatchObject({ instructions: 'Write short sentences.' });

  await field.fill('Something else');
  await page.getByRole('button', { name: 'About' }).click();
  await page.getByRole('button', { name: 'Discard changes' }).click();
  await page.getByRole('heading', { name: 'About' }).waitFor();
  await open(running, 'Instructions');
  await expect.poll(() => field.inputValue()).toBe('Write short sentences.');
});

test('an MCP server is added, switched off and on, and removed', async () => {
  const server = await startMcpServer();
  running = await startApplication({ service });
  const folder = join(running.folder, 'site');
  await mkdir(folder);
  await running.page.evaluate((path) => window.varnokDesktop.code.addFolder(path), folder);
  const page = await open(running, 'MCP servers');
  const state = () =>
    page.evaluate(async (directory) => {
      const servers = await window.varnokDesktop.code.call('mcp.list', { directory });
      return Array.isArray(servers) ? servers.map(({ name, status }) => `${name} ${status}`) : [];
    }, folder);

  await page.getByRole('button', { name: 'Add server' }).click();
  await page.getByLabel('Name').fill('tides');
  await page.getByLabel('URL').fill(server.url);
  await page.keyboard.press('Enter');
  await toggle(page, 'Enable tides').waitFor();
  await expect.poll(() => state()).toEqual(['tides connected']);

  for (const status of ['disabled', 'connected']) {
    await toggle(page, 'Enable tides').click();
    await expect.poll(state).toEqual([`tides ${status}`]);
  }
  await page.getByRole('button', { name: 'tides options' }).click();
  await page.getByRole('menuitem', { name: 'Remove' }).click();
  await page.getByRole('button', { name: 'Remove', exact: true }).click();
  await toggle(page, 'Enable tides').waitFor({ state: 'detached' });
  await expect.poll(() => state()).toEqual([]);
  await server.close();
});

test('a new name and photo show everywhere, and a file that is no picture nowhere', async () => {
  running = await startApplication({ service });
  const page = await open(running, 'Account');
  await page.getByRole('button', { name: 'Edit profile' }).click();
  const dialog = page.getByRole('dialog', { name: 'Edit profile' });
  await dialog.getByLabel('Name').fill('Ada Lovelace');
  const photo = dialog.getByLabel('Choose profile photo');
  await photo.setInputFiles({ name: 'me.png', mimeType: 'image/png', buffer: Buffer.from('no picture') });
  await dialog.getByRole('button', { name: 'Save changes' }).click();
  await dialog
    .getByText(/JPEG, PNG or WebP\b.*\.$/)
    .last()
    .waitFor();
  await expect.poll(() => page.locator('footer img').count()).toBe(0);

  const pixel = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';
  await photo.setInputFiles({ name: 'me.png', mimeType: 'image/png', buffer: Buffer.from(pixel, 'base64') });
  await dialog.getByRole('button', { name: 'Save changes' }).click();
  await dialog.getByText('Profile saved.').waitFor();
  await page.keyboard.press('Escape');
  const footer = page.locator('.settings-side footer');
  await footer.getByText('Ada Lovelace').waitFor();
  await expect.poll(() => footer.locator('img').evaluate((image: HTMLImageElement) => image.naturalWidth)).toBe(1);
  await page.getByRole('button', { name: 'Back to Chat' }).click();
  await page.getByRole('button', { name: 'Ada Lovelace account' }).waitFor();
});
