import { setTimeout as pause } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import { appears, press, questionText } from '../../../../../tests/support/interface-page';
import type { WebView } from '../application-host';
import { inSite, opened, orders, PLACE, page, site, view } from './test-tab';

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
  // The tab hears of the answer a little later.
  await pause(300);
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
