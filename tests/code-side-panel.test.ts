import { basename } from 'node:path';
import type { ScriptedTurn } from '@varnok/code-cli/agent/scripted-model';
import { expect, test } from 'vitest';
import { open } from './support/test-workspace';

test('a terminal works in the project, lives on out of sight, says when it has ended and starts again', async () => {
  const { page, folder } = await open();
  await page.keyboard.press('Control+j');
  const screen = page.locator('.term-screen');
  const text = () => screen.locator('.xterm-rows').innerText();
  // Any shell's prompt will do: what it shows is the user's own choice.
  await expect.poll(text).toMatch(/\S/);
  await page.keyboard.type('basename "$PWD"; ls; echo $((40 + 2))\n');
  await expect.poll(text).toMatch(new RegExp(`${basename(folder)}[\\s\\S]*cart\\.ts[\\s\\S]*42`));

  await page.keyboard.press('Control+j');
  await screen.waitFor({ state: 'hidden' });
  await page.keyboard.press('Control+j');
  await expect.poll(text).toContain('cart.ts');
  await page.keyboard.type('exit\n');
  await page.getByRole('button', { name: 'New tab' }).click();
  await page.getByRole('button', { name: 'Terminal Exited' }).waitFor();

  await page.keyboard.press('Control+j');
  await expect.poll(text).toMatch(/^(?![^]*cart\.ts)[^]*\S/);
  await page.keyboard.type('exit\n');
  await page.getByText('This terminal has ended.').waitFor();
  // The button has the focus.
  await page.keyboard.press('Enter');
  await page.getByText('This terminal has ended.').waitFor({ state: 'detached' });
  await expect.poll(text).toMatch(/\S/);
});

test('changes are reviewed by turn and by session', async () => {
  const write = (path: string): ScriptedTurn => ({
    asked: path,
    steps: [
      { calls: [{ tool: 'write', input: { path, content: `export const a = 1;\n` } }] },
      { text: `${path} is there.` },
    ],
  });
  const code = await open(write('one.ts'), write('two.ts'));
  const { page } = code;
  await code.say('Write one.ts');
  await code.allow();
  await page.getByText('one.ts is there.').waitFor();
  await code.say('Write two.ts');
  await code.allow();
  await page.getByText('two.ts is there.').waitFor();

  await page.getByRole('button', { name: /^1 file changed/ }).click();
  const panel = page.getByRole('complementary', { name: 'Side panel' });
  const files = panel.locator('.changed-file > button');
  await expect.poll(() => files.allInnerTexts()).toEqual([expect.stringMatching(/^two\.ts\s+Added\s+\+1\s+−0$/)]);
  await expect.poll(() => panel.locator('.diff .added').allInnerTexts()).toEqual(['export const a = 1;']);
  await panel.getByRole('button', { name: 'Session' }).click();
  await expect.poll(() => files.count()).toBe(2);
  // An earlier turn opens in the same tab.
  await page.getByRole('button', { name: 'Review changes' }).click();
  await expect.poll(() => files.allInnerTexts()).toEqual([expect.stringMatching(/^one\.ts/)]);
  await expect.poll(() => panel.getByRole('tab').count()).toBe(1);
});

test('a side question is answered while the task goes on, and subagents open in a tab', async () => {
  const code = await open(
    { for: 'subagent', steps: [{ text: 'searching '.repeat(4000), pace: 30 }] },
    {
      asked: 'search',
      steps: [
        { calls: [{ tool: 'subagent', input: { description: 'Find the gap', prompt: 'Look' } }] },
        { text: 'Found.' },
      ],
    },
    { for: 'side question', asked: 'Suggest two', steps: [{ text: '["Which files are read?", "Is it safe?"]' }] },
    { for: 'side question', steps: [{ text: 'Only those of the cart.' }] },
  );
  const { page } = code;
  await code.say('Please search');
  await page.getByRole('button', { name: /^Subagents, 1 total/ }).click();
  await page.getByRole('button', { name: /^Find the gap, Running/ }).click();
  const panel = page.getByRole('complementary', { name: 'Side panel' });
  await panel.getByRole('tab', { name: 'Find the gap' }).waitFor();
  await panel.getByText('searching searching').waitFor();

  await panel.getByRole('button', { name: 'New tab' }).click();
  await panel.getByRole('button', { name: /^Side question/ }).click();
  await panel.getByRole('button', { name: 'Which files are read?' }).click();
  await page.keyboard.press('Enter');
  await panel.getByText('Only those of the cart.').waitFor();
  await expect.poll(() => page.getByRole('button', { name: 'Stop', exact: true }).isVisible()).toBe(true);
  // No part of the conversation.
  await expect.poll(() => page.locator('.thread').getByText('Which files are read?').count()).toBe(0);
});

test('everything stays within reach in a small window', async () => {
  const code = await open({ steps: [{ text: 'Here.' }] });
  const { page } = code;
  await page.setViewportSize({ width: 720, height: 520 });
  await code.say('Hello');
  await page.getByText('Here.').waitFor();
  await page.getByRole('button', { name: 'Side panel' }).click();
  await page.getByRole('button', { name: /^Changes/ }).click();
  const isInside = (name: string) =>
    page.getByRole('button', { name, exact: true }).evaluate((button) => {
      const { left, right, top, bottom } = button.getBoundingClientRect();
      const hit = document.elementFromPoint((left + right) / 2, (top + bottom) / 2);
      return left >= 0 && right <= innerWidth && bottom <= innerHeight && button.contains(hit);
    });
  for (const name of ['Redo', 'Undo last task', 'Close side panel', 'New tab', 'Summary', 'Hide sidebar']) {
    await expect.poll(() => isInside(name), { message: name }).toBe(true);
  }
  await page.getByRole('button', { name: 'Close side panel' }).click();
  await expect.poll(() => isInside('Send')).toBe(true);
});
