import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { ApplicationHost, MainWindow } from './application-host';
import { startHost } from './start-host';

const folder = await mkdtemp(join(tmpdir(), 'varnok-host-'));
let host: ApplicationHost;
let window: MainWindow;
let exited: Promise<number>;

beforeAll(async () => {
  let exit = (_code: number) => undefined as void;
  exited = new Promise((resolve) => (exit = resolve));
  const t = performance.now();
  host = startHost({
    packaged: true,
    version: '1.2.3',
    folder,
    resources: folder,
    userData: join(folder, 'data'),
    headless: true,
    exit,
  });
  await host.app.takeLock();
  console.log('lock', performance.now() - t);
  host.pages.serve(async (request) => new Response(`<title>Test</title><p>${new URL(request.url).pathname}`, { headers: { 'content-type': 'text/html' } }));
  host.pages.handle('echo', (_sender, ...values) => values);
  await host.pages.grant(['media', 'clipboard-write']);
  window = await host.pages.openMainWindow({
    size: { width: 1280, height: 820 },
    minimumSize: { width: 720, height: 520 },
    title: 'Varnok',
    frame: { background: '#000000', symbols: '#ebebeb', titleBarHeight: 56 },
    bridgeScript: 'window.bridge = bridgeClient;',
  });
  console.log('window', performance.now() - t);
  const painted = new Promise<void>((resolve) => window.onFirstFrame(resolve));
  await window.load(`${host.pages.appOrigin}/first`);
  console.log('loaded', performance.now() - t);
  await painted;
  console.log('painted', performance.now() - t, window.url, window.restoredBounds);
}, 30_000);

afterAll(async () => {
  host.app.quit();
  await exited;
  await rm(folder, { recursive: true, force: true });
});

test('works', async () => {
  expect(window.url).toBe('https://app.varnok.localhost/first');
  console.log(await window.hasUnsavedChanges(), host.desktop.dark, await host.desktop.workAreas());
});
