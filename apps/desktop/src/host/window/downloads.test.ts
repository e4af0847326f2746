import { readdir } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { chromium } from 'playwright';
import { expect, test, vi } from 'vitest';
import { freePort } from '../../../../../tests/support/application';
import { startDesktop } from '../system/test-desktop';
import { openTestWindow } from '../test-window';

test('the window tells where a download is', async () => {
  const desktop = await startDesktop();
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', `unix:path=${desktop.address}`);
  const devToolsPort = await freePort();
  const link = '<a href="data:,boats" download="boats.txt">Download</a>';
  const serve = () => new Response(link, { headers: { 'content-type': 'text/html' } });
  const opened = await openTestWindow({ devToolsPort, serve });
  // By default the driver would take all downloads itself.
  const driver = await chromium.connectOverCDP(`http://127.0.0.1:${devToolsPort}`, { noDefaults: true });
  await driver.contexts()[0]?.pages()[0]?.getByText('Download').click();
  await expect.poll(() => desktop.calls.join()).toMatch(/Download finished[^]*boats\.txt/);
  expect(await readdir(join(homedir(), 'Downloads'))).toContain('boats.txt');
  await driver.close();
  await opened.end();
  desktop.close();
  vi.unstubAllEnvs();
});
