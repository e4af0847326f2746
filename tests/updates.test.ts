import { execFile, spawn } from 'node:child_process';
import { generateKeyPairSync } from 'node:crypto';
import { cp, mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { promisify } from 'node:util';
import { chromium } from 'playwright';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { chromiumPath } from '../scripts/chromium.js';
import { connect, freePort } from './support/application';

const script = (name: string, ...args: string[]) =>
  promisify(execFile)(process.execPath, [fileURLToPath(new URL(`../scripts/${name}`, import.meta.url)), ...args]);

let base: string;
let port: number;
const at = (...path: string[]) => join(base, ...path);

/** A key of our own, version 1.0.0 installed, and 1.1.0 published after it. */
beforeAll(async () => {
  base = await mkdtemp(join(tmpdir(), 'varnok-installed-'));
  const { publicKey, privateKey } = generateKeyPairSync('rsa', {
    modulusLength: 2048,
    publicKeyEncoding: { type: 'spki', format: 'pem' },
    privateKeyEncoding: { type: 'pkcs8', format: 'pem' },
  });
  await writeFile(at('public.pem'), publicKey);
  await writeFile(at('private.pem'), privateKey);
  await script(
    'package.js',
    '--out',
    at('Varnok'),
    '--version',
    '1.0.0',
    '--update-key',
    at('public.pem'),
    '--as-built',
  );
  const publish = (app: string) =>
    script('release-feed.js', '--key', at('private.pem'), '--app', app, '--out', at('feed'));
  await publish(at('Varnok'));
  await cp(at('Varnok'), at('newer'), { recursive: true });
  await writeFile(at('newer/application.json'), '{"version":"1.1.0"}');
  await publish(at('newer'));

  // An installed application reads no switches for tests, but takes the browser that it finds.
  port = await freePort();
  await mkdir(at('bin'));
  const browser = `#!/bin/sh\nexec '${chromiumPath()}' --headless=new --remote-debugging-port=${port} "$@"\n`;
  await writeFile(at('bin/chromium'), browser, { mode: 0o755 });
});
afterAll(async () => {
  // The application that an update started is nobody's child.
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`).catch(() => undefined);
  await browser?.newBrowserCDPSession().then((session) => session.send('Browser.close'));
  await rm(base, { recursive: true, force: true, maxRetries: 10 });
});

const askService = async () => (await fetch('/api/quota')).status;

test('an installed application refuses a broken release, takes a good one and comes back as it', async () => {
  const child = spawn(at('Varnok/varnok'), [], {
    stdio: 'ignore',
    env: {
      ...process.env,
      PATH: `${at('bin')}:${process.env.PATH}`,
      HOME: at('home'),
      XDG_CONFIG_HOME: at('home/.config'),
      XDG_DATA_HOME: at('home/.local/share'),
      VARNOK_DESKTOP_FEED: at('feed'),
      VARNOK_DESKTOP_UPDATE_DELAY_MS: '600000',
    },
  });
  const ended = new Promise((resolve) => child.on('exit', resolve));
  const [browser, page] = await connect(port);
  const ask = () =>
    page.evaluate(async () => {
      const { prefs, update } = window.varnokDesktop;
      const found = await prefs.checkForUpdates();
      return [found, await update.ready()];
    });
  await expect
    .poll(() => page.evaluate(() => window.varnokDesktop.prefs.get()))
    .toMatchObject({
      version: '1.0.0',
      development: false,
      updates: true,
    });
  // The service that came with it is there; it only wants to know who asks.
  expect(await page.evaluate(askService)).toBe(401);

  const manifest = await readFile(at('feed/varnok-desktop.json'), 'utf8');
  await writeFile(at('feed/varnok-desktop.json'), manifest.replace('1.1.0', '1.2.0'));
  expect(await ask()).toEqual(['error', null]);
  await writeFile(at('feed/varnok-desktop.json'), manifest);
  expect(await ask()).toEqual(['ready', '1.1.0']);
  expect(await page.evaluate(() => window.varnokDesktop.update.restart())).toBe('restarting');
  await ended;
  await browser.close();

  const [, newPage] = await connect(port);
  await expect
    .poll(() => newPage.evaluate(() => window.varnokDesktop.prefs.get()))
    .toMatchObject({
      version: '1.1.0',
      update: null,
    });
  expect(await newPage.evaluate(askService)).toBe(401);
  const log = await readFile(at('home/.config/Varnok/updates.log'), 'utf8');
  expect(log.replaceAll(/^\S+ /gm, '').trim().split('\n')).toEqual([
    'error Update manifest signature is invalid',
    'update 1.0.0 -> 1.1.0 ready (delta)',
  ]);
});
