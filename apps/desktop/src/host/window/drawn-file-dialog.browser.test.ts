import { expect, test } from 'vitest';
import { userEvent } from 'vitest/browser';
import type { FileStep, FolderView } from '../system/file-dialogs';
import { keepKeysFromPage } from './drawn-dialog';
import { drawFileDialog } from './drawn-file-dialog';

const folder = (path: string, ...names: string[]): FolderView => ({
  path,
  parent: '/',
  entries: names.map((name) => ({ name, path: `${path}/${name}`, folder: true })),
});

keepKeysFromPage();

test.each<[string, string, string, FileStep]>([
  [
    'a path, also one that is corrected',
    '{ArrowDown}{Enter}',
    'x{Backspace}s{Enter}',
    { kind: 'open', path: '/work/source' },
  ],
  [
    'the name of a new one',
    '{ArrowDown}{Enter}',
    '{Tab}{Enter}new x{Backspace}{Enter}',
    { kind: 'make-folder', name: 'new ' },
  ],
  ['the key that chooses a new one', '{Tab}{Enter}new{Enter}', '{Enter}', { kind: 'choose', path: '/work/' }],
])('what is typed while a folder is being read is for that folder: %s', async (_, before, meanwhile, step) => {
  const dialog = drawFileDialog({ kind: 'folder', title: 'Open folder', places: [] });
  const left = dialog.step(folder('/', 'work'));
  await userEvent.keyboard(before);
  await left;
  await userEvent.keyboard(meanwhile);
  expect(await dialog.step(folder('/work', 'design', 'source'))).toEqual(step);
  dialog.close();
});

test('a name that is typed in full means its own file, whatever else begins with it', async () => {
  const dialog = drawFileDialog({ kind: 'file', title: 'Open file', places: [] });
  const entries = ['noté-old', 'Note\u0301', 'note\u0301'].map((name) => ({
    name,
    path: `/work/${name}`,
    folder: name === 'noté-old',
  }));
  const chosen = dialog.step({ path: '/work', parent: '/', entries });
  await userEvent.keyboard('noté{Enter}');
  expect(await chosen).toEqual({ kind: 'choose', path: '/work/note\u0301' });
  dialog.close();
});
