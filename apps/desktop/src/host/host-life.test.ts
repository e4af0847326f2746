import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { mkdtemp, readlink, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { chromiumPath } from '../../../../scripts/chromium.js';
import type { MainWindow } from './application-host';
import { takeLock } from './single-instance';
import { openTestWindow, TEST_WINDOW, type TestWindow } from './test-window';

const open: TestWindow[] = [];
const start = async (options?: Parameters<typeof openTestWindow>[0]) => {
  const window = await openTestWindow(options);
  open.push(window);
  return window;
};
afterEach(async () => {
  await Promise.all(open.splice(0).map((window) => window.end()));
});

/** Process of the browser that draws the window. */
async function browserOf({ folder }: TestWindow): Promise<number> {
  const lock = await readlink(join(folder, 'data/window/SingletonLock'));
  return Number(lock.split('-').at(-1));
}
const heard = (event: MainWindow['onClosed']) => new Promise<void>((resolve) => event(resolve));

test('quitting asks, closes the window and ends; each attempt runs the whole way', async () => {
  const { host, main, exited, folder } = await start();
  const steps: string[] = [];
  let refused = true;
  host.app.onBeforeQuit((attempt) => {
    steps.push('before');
    if (refused) attempt.cancel();
  });
  main.onCloseRequest(() => steps.push('close'));
  main.onClosed(() => {
    steps.push('closed');
    // As the shell does when its last window has closed.
    host.app.quit();
  });
  host.app.onWillQuit(({ finish }) => {
    steps.push('will');
    finish(startNext());
  });
  /** Another start gets the place, and needn't wait until this process is gone. */
  async function startNext() {
    const lock = await takeLock(join(folder, 'data'), [], () => true);
    steps.push(lock ? 'next' : 'lost');
    lock?.release();
  }
  host.app.quit();
  refused = false;
  host.app.quit();
  expect(await exited).toBe(0);
  expect(steps).toEqual(['before', 'before', 'close', 'closed', 'will', 'next']);
});

test('a window that refuses to close keeps the application', async () => {
  const { host, main } = await start();
  const stop = main.onCloseRequest((request) => request.cancel());
  host.app.quit();
  main.close();
  expect(main.destroyed).toBe(false);
  stop();
});

test('a closed window can be followed by another', async () => {
  const { host, main } = await start();
  const closed = heard(main.onClosed);
  main.close();
  await closed;
  const next = await host.pages.openMainWindow(TEST_WINDOW);
  await next.load(host.pages.appOrigin);
  expect([main.destroyed, next.destroyed, next.url]).toEqual([true, false, `${host.pages.appOrigin}/`]);
});

test('a window that comes back maximized knows where it lay before', async () => {
  const { host, main } = await start();
  main.maximize();
  await expect.poll(() => main.state).toBe('maximized');
  const closed = heard(main.onClosed);
  main.close();
  await closed;
  const bounds = { x: 100, y: 80, width: 900, height: 700 };
  const next = await host.pages.openMainWindow({ ...TEST_WINDOW, bounds });
  expect([next.state, next.restoredBounds]).toEqual(['maximized', bounds]);
});

/** Folder for the socket of a browser, among the system's temporary ones. */
const socketFolder = async (profile: string) => dirname(await readlink(join(profile, 'SingletonSocket')));

test('a browser that dies closes the window, and leaves no temporary folder behind', async () => {
  const window = await start();
  const temporary = await socketFolder(join(window.folder, 'data/window'));
  expect(existsSync(temporary)).toBe(true);
  const closed = heard(window.main.onClosed);
  process.kill(await browserOf(window), 'SIGKILL');
  await closed;
  expect(window.main.destroyed).toBe(true);
  await expect.poll(() => existsSync(temporary)).toBe(false);
});

test('a browser that does not come up, as without a display, is named', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'varnok-host-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  const program = join(folder, 'chromium');
  await writeFile(program, '#!/bin/sh\nexit 1\n', { mode: 0o755 });
  vi.stubEnv('PATH', folder);
  onTestFinished(() => void vi.unstubAllEnvs());
  await expect(openTestWindow({ folder })).rejects.toThrow(`${program} ended before it had a window`);
});

test('a browser left over from a crash does not hold up the next start', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'varnok-host-'));
  const profile = join(folder, 'data/window');
  // One that nobody drives any more, frozen, and with the lock of the profile.
  const program = chromiumPath() ?? 'none';
  const flags = ['--headless=new', '--no-sandbox', `--user-data-dir=${profile}`, '--remote-debugging-port=0'];
  const old = spawn(program, flags, { stdio: 'ignore' });
  const ended = once(old, 'exit');
  await expect.poll(() => readlink(join(profile, 'SingletonLock')).catch(() => '')).toContain(`-${old.pid}`);
  // A moment after the lock.
  await expect.poll(() => socketFolder(profile).catch(() => '')).not.toBe('');
  const temporary = await socketFolder(profile);
  old.kill('SIGSTOP');
  await start({ folder });
  await ended;
  expect(existsSync(temporary)).toBe(false);
});

test('a hundred megabytes go there and back while small requests are answered', async () => {
  // The page itself measures: a driver of the browser would copy every byte as well.
  const work = async () => {
    const bytes = new Uint8Array(100 * 1024 * 1024);
    for (let index = 0; index < bytes.length; index += 4096) bytes[index] = index >> 12;
    let waiting = true;
    const large = window.bridge.request('echo', bytes).finally(() => {
      waiting = false;
    });
    let answered = 0;
    while (waiting) {
      await window.bridge.request('echo', 1);
      answered += 1;
    }
    const back = (await large) as Uint8Array;
    const same = back.length === bytes.length && back.every((byte, index) => byte === bytes[index]);
    await window.bridge.request('result', same, answered);
  };
  const page = `<!doctype html><script>(${work})()</script>`;
  const { host, main } = await start({
    serve: ({ url }) =>
      url.endsWith('/work') ? new Response(page, { headers: { 'content-type': 'text/html' } }) : undefined,
  });
  host.pages.handle('echo', (_sender, value) => value);
  const result = new Promise<unknown[]>((resolve) => {
    host.pages.handle('result', (_sender, ...values) => resolve(values));
  });
  await main.load(`${host.pages.appOrigin}/work`);
  const [same, answered] = await result;
  expect(same).toBe(true);
  // Behind the large one only the last few would be.
  expect(answered).toBeGreaterThan(10);
});
