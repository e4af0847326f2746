/*
 * Exercises the folder rules with a temporary home, while settings, dialogs and desktop are
 * replaced by arrays that record what happens. Each test makes its own set-up, so changes to these
 * lists stay within it. Most paths needn't exist, since only `projects()` looks at the disk.
 */
import { join } from 'node:path';
import { codePaths } from '@varnok/common/code-paths';
import { testFolder } from '@varnok/common/test-folder';
import { expect, test } from 'vitest';
import type { FileChoice, MainWindow } from '../host/application-host';
import { createFolders, folderKey } from './folders';

async function setUp({ known = [] as string[], chosen = '', packaged = false } = {}) {
  const home = await testFolder();
  const paths = codePaths(join(home, 'code'));
  // `gone` is never created, so `projects()` has to leave it out.
  const projects: string[] = [home, join(home, 'gone')];
  const hidden = ['/hidden'];
  const choices: FileChoice[] = [];
  const opened: string[] = [];
  const folders = createFolders({
    settings: {
      projects: () => projects,
      hiddenProjects: () => hidden,
      rememberProject: (folder) => void projects.unshift(folder),
      hideProject: (folder) => void hidden.unshift(folder),
    },
    paths,
    code: { call: async () => known.map((directory) => ({ directory })) },
    host: {
      app: { packaged },
      dialogs: {
        choose: async (_window, choice) => {
          choices.push(choice);
          // `CACHE` stands for the cache path, which a test can't know before the temporary home
          // exists. An empty choice becomes undefined, like a dialog that was cancelled.
          return chosen.replace('CACHE', paths.cache) || undefined;
        },
      },
      desktop: { openPath: async (path) => void opened.push(path) },
    },
    window: () => ({}) as MainWindow,
  });
  // These are the same arrays that the settings write to, so a test sees each change; new entries
  // come first.
  return { folders, home, projects, hidden, choices, opened };
}

test('opened, known and handed-out folders are allowed, and nothing around them', async () => {
  const { folders, home } = await setUp({ known: ['/known', '/hidden'] });
  expect(await folders.projects()).toEqual([home]);
  // The host's projects are allowed only after `knownProjects()` has fetched them, so this line
  // must stay before the next one.
  expect(folders.allowedFolder('/known')).toBe(false);
  // `/hidden` isn't offered again because the user hid it, yet it stays allowed below, as the host
  // still knows it.
  expect(await folders.knownProjects()).toEqual(['/known']);
  folders.register('/conversation');
  // Spelling doesn't matter: paths are resolved before comparing, so `/known/` becomes `/known`
  // and `x/..` falls away.
  const allowed = ['/known/', '/hidden', '/conversation', `${home}/x/..`];
  // Keys are compared whole, so neither a parent nor a child of an allowed folder passes.
  const refused = ['/', '/known/inside', `${home}/..`, undefined, 4, ''];
  expect(allowed.map((folder) => folders.allowedFolder(folder))).toEqual(allowed.map(() => true));
  expect(refused.map((folder) => folders.allowedFolder(folder))).toEqual(refused.map(() => false));
});

test('a chosen folder becomes a project, but not the working folder of a conversation', async () => {
  const normal = await setUp({ chosen: '/new/' });
  expect(await normal.folders.pickFolder()).toBe('/new');
  expect(normal.projects[0]).toBe('/new');
  // A draft's folder is internal to conversations. The refusal comes before anything is
  // remembered, so the two projects from the set-up remain.
  const draft = await setUp({ chosen: 'CACHE/conversation-draft' });
  await expect(draft.folders.pickFolder()).rejects.toThrow('Open this workspace from Conversations.');
  expect(draft.projects).toHaveLength(2);
  expect(await (await setUp()).folders.pickFolder()).toBeUndefined();
});

test('skills come from a folder or an archive', async () => {
  const { folders, choices } = await setUp({ chosen: '/skill' });
  expect([await folders.pickSkill('folder'), await folders.pickSkill('zip')]).toEqual(['/skill', '/skill']);
  expect(choices).toEqual([
    { kind: 'folder', title: 'Import skill' },
    { kind: 'file', title: 'Import skill', filter: { name: 'Skill archive', extensions: ['zip'] } },
  ]);
});

test('adding, removing and showing folders', async () => {
  const { folders, hidden, opened, home } = await setUp();
  expect(folders.addFolder('/a/../b')).toBe('/b');
  expect(() => folders.addFolder('b')).toThrow('Not available');
  const installed = await setUp({ packaged: true });
  expect(() => installed.folders.addFolder('/b')).toThrow('Not available');
  // A relative path is ignored without an error; only `/b` joins the hidden ones.
  folders.removeProject('relative');
  folders.removeProject('/b');
  expect(hidden).toEqual(['/b', '/hidden']);
  await folders.reveal(home);
  await expect(folders.reveal('/etc')).rejects.toThrow('Unknown folder');
  expect(opened).toEqual([home]);
});

test('letter case counts except on Windows', () => {
  // Both lose a trailing slash, but only `win32` turns `/A/b` into `/a/b`.
  expect([folderKey('/A/b/', 'linux'), folderKey('/A/b', 'win32')]).toEqual(['/A/b', '/a/b']);
});
