import { mkdir, readdir, readlink, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { expect, test, vi } from 'vitest';
import { freePort } from '../../../../../tests/support/application';
import { appears, press } from '../../../../../tests/support/interface-page';
import type { ContextMenu } from '../application-host';
import { AT, click, driver, inSite, opened, page, site, view } from './test-tab';

test('keys go to the page alone but for F6, and Tab leads out behind its last field', async () => {
  await page.evaluate('keys.length = 0');
  await click(AT.name);
  // Who came by the mouse knows where it is.
  expect(await page.locator('[data-view] .ring').isVisible()).toBe(false);
  await page.keyboard.press('Control+a');
  await page.keyboard.type('Ünder');
  await expect.poll(() => inSite('document.querySelector("#name").value')).toBe('Ünder');
  expect(await page.evaluate('isWritten')).toBe(true);
  const caret = () => inSite('getComputedStyle(document.querySelector("#name")).caretColor');
  expect(await caret()).toBe('rgb(0, 0, 0)');
  await page.keyboard.press('F6');
  for (let tab = 0; tab < 5; tab++) {
    await page.keyboard.press('Tab');
    await pause(100);
  }
  await expect.poll(() => page.evaluate('document.activeElement.id')).toBe('after');
  expect(await page.evaluate('keys')).toEqual(['F6']);
  await expect.poll(caret).toBe('rgba(0, 0, 0, 0)');
  // Components of a page may take over its sheets.
  await inSite(`document.querySelector('p').attachShadow({ mode: 'open' }).innerHTML = '<input>';
    document.querySelector('p').shadowRoot.adoptedStyleSheets = [...document.adoptedStyleSheets]`);
  view.focus();
  await expect
    .poll(() => inSite("getComputedStyle(document.querySelector('p').shadowRoot.firstChild).caretColor"))
    .toBe('rgb(0, 0, 0)');
});

test('a list opens in the interface, and its choice reaches the page', async () => {
  await click(AT.list);
  const list = page.locator('[data-view] select');
  await expect.poll(() => list.locator('option').allTextContents()).toEqual(['One', 'Two', 'Three']);
  await list.selectOption('Two');
  await expect.poll(() => inSite('document.querySelector("#list").value + seen')).toBe('Twochange');

  await click(AT.name);
  for (const key of ['Control+a', 'g']) await page.keyboard.press(key);
  // Nobody asks for suggestions before the letter is there.
  await expect.poll(() => inSite('document.querySelector("#name").value')).toBe('g');
  await page.keyboard.press('ArrowDown');
  await expect.poll(() => list.locator('option').allTextContents()).toEqual(['Grace']);
  await list.selectOption('Grace');
  await expect.poll(() => inSite('document.querySelector("#name").value')).toBe('Grace');
  // The driver has chosen past the open list, which would take the next wheel.
  await page.keyboard.press('Escape');
  await view.load(`${site}/`);
  await expect.poll(() => view.loading).toBe(false);
  await page.keyboard.press('ArrowDown');
  await expect.poll(() => inSite('scrollY')).toBeGreaterThan(0);
});

test('a page that writes itself anew is served as before', async () => {
  await inSite(`const html = document.documentElement.outerHTML;
    document.open(); document.write(html.replace('Site', 'Written')); document.close()`);
  await expect.poll(() => view.title).toBe('Written');
  await click(AT.list);
  await page.locator('[data-view] select').selectOption('Two');
  await expect.poll(() => inSite('document.querySelector("#list").value')).toBe('Two');
  await page.keyboard.press('Escape');
  const menus = vi.fn();
  const stop = view.onContextMenu(menus);
  await click(AT.link, 'right');
  await expect.poll(() => menus.mock.calls.length).toBe(1);
  stop();
});

test('a wheel glides, and the page sees one event', async () => {
  await page.mouse.move(300, 300);
  await page.mouse.wheel(0, 120);
  await expect.poll(() => inSite('scrollY + seen.join()')).toBe('120wheel');
});

test('a page’s dialog holds only that page, and user or agent may answer', async () => {
  await click(AT.ask);
  await press(page, 'OK');
  await expect.poll(() => inSite('document.querySelector("#ask").textContent')).toBe('true');
  const session = await view.devTools();
  await session.send('Page.enable');
  const asked = new Promise<void>((resolve) => {
    session.onEvent(({ method }) => method === 'Page.javascriptDialogOpening' && resolve());
  });
  await click(AT.ask);
  await asked;
  await session.send('Page.handleJavaScriptDialog', { accept: false });
  await expect.poll(() => inSite('document.querySelector("#ask").textContent')).toBe('false');
  // Until the dialog is gone from the interface, a press is for the dialog.
  await expect.poll(() => page.evaluate(`document.querySelector('[data-view=tab]').childElementCount`)).toBe(0);

  await inSite(
    'document.querySelector("#ask").onclick = ({ target }) => (target.textContent = prompt("Name?", "Ada"))',
  );
  await click(AT.ask);
  await appears(page, 'textbox', 'Name?');
  await page.keyboard.type('Grace');
  await page.keyboard.press('Enter');
  await expect.poll(() => inSite('document.querySelector("#ask").textContent')).toBe('Grace');
});

test('menus, new windows and failures are told', async () => {
  const menu = new Promise<ContextMenu>((resolve) => view.onContextMenu(resolve));
  await click(AT.link, 'right');
  expect(await menu).toMatchObject({ link: `${site}/next`, editable: false });
  const asked: string[] = [];
  view.onWindowRequest(({ url }) => asked.push(url));
  await click(AT.link);
  await page.keyboard.down('Control');
  await click(AT.link);
  await page.keyboard.up('Control');
  await expect.poll(() => asked).toEqual([`${site}/next`, `${site}/next`]);
  const failed = new Promise<{ text: string }>((resolve) => view.onLoadFailed(resolve));
  const port = await freePort();
  await view.load(`http://127.0.0.1:${port}/a`);
  expect(await failed).toEqual({ text: `127.0.0.1:${port} refused the connection` });
  expect(view.url).toBe(`http://127.0.0.1:${port}/a`);
});

test('a page can be used after it asked for what nobody can see', async () => {
  const left: string[] = [];
  const stop = view.onNavigationRequest(({ url }) => left.push(url));
  const asks = [
    'location.href = "tel:+491234"',
    'navigator.credentials.get({ publicKey: { challenge: new Uint8Array(16) } })',
    'navigator.mediaDevices.getDisplayMedia()',
    'fetch("/private")',
    'document.body.append(Object.assign(document.createElement("script"), { src: "/private" }))',
  ];
  for (const ask of asks) {
    await view.load(`${site}/`);
    await expect.poll(() => view.loading).toBe(false);
    // In a press, as a page would.
    await inSite(`document.querySelector('#ask').onclick = () => void (${ask})`);
    await click(AT.ask);
    await pause(300);
    await click(AT.name);
    await page.keyboard.type('!');
    await expect.poll(() => inSite('document.querySelector("#name").value'), { message: ask }).toContain('!');
  }
  stop();
  expect(left).toContain('tel:+491234');
  expect(await inSite('matchMedia("(hover: hover) and (pointer: fine)").matches')).toBe(true);
  const unseen = 'showOpenFilePicker showSaveFilePicker EyeDropper IdentityCredential USB Serial HID';
  expect(await inSite(`"${unseen}".split(" ").filter((name) => name in window)`)).toEqual([]);
});

test('several files are chosen in the interface', async () => {
  const folder = join(opened.folder, 'work');
  await mkdir(folder, { recursive: true });
  for (const name of ['a.txt', 'b.txt', 'c.txt']) await writeFile(join(folder, name), '');
  await click(AT.files);
  await press(page, 'Parent folder');
  await page.keyboard.type(`${folder}/`);
  await appears(page, 'option', 'a.txt');
  for (const key of ['ArrowDown', 'Shift+ArrowDown', 'Enter']) await page.keyboard.press(key);
  await expect
    .poll(() => inSite('Array.from(document.querySelector("#files").files, (file) => file.name).join()'))
    .toBe('a.txt,b.txt');
});

test('a page fills no folder with downloads: one by itself, ten after a press', async () => {
  // Other tests keep theirs there too.
  const kept = async () =>
    (await readdir(join(homedir(), 'Downloads')).catch(() => [])).filter((name) => name.startsWith('x')).length;
  const many = `(async () => {
    document.title = '';
    for (let at = 0; at < 30; at++) {
      const href = URL.createObjectURL(new Blob(['x']));
      Object.assign(document.createElement('a'), { href, download: 'x.txt' }).click();
      await new Promise((resolve) => setTimeout(resolve, 20));
    }
    document.title = 'All asked for';
  })()`;
  const keeps = async (count: number, tab = view) => {
    await expect.poll(() => inSite('document.title', tab)).toBe('All asked for');
    await expect.poll(kept).toBe(count);
    // Others would come right after.
    await pause(500);
    expect(await kept()).toBe(count);
  };
  const fresh = await opened.main.addView('persist:test', 'fresh');
  await fresh.load(`${site}/`);
  await inSite(many, fresh);
  await keeps(1, fresh);
  fresh.close();
  await inSite(`document.querySelector('#ask').onclick = () => { ${many} }`);
  await click(AT.ask);
  await keeps(11);
  // An agent that only moves the pointer has pressed nothing.
  await (await view.devTools()).send('Input.dispatchMouseEvent', { type: 'mouseMoved', x: 1, y: 1 });
  await inSite(many);
  await keeps(11);
});

test('the interface keeps nothing of a closed tab', async () => {
  const nodes = async () => {
    await driver.send('HeapProfiler.collectGarbage');
    return (await driver.send('Memory.getDOMCounters')).nodes;
  };
  const before = await nodes();
  const another = await opened.main.addView('persist:test', 'another');
  await page.evaluate(`document.body.insertAdjacentHTML('beforeend', '<div data-view="another"></div>')`);
  another.place({ x: 0, y: 0, width: 300, height: 200 });
  // A computer that is busy with much else draws it late.
  await page.locator('[data-view=another] canvas[width="300"]').waitFor({ state: 'attached', timeout: 240_000 });
  another.close();
  await page.evaluate(`document.querySelector('[data-view=another]').remove()`);
  await expect.poll(nodes).toBeLessThanOrEqual(before);
});

test('the shell keeps nothing of a closed tab', async () => {
  setFlagsFromString('--expose-gc');
  const collect = runInNewContext('gc') as () => void;
  const openAndClose = async () => {
    const closed = await opened.main.addView('persist:test', 'closed');
    await closed.load(`${site}/`);
    closed.close();
    return new WeakRef(closed);
  };
  const left = await openAndClose();
  // The newest is kept until the next comes.
  await openAndClose();
  await expect
    .poll(() => {
      collect();
      return left.deref() === undefined;
    })
    .toBe(true);
});

test('when its browser dies a tab says so, and comes back where it was, without its dialog', async () => {
  await click(AT.ask);
  await appears(page, 'button', 'OK');
  const gone = new Promise<void>((resolve) => view.onProcessGone(resolve));
  const lock = await readlink(join(opened.folder, 'data/browser/SingletonLock'));
  process.kill(Number(lock.split('-').at(-1)), 'SIGKILL');
  await gone;
  const back = new Promise<void>((resolve) => view.onNewDocument(resolve));
  view.reload();
  await back;
  // Until it has loaded there is nothing to click on.
  await expect.poll(() => view.loading).toBe(false);
  expect(view.url).toBe(`${site}/`);
  await click(AT.name);
  await page.keyboard.type('x');
  await expect.poll(() => inSite('document.querySelector("#name").value')).toContain('x');
});
