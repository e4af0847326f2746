import { mkdir, mkdtemp, readdir, readFile, writeFile } from 'node:fs/promises';
import { request } from 'node:https';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { afterEach, expect, test } from 'vitest';
import { type Application, type ApplicationOptions, startApplication } from './support/application';
import { press, questionText } from './support/interface-page';
import { serverPort } from './support/running-programs';

let running: Application | undefined;
const start = async (options?: ApplicationOptions) => {
  running = await startApplication(options);
  return running;
};
afterEach(async () => {
  await running?.close();
  running = undefined;
});

const route = ({ page }: Application) => page.evaluate(() => location.pathname + location.search);

test('a first start shows Chat; settings are kept for the next one', async () => {
  const first = await start();
  await expect.poll(() => route(first)).toBe('/chat');
  const changed = await first.page.evaluate(async () => {
    const { prefs, setTheme } = window.varnokDesktop;
    await setTheme('dark');
    return prefs.set({ startIn: 'create', notifications: { sound: true } });
  });
  expect(changed).toMatchObject({ startIn: 'create', notifications: { sound: true, chat: true } });
  await first.close({ keep: true });

  const second = await start({ folder: first.folder });
  await expect.poll(() => route(second)).toBe('/create');
  expect(await second.page.evaluate(() => document.documentElement.dataset.varnokTheme)).toBe('dark');
});

test('deep links: at the start, from a second start, and broken ones', async () => {
  const application = await start({ args: ['varnok://code?x=1'] });
  await expect.poll(() => route(application)).toBe('/code?x=1');
  expect(await application.startAgain('varnok://create/anything')).toBe(0);
  await expect.poll(() => route(application)).toBe('/create');
  for (const link of ['varnok://settings', 'varnok://[', 'varnok://chat?c=%2F', '']) {
    expect(await application.startAgain(link)).toBe(0);
  }
  await wait(200);
  await expect.poll(() => route(application)).toBe('/create');
});

test('a broken settings file is kept aside and the defaults hold', async () => {
  const first = await start();
  await first.close({ keep: true });
  await writeFile(join(first.userData, 'desktop-settings.json'), '{"theme": "dark", "proj');
  const second = await start({ folder: first.folder });
  await expect.poll(() => route(second)).toBe('/chat');
  await second.page.evaluate(() => window.varnokDesktop.setTheme('light'));
  await second.close({ keep: true });
  const kept = await readdir(first.userData);
  expect(kept.filter((name) => name.startsWith('desktop-settings'))).toHaveLength(2);
  expect(JSON.parse(await readFile(join(first.userData, 'desktop-settings.json'), 'utf8')).theme).toBe('light');
  running = await startApplication({ folder: first.folder });
});

/** Asks to close the window, as its button does. */
function closeWindow({ page }: Application): void {
  // Otherwise the test driver answers the browser's own question.
  page.on('dialog', () => {});
  void page.close({ runBeforeUnload: true }).catch(() => {});
}

test('unsaved changes are asked about before closing and before quitting', async () => {
  const application = await start();
  await application.page.evaluate(() => {
    window.addEventListener('beforeunload', (event) => event.preventDefault());
  });
  closeWindow(application);
  await expect.poll(() => questionText(application.page)).toContain('Discard unsaved changes?');
  await press(application.page, 'Keep editing');
  application.process.kill('SIGTERM');
  await expect.poll(() => questionText(application.page)).toContain('Your changes have not been saved.');
  await press(application.page, 'Discard changes');
  await application.ended;
});

test('work in progress is asked about before closing', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'varnok-test-'));
  const script = join(folder, 'model.json');
  await writeFile(script, JSON.stringify({ turns: [{ again: true, steps: [{ wait: 60_000, text: 'Late.' }] }] }));
  const application = await start({ folder, env: { VARNOK_MODEL_SCRIPT: script } });
  const project = join(folder, 'project');
  await mkdir(project);
  await application.page.evaluate(async (directory) => {
    const { code } = window.varnokDesktop;
    await code.addFolder(directory);
    await code.call('project.open', { directory });
    const choice = { kind: 'auto', profile: 'balanced' } as const;
    const message = { session: null, id: `msg_${'0'.repeat(32)}`, text: 'Begin', images: [], files: [], skills: [] };
    const working = new Promise<void>((resolve) => {
      code.onEvent((_, data) => {
        if (data && typeof data === 'object' && 'working' in data && data.working === true) resolve();
      });
    });
    await code.call('session.send', { directory, choice, ...message });
    await working;
  }, project);
  closeWindow(application);
  await expect.poll(() => questionText(application.page)).toContain('Code is still working');
  await press(application.page, 'Cancel');
  closeWindow(application);
  await press(application.page, 'Close');
  await application.ended;
});

test('a Code home that is set wrongly stops Code alone', async () => {
  const { page } = await start({ env: { VARNOK_CODE_HOME: 'relative' } });
  const answer = page.evaluate(() => window.varnokDesktop.code.call('host.info'));
  await expect(answer).rejects.toThrow('VARNOK_CODE_HOME must be an absolute path');
});

function statusFor(port: number, path: string, headers: Record<string, string>): Promise<number | undefined> {
  return new Promise((resolve, reject) => {
    const asked = request({ host: '127.0.0.1', port, path, headers, rejectUnauthorized: false }, (answer) => {
      answer.resume();
      resolve(answer.statusCode);
    });
    asked.on('error', reject).end();
  });
}

test('other programs get 403, and paths that climb out of the interface nothing', async () => {
  const application = await start();
  const port = serverPort(application.userData);
  const page = { host: 'app.varnok.localhost', origin: 'https://app.varnok.localhost' };
  const upgrade = { ...page, connection: 'upgrade', upgrade: 'websocket', 'sec-websocket-version': '13' };
  for (const path of ['/', '/api/quota', '/local-file?path=/etc/passwd']) {
    expect(await statusFor(port, path, page)).toBe(403);
  }
  expect(await statusFor(port, '/host-bridge', { ...upgrade, 'sec-websocket-key': btoa('0123456789abcdef') })).toBe(
    403,
  );

  const statuses = await application.page.evaluate(async () => {
    const paths = ['/%2e%2e/programs/desktop.js', '/..%2fprograms%2fdesktop.js', '/local-file?path=/etc/passwd'];
    return Promise.all(paths.map(async (path) => (await fetch(path)).status));
  });
  expect(statuses).toEqual([404, 404, 404]);
});

test('a crashed page comes back; after a crash of the whole application the next start works', async () => {
  const first = await start();
  const session = await first.page.context().newCDPSession(first.page);
  void session.send('Page.crash').catch(() => {});
  await first.page.waitForEvent('crash');
  const page = await first.connectAgain();
  expect(await page.evaluate(() => window.varnokDesktop.platform)).toBe(process.platform);
  first.process.kill('SIGKILL');
  await first.ended;
  const second = await start({ folder: first.folder });
  await expect.poll(() => route(second)).toBe('/chat');
});
