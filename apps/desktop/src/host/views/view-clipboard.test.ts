import { setTimeout as pause } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { AT, click, driver, inSite, opened, PLACE, page, site, view } from './test-tab';

test('composed text, and what the clipboards hold, pass between page and user', async () => {
  await click(AT.name);
  await page.keyboard.press('Control+a');
  await driver.send('Input.imeSetComposition', { text: 'にほ', selectionStart: 2, selectionEnd: 2 });
  await expect.poll(() => inSite('document.querySelector("#name").value')).toBe('にほ');
  await driver.send('Input.insertText', { text: '日本' });
  await expect.poll(() => inSite('document.querySelector("#name").value')).toBe('日本');

  await page.keyboard.press('Control+a');
  await page.keyboard.press('Control+c');
  const field = page.locator('#field');
  await expect
    .poll(async () => {
      await field.fill('');
      await field.press('Control+v');
      return await field.inputValue();
    })
    .toBe('日本');
  await opened.host.desktop.copyText(' or Japan');
  // What the page copied before must not come back because its scripts say so.
  await inSite('document.body.dispatchEvent(new ClipboardEvent("copy", { bubbles: true }))');
  await pause(500);
  await click(AT.name);
  await page.keyboard.press('End');
  await page.keyboard.press('Control+v');
  await page.keyboard.type('!');
  await expect.poll(() => inSite('document.querySelector("#name").value')).toBe('日本 or Japan!');
});

test('what was just copied is pasted, however quickly, and a copy of nothing replaces nothing', async () => {
  await opened.host.desktop.copyText('older');
  const typed = () => inSite('document.querySelector("#name").value');
  for (const word of ['first', 'second']) {
    await click(AT.name);
    for (const keys of ['Control+a', 'Delete']) await page.keyboard.press(keys);
    await page.keyboard.type(word);
    for (const keys of ['Control+a', 'Control+c', 'End', 'Control+v']) await page.keyboard.press(keys);
    await expect.poll(typed).toBe(word + word);
    await pause(500);
  }
  await opened.host.desktop.copyText('newer');
  await page.keyboard.press('Control+c');
  await pause(500);
  const field = page.locator('#field');
  await field.fill('');
  await field.press('Control+v');
  expect(await field.inputValue()).toBe('newer');
});

test('what is typed behind several pastes stays behind them', async () => {
  await opened.host.desktop.copyText('ha');
  await click(AT.name);
  await page.keyboard.press('Control+a');
  for (const keys of ['Control+v', 'Control+v', 'Control+v', '!']) await page.keyboard.press(keys);
  await expect.poll(() => inSite('document.querySelector("#name").value')).toBe('hahaha!');
});

/** What the user's clipboard holds. */
async function pasted(): Promise<string> {
  await page.locator('#field').fill('');
  await page.locator('#field').press('Control+v');
  return await page.locator('#field').inputValue();
}

/** On the button. */
async function clickAsAgent(): Promise<void> {
  const agent = await view.devTools();
  const at = { x: AT.ask[0] - PLACE.x, y: AT.ask[1] - PLACE.y, button: 'left', clickCount: 1 };
  for (const type of ['mousePressed', 'mouseReleased']) await agent.send('Input.dispatchMouseEvent', { type, ...at });
}

test('buttons copy when the user presses them, and what an agent copies is not for the user', async () => {
  const copying = (script: string) =>
    inSite(`document.querySelector('#ask').onclick = () => (${script}).then(() => (document.title = 'copied'))`);
  const scripts = {
    text: `navigator.clipboard.writeText('text')`,
    item: `navigator.clipboard.write([new ClipboardItem({ 'text/plain': 'item', 'text/html': '<b>item</b>' })])`,
    fetched: `fetch('/').then(() => navigator.clipboard.writeText('fetched'))`,
  };
  for (const [word, script] of Object.entries(scripts)) {
    await copying(script);
    await click(AT.ask);
    await expect.poll(pasted).toBe(word);
  }
  await inSite(`addEventListener('copy', (event) => {
    event.preventDefault();
    navigator.clipboard.writeText('by keys');
  })`);
  await click(AT.name);
  await page.keyboard.press('Control+c');
  await expect.poll(pasted).toBe('by keys');

  await opened.host.desktop.copyText('mine');
  const agent = await view.devTools();
  const agentsWays = [
    clickAsAgent,
    () => agent.send('Runtime.evaluate', { expression: `document.querySelector('#ask').click()`, userGesture: true }),
  ];
  for (const press of agentsWays) {
    await inSite(`document.title = document.querySelector('#name').value = ''`);
    await click(AT.name);
    await page.keyboard.type('x');
    await expect.poll(() => inSite('document.querySelector("#name").value')).toBe('x');
    await press();
    await expect.poll(() => view.title).toBe('copied');
    await pause(500);
    expect(await pasted()).toBe('mine');
  }
});

test('what the user copies is kept, though an agent presses something before the page has done it', async () => {
  const agent = await view.devTools();
  const press = () =>
    agent.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'F8', windowsVirtualKeyCode: 119 });
  await opened.host.desktop.copyText('older');
  await inSite(`document.querySelector('#ask').onclick = () => navigator.clipboard.writeText('by a button')`);
  await page.mouse.move(...AT.ask);
  await page.mouse.down();
  await pause(100);
  await press();
  await page.mouse.up();
  await expect.poll(pasted).toBe('by a button');

  await click(AT.name);
  await page.keyboard.press('Control+a');
  await page.keyboard.type('cut');
  await page.keyboard.press('Control+a');
  await inSite(`addEventListener('keydown', () => { for (const end = Date.now() + 100; Date.now() < end; ); })`);
  await page.keyboard.press('Control+x');
  await press();
  await expect.poll(pasted).toBe('cut');
});

test('what an agent copies while the user types is not for the user either', async () => {
  await opened.host.desktop.copyText('mine');
  await inSite(`document.querySelector('#ask').onclick = () => setTimeout(async () => {
    await navigator.clipboard.writeText('for the agent');
    document.title = 'copied';
  }, 200)`);
  await click(AT.name);
  await clickAsAgent();
  await page.keyboard.type('x');
  await expect.poll(() => view.title).toBe('copied');
  await pause(500);
  expect(await pasted()).toBe('mine');
});

test('a page that may not copy is told as everywhere', async () => {
  const outcome = `(async () => {
    const asked = (await navigator.permissions.query({ name: 'clipboard-write' })).state;
    return asked + await navigator.clipboard.writeText('x').catch(({ name, message }) => ' ' + name + ': ' + message);
  })()`;
  const answer = async () => {
    const session = await view.devTools();
    const { result } = (await session.send('Runtime.evaluate', { expression: outcome, awaitPromise: true })) as {
      result: { value: unknown };
    };
    return result.value;
  };
  expect(await answer()).toMatch(/^granted NotAllowedError: .*permission denied/);
});

test('a frame of another site copies as quickly, and tells of links for other programs', async () => {
  await view.load(`${site}/framed`);
  await expect.poll(() => view.loading).toBe(false);
  // Such a frame has a process of its own, which has the keyboard a moment later.
  await expect
    .poll(async () => {
      await click(AT.name);
      await page.keyboard.type('x');
      return view.title;
    })
    .toContain('x');
  for (const word of ['one', 'two', 'three', 'four', 'five', 'six']) {
    await opened.host.desktop.copyText('older');
    await click(AT.name);
    // Chromium learns a little later that a frame with a process of its own has the keyboard.
    await pause(100);
    await page.keyboard.press('Control+a');
    await page.keyboard.type(word);
    for (const keys of ['Control+a', 'Control+c', 'End', 'Control+v']) await page.keyboard.press(keys);
    await expect.poll(() => view.title).toBe(word + word);
    await pause(300);
  }
  const left = new Promise<string>((resolve) => view.onNavigationRequest(({ url }) => resolve(url)));
  await click(AT.call);
  expect(await left).toBe('tel:+4912');
});

test('a middle click pastes once what was selected last, and the wheel zooms with Ctrl', async () => {
  const pasted = () => inSite('document.querySelector("#copy").value');
  await page.locator('#field').fill('new');
  await click(AT.name);
  await page.keyboard.press('Control+a');
  await pause(100);
  await click(AT.copy, 'middle');
  await expect.poll(pasted).toBe('old');
  await page.locator('#field').dblclick();
  await pause(100);
  await click(AT.copy, 'middle');
  await expect.poll(pasted).toMatch(/^(oldnew|newold)$/);

  const width = () => inSite('innerWidth');
  await page.keyboard.down('Control');
  await page.mouse.wheel(0, -120);
  await expect.poll(width).toBeLessThan(500);
  await page.mouse.wheel(0, 120);
  await page.keyboard.up('Control');
  await expect.poll(width).toBe(500);
  expect(await inSite('scrollY')).toBe(0);
});
