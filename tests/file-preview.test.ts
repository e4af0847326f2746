import { once } from 'node:events';
import { createServer } from 'node:http';
import { previewSite } from '@varnok/service/preview/preview-site';
import { type Browser, chromium, type Page } from 'playwright';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { chromiumPath } from '../scripts/chromium.js';

const APPLICATION = 'https://app.varnok.localhost';
let browser: Browser;
let site: string;
const requests: string[] = [];
const server = createServer((request, response) => {
  if (request.url !== '/') requests.push(request.url ?? '');
  previewSite(request, response);
}).listen(0, '127.0.0.1');

beforeAll(async () => {
  if (!server.listening) await once(server, 'listening');
  const address = server.address();
  site = `http://127.0.0.1:${typeof address === 'object' && address?.port}`;
  // The application's page is on this computer, which a page made up here can't claim.
  const args = ['--disable-features=LocalNetworkAccessChecks'];
  browser = await chromium.launch({ executablePath: chromiumPath(), args });
});
afterAll(async () => {
  await browser.close();
  server.close();
});

/** A page at the application's address that shows a file and notes what its frame says. */
async function open(content: string, origin = APPLICATION): Promise<{ page: Page; heard: () => Promise<unknown> }> {
  const page = await browser.newPage();
  const html = `<button>Before</button>
    <iframe name="preview" src="${site}/#n1" sandbox="allow-scripts allow-same-origin"></iframe>
    <script>
      heard = [];
      addEventListener('message', ({ data }) => heard.push(data));
      document.querySelector('iframe').onload = ({ target }) =>
        target.contentWindow.postMessage({ type: 'varnok-file-preview', nonce: 'n1', content: ${JSON.stringify(content).replaceAll('</', '<\\/')} }, '*');
    </script>`;
  await page.route(`${origin}/`, (route) => route.fulfill({ contentType: 'text/html', body: html }));
  await page.goto(`${origin}/`);
  return { page, heard: () => page.evaluate('heard') };
}
const inner = (page: Page) => page.frameLocator('iframe').frameLocator('iframe');

test('a file runs on its own, reaches nothing, and gives keys back', async () => {
  const { page, heard } =
    await open(`<!doctype html><title>File</title><p id="p"></p><button onclick="location.href = '${site}/left'">Leave</button>
    <img src="${site}/picture"><script>
      const note = (text) => { p.textContent += text; };
      note(document.compatMode);
      fetch('${site}/fetched').catch(() => note(' no fetch'));
      try { parent.parent.document; } catch { note(' no parent'); }
      try { localStorage; } catch { note(' no storage'); }
    </script>`);
  await expect.poll(() => inner(page).locator('#p').textContent()).toBe('CSS1Compat no parent no storage no fetch');
  await inner(page).getByRole('button').focus();
  await page.keyboard.press('Tab');
  await page.keyboard.press('Shift+Tab');
  await page.keyboard.press('Escape');
  await expect.poll(heard).toEqual([
    { type: 'varnok-preview-tab', backward: false, nonce: 'n1' },
    { type: 'varnok-preview-tab', backward: true, nonce: 'n1' },
    { type: 'varnok-preview-escape', nonce: 'n1' },
  ]);
  await inner(page).getByRole('button').click();
  await page.waitForTimeout(300);
  expect(requests).toEqual([]);
  await page.close();
});

test('a drawing is shown, and no other site can have anything shown', async () => {
  const { page } = await open(
    '<?xml version="1.0"?><svg viewBox="0 0 9 9"><title>Star</title><rect width="9" height="9"/></svg>',
  );
  await inner(page).locator('rect').waitFor();
  await page.close();
  const other = await open('<p>Hello</p>', 'https://evil.example');
  await other.page.waitForTimeout(300);
  expect(await other.page.frameLocator('iframe').locator('iframe').count()).toBe(0);
  await other.page.close();
});
