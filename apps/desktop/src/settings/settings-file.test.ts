import { readdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { testFolder } from '@varnok/common/test-folder';
import { expect, test, vi } from 'vitest';
import { defaultPreferences } from '../shared/preferences';
import { loadSettings, readSettings } from './settings-file';

async function file(text?: string) {
  const folder = await testFolder();
  const path = join(folder, 'desktop-settings.json');
  if (text !== undefined) await writeFile(path, text);
  return { folder, path };
}

test('wrong fields fall back one by one', () => {
  const stored = {
    theme: 'sepia',
    bounds: { x: 1, y: 2, width: 3 },
    projects: ['work', '/work', 5],
    preferences: { startIn: 'code' },
  };
  expect(readSettings(stored)).toEqual({
    theme: 'system',
    signedIn: false,
    bounds: undefined,
    projects: ['/work'],
    hiddenProjects: [],
    preferences: { ...defaultPreferences(), startIn: 'code' },
  });
});

test('changes made together are all on disk, the last one wins', async () => {
  const { path } = await file();
  const applyTheme = vi.fn();
  const settings = loadSettings(path, applyTheme);
  settings.setTheme('dark');
  settings.setBounds({ x: 1, y: 2, width: 800, height: 600, maximized: true });
  const first = settings.setPreferences({ notifications: { sound: true } });
  const second = settings.setPreferences({ codeAppearance: { textSize: 'large' }, confirmClose: false });
  expect((await first).notifications).toEqual({ ...defaultPreferences().notifications, sound: true });
  expect((await second).notifications.sound).toBe(true);
  expect(applyTheme.mock.calls).toEqual([['system'], ['dark']]);

  const again = loadSettings(path, applyTheme);
  expect(again.theme()).toBe('dark');
  expect(again.bounds()).toEqual(settings.bounds());
  expect(again.preferences()).toEqual(await second);
});

test('projects: the newest first, one entry whatever its letter case, hidden or listed', async () => {
  const { path } = await file(JSON.stringify({ projects: ['/a', '/Work'], hiddenProjects: ['/old'] }));
  const settings = loadSettings(path, () => {});
  settings.rememberProject('/work');
  settings.rememberProject('/old');
  settings.hideProject('/A');
  expect(settings.projects()).toEqual(['/old', '/work']);
  expect(settings.hiddenProjects()).toEqual(['/A']);
  await settings.saved();
});

test.each(['{"theme": "da', '[]', 'null', '"text"'])('a broken file (%s) is kept aside, once', async (text) => {
  const { folder, path } = await file(text);
  const settings = loadSettings(path, () => {});
  expect(settings.preferences()).toEqual(defaultPreferences());
  settings.setTheme('light');
  settings.setTheme('dark');
  await settings.saved();
  expect((await readdir(folder)).sort()).toEqual(['desktop-settings.json', 'desktop-settings.json.unreadable']);
  expect(await readFile(`${path}.unreadable`, 'utf8')).toBe(text);
  expect(loadSettings(path, () => {}).theme()).toBe('dark');
});
