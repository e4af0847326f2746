import { mkdir, readdir, readlink, writeFile } from 'node:fs/promises';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import type { Browser, CDPSession, Page } from 'playwright';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { connect, freePort } from '../../../../../tests/support/application';
import { appears, press, questionText } from '../../../../../tests/support/interface-page';
import type { ContextMenu, WebView } from '../application-host';
import { openTestWindow, type TestWindow } from '../test-window';

const INTERFACE = `<!doctype html><style>body { margin: 0 }</style><button id="before">Before</button>
  <div data-view="tab" style="position: absolute; left: 100px; top: 50px; width: 500px; height: 400px"></div>
  <div data-view="other" style="position: absolute; left: 650px; top: 50px; width: 300px; height: 200px"></div>
  <button id="after">After</button><input id="field">
  <script>window.keys = []; addEventListener('keydown', (event) => keys.push(event.key), true);
    addEventListener('host:typed', () => (window.isWritten = true));</script>`;
const SITE = `<!doctype html><title>Site</title>
  <style>body { margin: 0 } body > * { position: absolute; left: 20px; font: 16px sans-serif }</style>
  <input id="name" style="top: 20px" value="old" list="names">
  <input id="copy" style="top: 20px; left: 250px" tabindex="-1"><datalist id="names"><option value="Ada"><option value="Grace"></datalist>
  <select id="list" style="top: 60px"><option>One<option>Two<option>Three</select>
  <a id="link" href="/next" target="_blank" style="top: 100px">Next</a>
  <button id="ask" style="top: 140px" onclick="this.textContent = confirm('Remove?')">Ask</button>
  <input id="files" type="file" multiple style="top: 180px"><a href="tel:+4912" tabindex="-1" style="top: 220px">Call</a><p style="top: 3000px">End</p>
  <script>
    const seen = [];
    for (const type of ['keydown', 'wheel', 'change', 'paste']) addEventListener(type, (event) => seen.push(event.key ?? type));
    addEventListener('input', ({ target }) => parent.postMessage(target.value, '*'));
  </script>`;
/** The same in a frame of another site, whose fields become the title. */
const framed = (
  host = '',
) => `<!doctype html><style>body { margin: 0 } iframe { width: 500px; height: 400px; border: 0 }</style>
  <iframe src="http://${host.replace('localhost', '127.0.0.1')}/"></iframe>
  <script>onmessage = ({ data }) => (document.title = data);</script>`;
const PLACE = { x: 100, y: 50, width: 500, height: 400 };
/** Where the site's parts are in the window. */
const AT = {
  name: [130, 80],
  copy: [400, 80],
  list: [130, 120],
  link: [125, 160],
  ask: [130, 200],
  files: [130, 240],
  call: [125, 280],
} as const;

let opened: TestWindow;
let browser: Browser;
let page: Page;
let driver: CDPSession;
let server: Server;
let site: string;
let view: WebView;
/** Forms that the site has got. */
let orders = 0;

beforeAll(async () => {
  server = createServer((request, answer) => {
    answer.setHeader('content-type', 'text/html');
    if (request.url === '/framed') return void answer.end(framed(request.headers.host));
    if (request.method === 'POST') orders += 1;
    if (request.url !== '/private') return void answer.end(SITE);
    if (request.headers.authorization === `Basic ${btoa('Ada:boat')}`) return void answer.end('Welcome');
    answer.writeHead(401, { 'www-authenticate': 'Basic realm="Members"' }).end('Members only');
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  site = `http://localhost:${(server.address() as AddressInfo).port}`;
  const devToolsPort = await freePort();
  const serve = () => new Response(INTERFACE, { headers: { 'content-type': 'text/html' } });
  opened = await openTestWindow({ devToolsPort, serve });
  [browser, page] = await connect(devToolsPort);
  driver = await page.context().newCDPSession(page);
  view = await opened.main.addView('persist:test', 'tab');
  view.place(PLACE);
});
beforeEach(async () => {
  await view.load(`${site}/`);
  await expect.poll(() => view.loading).toBe(false);
});
afterAll(async () => {
  await browser?.close();
  await opened?.end();
  server?.close();
});

const click = (at: readonly [number, number], button: 'left' | 'right' | 'middle' = 'left') =>
  page.mouse.click(...at, { button });
/** Reads the site as its own scripts do. */
async function inSite(expression: string, tab = view): Promise<unknown> {
  const session = await tab.devTools();
  const { result } = (await session.send('Runtime.evaluate', { expression, returnByValue: true })) as {
    result: { value: unknown };
  };
  return result.value;
}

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

/** What the user's clipboard holds. */
async function pasted(): Promise<string> {
  await page.locator('#field').fill('');
  await page.locator('#field').press('Control+v');
  return await page.locator('#field').inputValue();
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
  const at = { x: AT.ask[0] - 100, y: AT.ask[1] - 50, button: 'left', clickCount: 1 };
  const agentsWays = [
    async () => {
      for (const type of ['mousePressed', 'mouseReleased'])
        await agent.send('Input.dispatchMouseEvent', { type, ...at });
    },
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
  const agent = await view.devTools();
  const at = { x: AT.ask[0] - 100, y: AT.ask[1] - 50, button: 'left', clickCount: 1 };
  for (const type of ['mousePressed', 'mouseReleased']) await agent.send('Input.dispatchMouseEvent', { type, ...at });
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

test('a form is sent again only when its user wants that', async () => {
  await inSite('document.body.innerHTML = "<form method=post>"; document.forms[0].submit()');
  await expect.poll(() => orders).toBe(1);
  await expect.poll(() => view.loading).toBe(false);
  await page.locator('#before').click();
  view.reload();
  await appears(page, 'button', 'Cancel');
  // Whoever comes to the page comes to the question.
  view.focus();
  await expect.poll(() => page.evaluate('document.activeElement.parentElement.dataset.view')).toBe('tab');
  await page.keyboard.press('Escape');
  await expect.poll(() => page.evaluate('document.activeElement.dataset.view')).toBe('tab');
  view.reload();
  await press(page, 'Send again');
  await expect.poll(() => orders).toBe(2);
  await expect.poll(() => view.loading).toBe(false);
  // An agent can't answer.
  await view.unasked(async () => view.reload());
  await expect.poll(() => orders).toBe(3);
  await expect.poll(() => view.loading).toBe(false);
  await inSite('history.replaceState(null, "", "/")');
  const loaded = new Promise<void>((resolve) => view.onNewDocument(resolve));
  view.reload();
  await loaded;
  expect(orders).toBe(3);
});

test('a site learns who comes from the address, else from its user', async () => {
  const text = () => inSite('document.body.textContent');
  const refused = view.load(`${site}/private`, { username: 'Ada', password: 'wrong' });
  await press(page, 'Cancel');
  await refused;
  await expect.poll(text).toBe('Members only');
  await view.unasked(() => view.load(`${site}/private`));
  await expect.poll(text).toBe('Members only');
  // Whoever goes elsewhere instead of answering is asked there.
  void view.load(`${site.replace('localhost', '127.0.0.1')}/private`);
  await appears(page, 'textbox', 'Name');
  view.focus();
  const opening = view.load(`${site}/private`);
  await expect.poll(() => questionText(page)).toContain('localhost');
  await page.keyboard.type('Ada');
  await page.keyboard.press('Tab');
  // Whoever looks at another tab meanwhile finds it as it was.
  view.place(null);
  view.place(PLACE);
  await pause(300);
  await page.keyboard.type('boat');
  await page.keyboard.press('Enter');
  await opening;
  await expect.poll(text).toBe('Welcome');
});

/** Its user has to have done something there. */
async function wantsToStay(tab: WebView): Promise<void> {
  await expect.poll(() => tab.loading).toBe(false);
  const expression = 'onbeforeunload = (event) => event.preventDefault()';
  await (await tab.devTools()).send('Runtime.evaluate', { expression, userGesture: true });
  // The browser learns of it by another way.
  await pause(300);
}

test('a page may have its user stay when they close it', async () => {
  const tab = await opened.main.addView('persist:test', 'other');
  tab.place({ x: 0, y: 0, width: 300, height: 200 });
  await tab.load(`${site}/`);
  const asks = vi.fn();
  const gone = vi.fn();
  tab.onProcessGone(gone);
  await wantsToStay(tab);
  const staying = tab.leave(asks);
  await press(page, 'Stay');
  expect([await staying, asks.mock.calls.length]).toEqual([false, 1]);
  const leaving = tab.leave(asks);
  await press(page, 'Leave');
  expect(await leaving).toBe(true);
  tab.close();
  expect(gone).not.toHaveBeenCalled();
});

test('a page that hangs is closed all the same', async () => {
  const tab = await opened.main.addView('persist:test', 'other');
  await tab.load(`${site}/`);
  await wantsToStay(tab);
  void inSite('for (;;);', tab).catch(() => undefined);
  await pause(300);
  expect(await tab.leave(() => undefined)).toBe(true);
  tab.close();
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
