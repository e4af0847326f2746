import { mkdir, mkdtemp, readFile, writeFile } from 'node:fs/promises';
import { connect } from 'node:http2';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import type { Browser, Page } from 'playwright';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { connect as connectTo, freePort } from '../../../../tests/support/application';
import { press, questionText } from '../../../../tests/support/interface-page';
import { serverPort } from '../../../../tests/support/running-programs';
import type { ApplicationHost, ContextMenu, MainWindow } from './application-host';
import { startTestDesktop } from './system/test-desktop';
import { openTestWindow, type TestWindow } from './test-window';

let opened: TestWindow;
let host: ApplicationHost;
let main: MainWindow;
let browser: Browser;
let page: Page;

async function openWindow() {
  const devToolsPort = await freePort();
  const window = await openTestWindow({ devToolsPort, serve: answer });
  const [driver, first] = await connectTo(devToolsPort);
  return { window, driver, first };
}

beforeAll(async () => {
  ({ window: opened, driver: browser, first: page } = await openWindow());
  ({ host, main } = opened);
  host.pages.handle('echo', (_sender, ...values) => values);
  host.pages.handle('sender', (sender) => sender.url);
  host.pages.handle('fail', () => {
    throw new TypeError('No such thing');
  });
});
/** As it was at first, whatever a test has left. */
beforeEach(async () => {
  await page.evaluate(() => history.replaceState(null, '', '/first?a=1#b'));
  await page.reload();
});
afterAll(async () => {
  await browser?.close();
  await opened?.end();
});

function answer(request: Request): Response | undefined {
  if (request.url.endsWith('/refused')) return new Response('too large', { status: 413 });
  if (!request.url.endsWith('/post')) return undefined;
  return new Response(request.body, { status: 201, headers: { 'x-cookie': `${request.headers.get('cookie')}` } });
}

test('values pass the bridge as they are, and failures with their words', async () => {
  const result = await page.evaluate(async () => {
    const values = await window.bridge.request('echo', undefined, null, [undefined], { a: null });
    const words = await window.bridge.request('fail').catch((error: Error) => error.message);
    return [(values as unknown[]).map((value) => JSON.stringify(value) ?? 'nothing'), values, words];
  });
  expect(result).toEqual([
    ['nothing', 'null', '[null]', '{"a":null}'],
    [undefined, null, [undefined], { a: null }],
    "Error invoking remote method 'fail': TypeError: No such thing",
  ]);
  expect(await page.evaluate(() => window.bridge.request('sender'))).toBe(`${host.pages.appOrigin}/first?a=1#b`);
});

test('events and answers arrive in the order in which they were sent', async () => {
  host.pages.handle('count', () => {
    for (let index = 0; index < 10_000; index++) main.send('counted', index);
    return 'done';
  });
  const order = await page.evaluate(async () => {
    const seen: unknown[] = [];
    const stop = window.bridge.on('counted', (index) => seen.push(index));
    seen.push(await window.bridge.request('count'));
    stop();
    return [seen.length, seen.findIndex((value, index) => value !== index), seen.at(-1)];
  });
  expect(order).toEqual([10_001, 10_000, 'done']);
});

test('another program is turned away everywhere', async () => {
  const port = serverPort(opened.folder);
  const client = connect(`https://127.0.0.1:${port}`, { rejectUnauthorized: false });
  const status = (headers: Record<string, string>) =>
    new Promise((resolve) => {
      const request = client.request({ ':path': '/', ...headers });
      request.on('response', (answer) => resolve(answer[':status'])).end();
    });
  expect(await status({})).toBe(403);
  expect(await status({ cookie: `varnok-window=${'0'.repeat(64)}`, origin: host.pages.appOrigin })).toBe(403);
  client.close();
  const socket = new WebSocket(`wss://127.0.0.1:${port}/host-bridge`, {
    rejectUnauthorized: false,
    origin: host.pages.appOrigin,
  });
  const refused = new Promise<Error>((resolve) => socket.on('error', resolve));
  expect((await refused).message).toContain('403');
});

test('requests carry their body, and the window’s key stays between browser and server', async () => {
  const result = await page.evaluate(async () => {
    const response = await fetch('/post', { method: 'POST', body: 'words' });
    return [response.status, await response.text(), response.headers.get('x-cookie'), document.cookie];
  });
  expect(result).toEqual([201, 'words', 'null', '']);
});

test('an answer that comes before the end of an upload reaches the page', async () => {
  const result = await page.evaluate(async () => {
    const response = await fetch('/refused', { method: 'POST', body: new Uint8Array(1_000_000) });
    return [response.status, await response.text()];
  });
  expect(result).toEqual([413, 'too large']);
});

test('a chosen file has a path, one made by the page has none', async () => {
  const path = join(opened.folder, 'notes.txt');
  await writeFile(path, 'words');
  const session = await page.context().newCDPSession(page);
  const { result } = await session.send('Runtime.evaluate', { expression: 'document.querySelector("#file")' });
  await session.send('DOM.setFileInputFiles', { files: [path], objectId: result.objectId });
  const paths = await page.evaluate(async () => {
    const chosen = document.querySelector<HTMLInputElement>('#file')?.files?.[0];
    const files = [chosen, new File(['pasted'], 'pasted.txt')].filter((file) => file !== undefined);
    return await Promise.all(files.map((file) => window.bridge.pathOf(file)));
  });
  expect(paths).toEqual([path, '']);
});

test('a file that the page hands out lies in the download folder, and a notice says so', async () => {
  const desktop = await startTestDesktop();
  const folder = await mkdtemp(join(tmpdir(), 'varnok-host-'));
  const handOut = `<a id="list" href="data:text/plain,Tea" download="list.txt">List</a><script>onload = () => list.click();</script>`;
  // In a window of its own: a driver takes the downloads of the windows that it knows.
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', `unix:path=${desktop.address}`);
  const opening = openTestWindow({
    folder,
    serve: () => new Response(handOut, { headers: { 'content-type': 'text/html' } }),
  });
  // The browser that starts now would wait for more than this desktop can say.
  vi.unstubAllEnvs();
  vi.stubEnv('XDG_CONFIG_HOME', folder);
  await writeFile(join(folder, 'user-dirs.dirs'), `XDG_DOWNLOAD_DIR="${folder}/Mine"\n`);
  const another = await opening;
  await expect.poll(() => desktop.calls.join()).toMatch(/Download finished.*list\.txt/s);
  expect(await readFile(join(folder, 'Mine/list.txt'), 'utf8')).toBe('Tea');
  await another.end();
  desktop.close();
  vi.unstubAllEnvs();
});

test('the context menu is described, and its commands act on the field', async () => {
  const menu = new Promise<ContextMenu>((resolve) => main.onContextMenu(resolve));
  await page.dblclick('#field');
  await page.click('#field', { button: 'right' });
  expect(await menu).toMatchObject({ editable: true, selection: 'typed', link: '', can: { cut: true, paste: true } });
  main.edit('cut');
  await expect.poll(() => page.inputValue('#field')).toBe('');
  await host.desktop.copyText('from the shell');
  main.edit('paste');
  await expect.poll(() => page.inputValue('#field')).toBe('from the shell');
});

test('links to elsewhere and new windows are the application’s to open', async () => {
  const asked: string[] = [];
  const stop = [
    main.onWindowRequest(({ url }) => asked.push(url)),
    main.onNavigationRequest((request) => {
      asked.push(`here ${request.url}`);
      request.cancel();
    }),
  ];
  await page.click('#link');
  expect(await page.evaluate(() => window.open('https://example.com/b'))).toBe(null);
  await page.evaluate(() => location.assign('https://example.com/c'));
  await expect
    .poll(() => asked)
    .toEqual(['https://example.com/a', 'https://example.com/b', 'here https://example.com/c']);
  expect(main.url).toBe(`${host.pages.appOrigin}/first?a=1#b`);
  expect(browser.contexts()[0]?.pages()).toHaveLength(1);
  stop.forEach((end) => end());
});

test('a frame of foreign content gets no bridge, no window and no say over the page', async () => {
  const asked: string[] = [];
  const stop = main.onWindowRequest(({ url }) => asked.push(url));
  await page.evaluate(() => {
    const frame = document.createElement('iframe');
    frame.setAttribute('sandbox', 'allow-scripts allow-popups');
    frame.srcdoc = `<a href="https://example.com/frame" target="_blank">Out</a>
      <script>open('https://example.com/unasked')</script>`;
    document.body.append(frame);
  });
  const frame = page.frameLocator('iframe');
  await frame.getByText('Out').click();
  await expect.poll(() => asked).toEqual(['https://example.com/frame']);
  expect(await frame.locator('a').evaluate(() => 'bridge' in window)).toBe(false);
  const request = () =>
    fetch('https://app.varnok.localhost/').then(
      (answer) => answer.status,
      () => 'refused',
    );
  expect(await frame.locator('a').evaluate(request)).toBe('refused');
  await expect.poll(() => browser.contexts()[0]?.pages().length).toBe(1);
  await page.evaluate(() => document.querySelector('iframe')?.remove());
  stop();
});

test('the page has the permissions it was granted and no others', async () => {
  const states = await page.evaluate(async () => {
    const names = ['clipboard-write', 'geolocation', 'notifications', 'microphone'] as PermissionName[];
    return await Promise.all(names.map(async (name) => (await navigator.permissions.query({ name })).state));
  });
  expect(states).toEqual(['granted', 'denied', 'denied', 'denied']);
});

test('closing the window asks first, whatever the page did before', async () => {
  await page.evaluate(() => {
    const links = '<a id="hash" href="#x">hash</a> <a id="save" download="a.txt" href="/save">save</a>';
    document.body.insertAdjacentHTML('beforeend', links);
  });
  // Otherwise the driver lets the page go before the host can refuse.
  const wait = () => {};
  page.on('dialog', wait);
  const requests: string[] = [];
  let after = '';
  const stop = main.onCloseRequest((request) => {
    requests.push(after);
    request.cancel();
  });
  const steps: Record<string, () => Promise<unknown>> = {
    nothing: async () => {},
    'a change of route': () => page.evaluate(() => history.pushState(null, '', '/chat')),
    'a link within the document': () => page.click('#hash'),
    'a download': () => page.click('#save'),
    'another program': () => page.evaluate(() => location.assign('mailto:a@example.com')),
  };
  for (const [name, step] of Object.entries(steps)) {
    await step();
    await delay(200);
    after = name;
    await page.close({ runBeforeUnload: true });
    await expect.poll(() => requests.at(-1)).toBe(name);
  }
  expect(requests).toEqual(Object.keys(steps));
  expect(main.destroyed).toBe(false);
  page.off('dialog', wait);
  stop();
});

test('a question is answered by keys, which the page does not see', async () => {
  await page.evaluate(() => {
    document.title = '';
    window.addEventListener('keydown', (event) => (document.title += event.key), true);
  });
  const question = {
    title: 'Varnok',
    message: 'Code is still working',
    detail: 'It would stop.',
    buttons: ['Close', 'Cancel'],
    cancel: 1,
  };
  await page.focus('#field');

  const first = host.dialogs.ask(main, question);
  expect(await questionText(page)).toContain('Code is still working');
  await page.keyboard.press('ArrowLeft');
  await page.keyboard.press('Enter');
  expect(await first).toBe(0);

  const second = host.dialogs.ask(main, question);
  await questionText(page);
  await page.keyboard.press('Escape');
  expect(await second).toBe(1);

  const gone = new AbortController();
  const third = host.dialogs.ask(main, question, gone.signal);
  await questionText(page);
  gone.abort();
  expect(await third).toBe(1);

  expect(await page.title()).toBe('');
  expect(await page.evaluate(() => document.activeElement?.id)).toBe('field');
});

test('folders are chosen by keys, by a typed path, and made on the way', async () => {
  const work = join(opened.folder, 'work');
  await mkdir(join(work, 'project one/source'), { recursive: true });
  await mkdir(join(work, 'project two'));
  await writeFile(join(work, 'notes.txt'), '');
  const choose = async (...keys: string[]) => {
    const chosen = host.dialogs.choose(main, { kind: 'folder', title: 'Open folder' });
    await press(page, 'Parent folder');
    // Nobody waits until a folder has been read.
    for (const key of keys) {
      if (key.startsWith('/')) await page.keyboard.type(key);
      else if (key === 'New folder') await press(page, key);
      else await page.keyboard.press(key);
    }
    return await chosen;
  };
  expect(await choose(`${work}/project t`, 'Enter', 'Enter')).toBe(join(work, 'project two'));
  expect(await choose(`${work}/project o`, 'Enter', 's', 'Enter', 'Enter')).toBe(join(work, 'project one/source'));
  expect(await choose(`${work}/`, 'New folder', 'a', 'Enter', 'Enter')).toBe(join(work, 'a'));
});

test('the chosen theme reaches page and shell, and unsaved changes are known', async () => {
  const dark = () => page.evaluate(() => matchMedia('(prefers-color-scheme: dark)').matches);
  const changes: boolean[] = [];
  host.desktop.onThemeChange(() => changes.push(host.desktop.dark));
  host.desktop.setTheme('dark');
  await expect.poll(dark).toBe(true);
  host.desktop.setTheme('light');
  await expect.poll(dark).toBe(false);
  expect(changes).toEqual([true, false]);

  expect(await main.hasUnsavedChanges()).toBe(false);
  await page.evaluate(() => {
    window.onbeforeunload = () => 'unsaved';
  });
  expect(await main.hasUnsavedChanges()).toBe(true);
  await page.evaluate(() => {
    window.onbeforeunload = null;
  });
});

test('the browser keeps nothing that was typed into a field', async () => {
  const { window, driver, first } = await openWindow();
  await first.setContent('<form><input name="chat"></form>');
  await first.locator('input').pressSequentially('Halloran estate');
  await first.keyboard.press('Enter');
  await first.waitForURL('**/*chat=Halloran*');
  await driver.close();
  window.host.app.quit();
  await window.exited;
  const kept = await readFile(join(window.folder, 'data/window/Default/Web Data'));
  await window.end();
  expect(kept.includes('Halloran')).toBe(false);
});

test('history begins with the first page, and a page that crashed can be loaded again', async () => {
  const { window, driver, first } = await openWindow();
  expect(await first.evaluate(() => history.length)).toBe(1);
  const session = await first.context().newCDPSession(first);
  const gone = new Promise<void>((resolve) => window.main.onProcessGone(resolve));
  const again = new Promise<void>((resolve) => window.main.onNewDocument(resolve));
  session.send('Page.crash').catch(() => {});
  await gone;
  await expect(window.host.desktop.copyText('lost')).rejects.toThrow();
  window.main.reload();
  await again;
  await window.host.desktop.copyText('works');
  await driver.close();
  await window.end();
});
