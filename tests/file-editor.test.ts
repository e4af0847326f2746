import { readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type CodeWorkspace, openCodeWorkspace } from './support/code-workspace';
import { startService, type TestService } from './support/service';

let service: TestService;
let code: CodeWorkspace;
beforeAll(async () => {
  service = await startService();
  code = await openCodeWorkspace(service, []);
});
afterAll(async () => {
  await code.close();
  await service.close();
});

let files = 0;
/** Opens a text file of its own for each test in the side panel. */
async function openFile(text: string) {
  const { page, folder } = code;
  const name = `menu-${++files}.txt`;
  const path = join(folder, name);
  await writeFile(path, text);
  const show = () =>
    code.page.evaluate((file) => window.dispatchEvent(new CustomEvent('varnok:open-file', { detail: file })), path);
  await show();
  const editor = page.getByRole('textbox', { name });
  await editor.waitFor();
  const lines = () => editor.locator('.cm-line').allTextContents();
  const button = (label: string) => page.getByRole('button', { name: label });
  return { page, name, path, show, editor, lines, button, onDisk: () => readFile(path, 'utf8') };
}

test('what is typed is saved by itself, and the rest of the file stays as it was', async () => {
  const { page, onDisk } = await openFile('\ufeffsoup\r\nsalad\nbread\r\n');
  await page.keyboard.press('End');
  await page.keyboard.type(' of the day\nrolls');
  await expect.poll(onDisk).toBe('\ufeffsoup of the day\r\nrolls\r\nsalad\nbread\r\n');
});

test('changes of others come in at once, and undo takes back only one’s own', async () => {
  const { page, path, lines, onDisk } = await openFile('one\ntwo\nthree\n');
  await page.keyboard.type('my ');
  await expect.poll(onDisk).toBe('my one\ntwo\nthree\n');
  await writeFile(path, 'my one\ntwo\nthree and four\n');
  await expect.poll(lines).toEqual(['my one', 'two', 'three and four', '']);
  await page.keyboard.press('Control+z');
  await expect.poll(onDisk).toBe('one\ntwo\nthree and four\n');
});

test('one reads on where one was, whatever others wrote above it while another tab was in front', async () => {
  const text = Array.from({ length: 600 }, (_, line) => `line ${line}\n`).join('');
  const { page, path, show, editor, button } = await openFile(text);
  const scroller = page.locator('.cm-scroller').filter({ has: editor });
  const topmost = () =>
    scroller.evaluate((element) => {
      const { left, top } = element.getBoundingClientRect();
      return document.elementFromPoint(left + 100, top + 20)?.textContent;
    });
  await scroller.evaluate((element) => element.scrollTo(0, 6000));
  await expect.poll(topmost).toMatch(/^line 29\d$/);
  const line = await topmost();
  await button('New tab').click();
  await writeFile(path, 'new\n'.repeat(80) + text);
  await page.waitForTimeout(700);
  await show();
  await expect.poll(topmost).toBe(line);
});

test('a file without an editor takes over the keyboard from a text', async () => {
  const { page } = await openFile('one\n');
  const path = join(code.folder, 'prices.csv');
  await writeFile(path, 'soup,4\n');
  await page.evaluate((file) => window.dispatchEvent(new CustomEvent('varnok:open-file', { detail: file })), path);
  await page.locator('[role="tab"]:focus', { hasText: 'prices.csv' }).waitFor();
});

test('changes of both sides stay when they are on different lines', async () => {
  const { page, path, lines, onDisk } = await openFile('one\ntwo\nthree\n');
  await page.keyboard.type('my ');
  await writeFile(path, 'one\ntwo\nthree and four\nfive\n');
  await expect.poll(onDisk).toBe('my one\ntwo\nthree and four\nfive\n');
  expect(await lines()).toEqual(['my one', 'two', 'three and four', 'five', '']);
  await page.keyboard.press('Control+z');
  await expect.poll(onDisk).toBe('one\ntwo\nthree and four\nfive\n');
});

test('nobody writes over the text of somebody else without being asked', async () => {
  const { page, name, path, editor, lines, button, onDisk, show } = await openFile('one\n');
  // The file changes while the user has not paused yet.
  const meanwhile = async (theirs: string) => {
    await page.keyboard.type('my ');
    await writeFile(path, theirs);
    await page.getByText('Changed on disk while you were editing.').waitFor();
    await page.waitForTimeout(700);
    expect(await onDisk()).toBe(theirs);
  };
  await meanwhile('theirs\n');
  await button('Load new text').click();
  await expect.poll(lines).toEqual(['theirs', '']);
  await editor.focus();
  await page.keyboard.press('Control+z');
  await expect.poll(onDisk).toBe('my one\n');

  await meanwhile('theirs again\n');
  // Closed with the question open, the text waits under the file's name.
  await button(`Close ${name}`).click();
  await page.getByText(`${name} could not be saved.`).waitFor();
  expect(await onDisk()).toBe('theirs again\n');
  await show();
  await button('Keep mine').click();
  await expect.poll(onDisk).toMatch(/^my .*one\n$/);
});

test('a deleted file can be saved again, or let go for good', async () => {
  const { page, name, path, show, editor, button, onDisk } = await openFile('one\n');
  await rm(path);
  await page.getByText('This file was deleted. Your text is still here.').waitFor();
  await editor.focus();
  await page.keyboard.type('more than ');
  await page.waitForTimeout(700);
  await expect(onDisk()).rejects.toThrow('ENOENT');
  await button('Save it again').click();
  await expect.poll(onDisk).toBe('more than one\n');

  await page.keyboard.type('just ');
  await rm(path);
  await button('Discard').click();
  await button('Keep editing').click();
  await page.keyboard.type('a little ');
  await button('Discard').click();
  await button('Discard changes').click();
  await button(`Close ${name}`).waitFor({ state: 'detached' });
  await show();
  await page.getByText('There is no such file.').waitFor();
});

test('what is typed without a pause outlives a sudden end', async () => {
  const { page, show, lines, onDisk } = await openFile('one\n');
  const { application } = code;
  const typing = page.keyboard.type('and so on '.repeat(30), { delay: 25 }).catch(() => undefined);
  // The first of it was typed more than a second ago, however slow the computer is.
  await expect.poll(async () => (await lines())[0]).toMatch(/^(and so on ){10}/);
  // Others read the file meanwhile.
  await expect.poll(onDisk).toMatch(/^and so on .*one\n$/);
  application.process.kill('SIGKILL');
  await Promise.all([typing, application.ended]);
  code = await code.restart();
  await code.composer.waitFor();
  await show();
  // Opened again, the rest is saved at once.
  await expect.poll(onDisk).toMatch(/^(and so on ){4}.*one\n$/);
});

test('words typed right before the end are in the file', async () => {
  const { page, onDisk } = await openFile('one\n');
  await page.keyboard.type('last words, ');
  code = await code.restart();
  expect(await onDisk()).toBe('last words, one\n');
});
