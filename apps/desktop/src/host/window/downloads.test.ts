import { readdir } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { chromium } from 'playwright';
import { expect, test, vi } from 'vitest';
import { freePort } from '../../../../../tests/support/application';
import { openTestWindow } from '../test-window';

const notify = vi.hoisted(() => vi.fn());
vi.mock('../system/notices', () => ({ notices: () => notify }));

test('the window tells where a download is', async () => {
  const devToolsPort = await freePort();
  const link = '<a href="data:,boats" download="boats.txt">Download</a>';
  const serve = () => new Response(link, { headers: { 'content-type': 'text/html' } });
  const opened = await openTestWindow({ devToolsPort, serve });
  // By default the driver would take all downloads itself.
  const driver = await chromium.connectOverCDP(`http://127.0.0.1:${devToolsPort}`, { noDefaults: true });
  await driver.contexts()[0]?.pages()[0]?.getByText('Download').click();
  const notice = { title: 'Download finished', body: 'boats.txt', silent: true };
  await expect.poll(() => notify.mock.calls).toEqual([[notice, expect.any(Function)]]);
  expect(await readdir(join(homedir(), 'Downloads'))).toContain('boats.txt');
  await driver.close();
  await opened.end();
});
