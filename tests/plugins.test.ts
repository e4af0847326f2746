import type { Page } from 'playwright';
import { expect, test } from 'vitest';
import { open } from './support/test-workspace';

const read = { tool: 'varnok-apps_read_action', input: { app: 'taskboard', action: 'TASKBOARD_LIST_TASKS' } };

/** The user agrees on the page that opened in their browser. */
async function agree(addresses: () => Promise<string[]>, count: number): Promise<string> {
  await expect.poll(async () => (await addresses()).length).toBe(count);
  const address = (await addresses()).at(-1) ?? '';
  const board = await fetch(address, { method: 'POST', body: new URLSearchParams({ answer: 'allow' }) });
  return board.url;
}

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });

test('an app is connected, used in a new session, and connected again from the step that failed without it', async () => {
  const code = await open(
    { steps: [{ calls: [read] }, { text: 'Nothing is open.' }] },
    { steps: [{ calls: [read] }, {}] },
  );
  const { page, application } = code;
  await button(page, 'Plugins').click();
  await button(page, 'Install').click();
  await page.getByText('Waiting for Task board…').waitFor();
  const board = await agree(application.openedAddresses, 1);
  await button(page, 'Use in a new session').click();
  await expect.poll(() => code.composer.innerText()).toContain('Task board');
  await code.say('what is open?');
  await page.getByText('Nothing is open.').waitFor();

  await fetch(board, { method: 'POST', body: new URLSearchParams({ revoke: 'all' }) });
  await code.say('And now?');
  await page.getByText('Task board access expired').waitFor();
  await button(page, 'Reconnect').click();
  await agree(application.openedAddresses, 2);
  await button(page, 'Manage').click();
  await page.getByRole('heading', { name: 'Account' }).waitFor();
  await button(page, 'Disconnect').click();
  await button(page, 'Install').waitFor();
});

test('a skill is installed, turned off and taken into a message', async () => {
  const { page, composer } = await open();
  await button(page, 'Plugins').click();
  await page.getByRole('tab', { name: 'Skills' }).click();
  await page.getByRole('button', { name: /^Write tests/ }).click();
  await button(page, 'Install').click();
  await button(page, 'For you').click();
  await page.getByText('Installed', { exact: true }).waitFor();
  await button(page, 'Skills').click();
  const enabled = page.getByRole('switch', { name: 'Enable Write tests' });
  await enabled.click();
  await expect.poll(() => enabled.getAttribute('aria-checked')).toBe('false');
  await button(page, 'New skill').click();
  await expect.poll(() => composer.innerText()).toContain('Help me create a new skill.');
});
