import { mkdtemp, readlink, rm } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { chromiumPath } from '../../../../../scripts/chromium.js';
import type { HiddenPage } from '../application-host';
import { type HeadlessBrowser, headlessBrowser } from './headless-browser';
import { openHiddenPage } from './hidden-page';

let folder: string;
let browser: HeadlessBrowser;

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'varnok-hidden-'));
  browser = headlessBrowser({ program: chromiumPath(), profile: join(folder, 'profile'), idleMs: 300 });
});
afterAll(async () => {
  await browser.end();
  await rm(folder, { recursive: true, force: true, maxRetries: 5 });
});

async function open(): Promise<HiddenPage> {
  const page = await openHiddenPage(browser);
  onTestFinished(() => page.close());
  return page;
}
/** Process of the browser, when one runs. */
async function processId(): Promise<number | undefined> {
  const lock = await readlink(join(folder, 'profile/SingletonLock')).catch(() => undefined);
  return lock === undefined ? undefined : Number(lock.split('-').at(-1));
}

const DOT = 'data:image/gif;base64,R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7';

test('a document of any size is drawn as asked, and its size is that of the page', async () => {
  const page = await open();
  await page.devTools.send('Emulation.setDeviceMetricsOverride', {
    width: 300,
    height: 200,
    deviceScaleFactor: 2,
    mobile: false,
  });
  await page.setDocument(`<!doctype html><img src="${DOT}"><!--${'x'.repeat(5_000_000)}-->`);
  const seen = 'Promise.resolve([innerWidth, document.images[0].naturalWidth, document.compatMode])';
  expect(await page.evaluate(seen)).toEqual([300, 1, 'CSS1Compat']);
  const { data } = (await page.devTools.send('Page.captureScreenshot', { format: 'png' })) as { data: string };
  const png = Buffer.from(data, 'base64');
  expect([png.readUInt32BE(16), png.readUInt32BE(20)]).toEqual([600, 400]);
  await expect(page.evaluate('nothing.there')).rejects.toThrow('ReferenceError');
});

test('no document reaches the network or runs a script, however it tries', async () => {
  let reached = 0;
  const server = createServer((_request, answer) => answer.end()).on('connection', () => (reached += 1));
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => void server.close());
  const there = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const page = await open();
  const tries = [
    `<link rel="preconnect" href="${there}"><link rel="stylesheet" href="${there}/a.css"><img src="${there}/a.png">`,
    `<iframe src="${there}"></iframe><p style="background: url(${there}/b.png)">text`,
    `<meta http-equiv="refresh" content="0;url=${there}">`,
    '<meta http-equiv="refresh" content="0;url=about:blank">',
    `<script>document.title = 'ran'</script><img src="x" onerror="document.title = 'ran'">`,
  ];
  for (const html of tries) {
    // One that leaves for another page fails; the policy holds again for the next.
    await page.setDocument(html).catch(() => undefined);
    await new Promise((resolve) => setTimeout(resolve, 200));
    expect(await page.evaluate('document.title')).toBe('');
  }
  expect(reached).toBe(0);
});

test('a page that never ends its work is closed, and others go on', async () => {
  const [hanging, other] = await Promise.all([open(), open()]);
  const work = hanging.evaluate('while (true);').catch((error: Error) => error.message);
  hanging.close();
  hanging.close();
  expect(await work).toContain('gone');
  expect([hanging.destroyed, other.destroyed, await other.evaluate('1 + 1')]).toEqual([true, false, 2]);
});

test('a browser that dies fails the work in hand, and the next page starts another', async () => {
  const page = await open();
  const work = page.evaluate('new Promise(() => {})').catch((error: Error) => error.message);
  process.kill((await processId()) ?? expect.fail('No process'), 'SIGKILL');
  expect(await work).toContain('the browser has ended');
  await expect.poll(() => page.destroyed).toBe(true);
  const next = await open();
  expect(await next.evaluate('1 + 1')).toBe(2);
});

test('it ends when nobody has needed it for a while', async () => {
  const page = await openHiddenPage(browser);
  expect(await processId()).toBeGreaterThan(0);
  page.close();
  await expect.poll(processId).toBeUndefined();
});
