import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Page } from 'playwright';
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { type CodeWorkspace, openCodeWorkspace } from './support/code-workspace';
import { press as pressButton } from './support/interface-page';
import { call, type ModelServer, say, startModelServer } from './support/model-server';
import { runningPrograms } from './support/running-programs';
import { startService, type TestService } from './support/service';

const PAGE = `<!doctype html><title>Orders</title><style>body { margin: 0; font: 16px sans-serif }
  form > * { display: block; width: 200px; height: 40px; margin: 0 0 10px; box-sizing: border-box }</style>
  <form><input aria-label="Name"><button type="button" id="send" onclick="document.title = confirm('Really?')">Send</button>
  <button type="button" onclick="alert('Saved')">Save</button></form>`;

/** Asks whoever has written something before they leave. */
const BOOK = `<!doctype html><title>Boats today</title><style>body { margin: 0 } body > * { display: block; height: 40px }</style>
  <a href="data:text/csv,Ada" download="bookings.csv">Save</a>
  <input oninput="onbeforeunload = (event) => event.preventDefault()">`;

const PICTURE = '<svg xmlns="http://www.w3.org/2000/svg"><circle id="moon" cx="50" cy="50" r="50"/></svg>';

let server: Server;
let site: string;
let service: TestService;
let model: ModelServer;
let code: CodeWorkspace | undefined;
/** What the site was sent, cookie by cookie. */
const cookies: (string | undefined)[] = [];

beforeAll(async () => {
  server = createServer((request, answer) => {
    if (request.url === '/bookings') {
      const isKnown = request.headers.authorization === `Basic ${btoa('ada:boat')}`;
      answer.writeHead(isKnown ? 200 : 401, { 'www-authenticate': 'Basic realm="Boats"', 'content-type': 'text/html' });
      return void answer.end(isKnown ? BOOK : 'Who are you?');
    }
    if (request.url === '/moon.svg') return void answer.setHeader('content-type', 'image/svg+xml').end(PICTURE);
    cookies.push(request.headers.cookie);
    answer.setHeader('set-cookie', 'signed=in; Max-Age=1000').setHeader('content-type', 'text/html').end(PAGE);
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  site = `http://localhost:${(server.address() as AddressInfo).port}/`;
  [service, model] = await Promise.all([startService(), startModelServer()]);
});
afterEach(async () => {
  await code?.close();
  code = undefined;
});
afterAll(async () => {
  server.closeAllConnections();
  server.close();
  model.close();
  await service.close();
});

/** Presses in the tab, in pixels of its page. */
async function press(page: Page, x: number, y: number): Promise<void> {
  const box = await page.locator('[data-view]').boundingBox();
  await page.mouse.click((box?.x ?? 0) + x, (box?.y ?? 0) + y);
}
const hasKeyboard = (page: Page) => page.evaluate(() => document.activeElement?.hasAttribute('data-view'));
const pageOf = (page: Page) => page.getByRole('tab', { name: 'Orders' });
const browsers = ({ application }: CodeWorkspace) =>
  runningPrograms().filter(({ command }) => command.join(' ').includes(application.folder)).length;

test('a page from a link takes a comment, lives on out of sight, and knows its user tomorrow', async () => {
  code = await openCodeWorkspace(service, [{ steps: [{ text: `It runs at ${site} now.` }] }]);
  const { page, say: write } = code;
  await write('Where?');
  await page.getByRole('link', { name: site }).click();
  await expect.poll(() => hasKeyboard(page)).toBe(true);
  // Delete on the tab itself would close it.
  await page.getByRole('button', { name: 'New tab' }).click();
  await pageOf(page).click();
  await expect.poll(() => hasKeyboard(page)).toBe(true);
  await press(page, 20, 20);
  await page.keyboard.type('Half');
  // A dialog takes the keyboard, and gives it back to the page.
  await press(page, 20, 120);
  await expect.poll(() => hasKeyboard(page)).toBe(false);
  await page.keyboard.press('Enter');
  await expect.poll(() => hasKeyboard(page)).toBe(true);

  await page.evaluate(() => history.pushState(null, '', '/chat'));
  await page.locator('[data-view]').waitFor({ state: 'detached' });
  await page.evaluate(() => history.pushState(null, '', '/code'));
  await pageOf(page).waitFor();
  await expect.poll(() => hasKeyboard(page)).toBe(true);
  const asked = cookies.length;

  await page.getByRole('button', { name: 'Comment on the page' }).click();
  await page.getByText('Click an element to comment on it.').waitFor();
  await press(page, 20, 70);
  const form = page.getByRole('form', { name: 'Comment' });
  await form.getByText('button#send · 200 × 40 · “Send”').waitFor();
  await form.getByRole('textbox').fill('Say “Keep”');
  await page.keyboard.press('Enter');
  const waits = () => code?.page.getByRole('group', { name: 'Browser comments' }).getByText('Say “Keep”').waitFor();
  await waits();
  // Nothing was loaded anew meanwhile.
  expect(cookies.length).toBe(asked);
  await page.keyboard.type('Please');
  await expect.poll(() => code?.composer.innerText()).toBe('Please');

  await page.getByRole('textbox', { name: 'Address' }).fill(`${site}moon.svg`);
  await page.keyboard.press('Enter');
  await page.getByRole('tab', { name: 'moon.svg' }).waitFor();
  await page.getByRole('button', { name: 'Comment on the page' }).click();
  await page.getByText('Click an element to comment on it.').waitFor();
  await press(page, 50, 50);
  await form.getByText('circle#moon · 100 × 100').waitFor();

  code = await code.restart();
  await waits();
  // The tab comes back by itself.
  await pageOf(code.page).waitFor();
  expect(cookies.at(-1)).toBe('signed=in');
  await code.page.getByRole('textbox', { name: 'Address' }).press('Enter');
  await expect.poll(() => code && hasKeyboard(code.page)).toBe(true);
  const left = code;
  await code.close();
  code = undefined;
  expect(browsers(left)).toBe(0);
});

test('a password goes to its site alone, a download is told, and closing asks like the page does', async () => {
  code = await openCodeWorkspace(service, [{ steps: [{ text: 'Hello.' }] }]);
  const { page, say: write } = code;
  await write('Hello');
  await page.getByRole('button', { name: 'Side panel' }).click();
  await page.getByPlaceholder('Search files or enter a URL').fill(`${site.replace('//', '//ada:boat@')}bookings`);
  await page.keyboard.press('Enter');
  const tab = page.getByRole('tab', { name: 'Boats today' });
  await tab.waitFor();
  const kept = () => page.evaluate(() => JSON.stringify([localStorage, sessionStorage]));
  expect(await kept()).toContain('/bookings');
  expect(await kept()).not.toContain('boat@');

  await press(page, 10, 10);
  await page.getByText('bookings.csv was saved in Downloads').waitFor();
  await press(page, 20, 60);
  await page.keyboard.type('Grace');
  for (const answer of ['Stay', 'Leave']) {
    await tab.getByRole('button', { name: 'Close' }).click();
    await pressButton(page, answer);
  }
  await tab.waitFor({ state: 'detached' });
});

test('an agent fills in a form, meets a dialog, takes a picture, and can be stopped', async () => {
  const execute = (...actions: [string, object][]) => ({
    description: 'Try the page',
    actions: actions.map(([tool, input]) => ({ tool: `browser.${tool}`, input })),
  });
  /** Tab and refs, as the model reads them in the answers. */
  const read = (results: string[]) => {
    const all = results.join('\n');
    const tabID = /tab_[a-f\d-]{36}/.exec(all)?.[0];
    return { tabID, ref: (name: string) => new RegExp(`(@e\\d+) \\[\\w+\\] "${name}"`).exec(all)?.[1] };
  };
  model.about('Try it', [
    call('execute', execute(['tabs.open', { url: site }])),
    call('execute', (results) => execute(['snapshot', { tabID: read(results).tabID }])),
    call('execute', (results) => {
      const { tabID, ref } = read(results);
      return execute(['fill', { tabID, ref: ref('Name'), text: 'Ada' }], ['click', { tabID, ref: ref('Send') }]);
    }),
    call('execute', (results) => {
      const { tabID } = read(results);
      return execute(['dialog', { tabID, action: 'accept' }], ['screenshot', { tabID }]);
    }),
    call('execute', (results) =>
      execute(['wait', { tabID: read(results).tabID, condition: 'text', text: 'Never', timeoutMs: 60_000 }]),
    ),
    say('Not reached.'),
  ]);
  code = await openCodeWorkspace(service, [], { env: model.env });
  const { page } = code;
  await code.say('Try it');
  await code.allow();
  await page.getByRole('tab', { name: 'true' }).waitFor();
  const told = () => model.requests.at(-1)?.body ?? '';
  await expect.poll(told).toContain('data:image/png;base64,');
  expect(told()).toContain('Really?');
  const banner = page.getByRole('status').filter({ hasText: 'Varnok is using this page' });
  await banner.getByRole('button', { name: 'Stop' }).click();
  await banner.waitFor({ state: 'detached' });
  await page.getByText('Stopped', { exact: true }).waitFor();
});
