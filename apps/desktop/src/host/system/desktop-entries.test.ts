import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { desktopEntry, opensAtLogin, setOpenAtLogin } from './desktop-entries';

const folder = await mkdtemp(join(tmpdir(), 'varnok-entries-'));
afterEach(async () => {
  vi.unstubAllEnvs();
  await rm(folder, { recursive: true, force: true });
});

test('a folder with any name is started as one word', () => {
  expect(desktopEntry('/home/a b/100% "$x"', [])).toContain('Exec="/home/a b/100%% \\\\"\\\\$x\\\\"/varnok" %u\n');
});

test('opening at login is switched here and by the desktop', async () => {
  vi.stubEnv('XDG_CONFIG_HOME', folder);
  const file = join(folder, 'autostart/varnok.desktop');
  expect(await opensAtLogin()).toBe(false);
  await setOpenAtLogin('/opt/varnok', true);
  expect(await opensAtLogin()).toBe(true);
  await writeFile(file, `${await readFile(file, 'utf8')}X-GNOME-Autostart-enabled=false\n`);
  expect(await opensAtLogin()).toBe(false);
  await setOpenAtLogin('/opt/varnok', true);
  expect(await opensAtLogin()).toBe(true);
  await setOpenAtLogin('/opt/varnok', false);
  expect(await opensAtLogin()).toBe(false);
});
