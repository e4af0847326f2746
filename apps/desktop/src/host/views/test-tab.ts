import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Browser, CDPSession, Page } from 'playwright';
import { afterAll, beforeAll, beforeEach, expect } from 'vitest';
import { connect, freePort } from '../../../../../tests/support/application';
import type { WebView } from '../application-host';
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
export const PLACE = { x: 100, y: 50, width: 500, height: 400 };
/** Where the site's parts are in the window. */
export const AT = {
  name: [130, 80],
  copy: [400, 80],
  list: [130, 120],
  link: [125, 160],
  ask: [130, 200],
  files: [130, 240],
  call: [125, 280],
} as const;

/* For a file of tests of browser tabs: they share a window with one tab, in which each finds the site as it was. */

export let opened: TestWindow;
let browser: Browser;
export let page: Page;
export let driver: CDPSession;
let server: Server;
export let site: string;
export let view: WebView;
/** Forms that the site has got. */
export let orders = 0;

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

export const click = (at: readonly [number, number], button: 'left' | 'right' | 'middle' = 'left') =>
  page.mouse.click(...at, { button });
/** Reads the site as its own scripts do. */
export async function inSite(expression: string, tab = view): Promise<unknown> {
  const session = await tab.devTools();
  const { result } = (await session.send('Runtime.evaluate', { expression, returnByValue: true })) as {
    result: { value: unknown };
  };
  return result.value;
}
