import { readFile, rename } from 'node:fs/promises';
import { join } from 'node:path';
import type { ScriptedTurn } from '@varnok/code-cli/agent/scripted-model';
import { expect, test } from 'vitest';
import type { CodeWorkspace } from './support/code-workspace';
import { runningPrograms } from './support/running-programs';
import { open, restart } from './support/test-workspace';

const edit: ScriptedTurn = {
  asked: 'cart',
  steps: [
    { text: 'I’ll change the cart.', calls: [{ tool: 'edit', input: { path: 'cart.ts', old: '1', new: '2' } }] },
    { text: 'The total is two now.' },
  ],
};
/** Goes on until it is stopped. */
const slow: ScriptedTurn = { asked: 'slowly', again: true, steps: [{ text: 'word '.repeat(6000), pace: 30 }] };
const cart = ({ folder }: CodeWorkspace) => readFile(join(folder, 'cart.ts'), 'utf8');

test('from the first message over a permission to the changed file, and back again', async () => {
  const code = await open(edit);
  const { page, composer } = code;
  await code.say('Change the cart');
  await page.getByRole('alertdialog', { name: 'Permission request' }).waitFor();
  await page.getByRole('img', { name: 'Needs your input' }).first().waitFor();
  await code.allow();
  await page.getByText('The total is two now.').waitFor();
  await expect.poll(() => cart(code)).toContain('2');

  await composer.click();
  await page.keyboard.type('/undo');
  await page.keyboard.press('Enter');
  // The words come back, and the file is as it was.
  await expect.poll(() => composer.innerText()).toBe('Change the cart');
  await expect.poll(() => cart(code)).toContain('1');
  await page.getByRole('button', { name: 'Side panel' }).click();
  await page.getByRole('button', { name: /^Changes/ }).click();
  await page.getByRole('button', { name: 'Redo' }).click();
  await page.getByText('The total is two now.').waitFor();
  await expect.poll(async () => (await composer.innerText()).trim()).toBe('');
  await expect.poll(() => cart(code)).toContain('2');
});

test('a rewind is undone without losing what was typed since; a fork goes its own way', async () => {
  const code = await open(edit, { asked: 'thanks', steps: [{ text: 'Any time.' }] });
  const { page, composer } = code;
  await code.say('Change the cart');
  await code.allow();
  await page.getByText('The total is two now.').waitFor();
  await code.say('Many thanks');
  await page.getByText('Any time.').waitFor();

  await page.getByRole('button', { name: 'Rewind to this message' }).first().click({ force: true });
  await page.getByText('Rewound to your message and restored 1 file').waitFor();
  await expect.poll(() => cart(code)).toContain('1');
  await composer.press('End');
  await page.keyboard.type(' and more');
  await page.getByRole('button', { name: 'Undo', exact: true }).click();
  await page.getByText('Any time.').waitFor();
  await expect.poll(() => composer.innerText()).toBe('Change the cart and more');
  await composer.press('Control+a');
  await page.keyboard.press('Backspace');

  await page.getByRole('button', { name: 'Fork from this message' }).nth(1).click({ force: true });
  await expect.poll(() => composer.innerText()).toBe('Many thanks');
  await expect.poll(() => page.getByText('Any time.').count()).toBe(0);
  await expect
    .poll(() =>
      page
        .getByRole('navigation', { name: 'Projects' })
        .getByRole('button', { name: /^(Change the cart|Many thanks)/ })
        .count(),
    )
    .toBe(4);
});

test('a queued message comes back when the agent is stopped; another session waits for the folder', async () => {
  const code = await open(slow, { asked: 'And then', steps: [{ text: 'Next one done.' }] });
  const { page, composer } = code;
  await code.say('Count slowly');
  await page.getByText('word word').waitFor();
  await code.say('And then this');
  await page.getByRole('button', { name: 'Queued messages, 1' }).waitFor();

  await page.getByRole('button', { name: 'New session', exact: true }).click();
  await page.getByRole('heading', { name: /^What do you want to build/ }).waitFor();
  await code.say('Wait, then answer');
  await page.getByRole('button', { name: 'Send when ready' }).click();
  await page.getByText('Waiting for this folder').waitFor();
  const sidebar = page.getByRole('navigation', { name: 'Projects' });
  await sidebar.getByRole('img', { name: 'Queued' }).waitFor();
  await sidebar
    .getByRole('button', { name: /^Count slowly/ })
    .first()
    .click();
  await page.getByText('word word').waitFor();
  await page.getByRole('button', { name: 'Stop', exact: true }).click();
  await page.getByText('Stopped', { exact: true }).waitFor();
  await expect.poll(() => composer.innerText()).toBe('And then this');
  // The other one has its turn, out of sight.
  await sidebar.getByRole('img', { name: 'Unread' }).waitFor();
  await page.keyboard.press('Enter');
  await page.getByText('Next one done.').waitFor();
});

test('nothing is lost when the page reloads, the Code host dies or the application starts again', async () => {
  const code = await open(slow);
  const { page, composer, application } = code;
  await code.say('Count slowly');
  await page.getByText('word word').waitFor();
  await page.keyboard.type('A thought for later');
  await page.reload();
  await page.getByText('word word').waitFor();
  await expect.poll(() => composer.innerText()).toBe('A thought for later');

  const [host, ...others] = runningPrograms().filter(
    ({ parent, command }) => parent === application.process.pid && command.includes('desktop-host'),
  );
  expect(others).toEqual([]);
  process.kill(host?.id ?? expect.fail('No Code host runs'), 'SIGKILL');
  await page.getByRole('button', { name: 'Resume' }).click();
  await page.getByText('word word').waitFor();
  await expect.poll(() => composer.evaluate((field) => field === document.activeElement)).toBe(true);
  await page.getByRole('button', { name: 'Stop', exact: true }).click();
  await page.getByText('Stopped', { exact: true }).waitFor();

  const again = await restart();
  await again.page.getByRole('heading', { name: 'Count slowly' }).waitFor();
  await expect.poll(() => again.composer.innerText()).toBe('A thought for later');
});

test('a conversation without a project, and one whose folder has moved away', async () => {
  const code = await open({ again: true, steps: [{ text: 'Here I am.' }] });
  const { page, folder } = code;
  await code.say('In the project');
  await page.getByText('Here I am.').waitFor();
  await page.getByRole('button', { name: 'New session', exact: true }).click();
  await page.getByRole('button', { name: 'Remove project from draft' }).click();
  await page.getByRole('heading', { name: 'What do you want to build?' }).waitFor();
  await code.say('Somewhere else');
  await page.getByText('Here I am.').waitFor();

  // The host has the folder open; only a new start looks for it.
  await rename(folder, `${folder}-moved`);
  try {
    await page
      .getByRole('button', { name: /^In the project/ })
      .first()
      .click();
    await code.say('Are you there?');
    await page.getByRole('alert').filter({ hasText: 'no longer exists' }).waitFor();
    await expect.poll(() => code.composer.innerText()).toBe('Are you there?');
    await page
      .getByRole('button', { name: /^Somewhere else/ })
      .first()
      .click();
    await code.say('And here?');
    await expect.poll(() => page.getByText('Here I am.').count()).toBe(2);
  } finally {
    await rename(`${folder}-moved`, folder);
  }
});
