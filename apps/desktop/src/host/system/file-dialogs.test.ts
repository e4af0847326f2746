import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { FileChoice } from '../application-host';
import type { CallWorld } from '../window/call-hidden-world';
import { chooseFiles, type FileStep, type FolderView } from './file-dialogs';

let folder: string;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'varnok-dialog-'));
  await mkdir(join(folder, 'photos'));
  for (const name of ['notes.txt', 'Lake.PNG', 'photos/a.jpg']) await writeFile(join(folder, name), '');
});
afterAll(() => rm(folder, { recursive: true }));

/** What the user gets for these steps, and what was shown before each. */
async function choose(choice: FileChoice, ...steps: FileStep[]) {
  const shown: string[] = [];
  const page = async (name: string, view?: FolderView) => {
    if (name !== 'fileStep' || !view) return undefined;
    shown.push(view.problem ?? view.entries.map((entry) => entry.name).join(' '));
    return steps.shift() ?? { kind: 'cancel' };
  };
  const [chosen, ...others] = await chooseFiles(page as CallWorld, choice, folder);
  return { chosen, others, shown };
}

test('only files of the wanted types can be chosen', async () => {
  const filter = { name: 'Images', extensions: ['png', 'jpg', 'webp'] };
  const { chosen, shown } = await choose(
    { kind: 'file', filter },
    { kind: 'choose', path: 'notes.txt' },
    { kind: 'choose', path: 'photos' },
    { kind: 'choose', path: '../Lake.PNG' },
  );
  expect(shown).toEqual(['photos Lake.PNG', 'Choose a PNG, JPG or WEBP file', 'a.jpg']);
  expect(chosen).toBe(join(folder, 'Lake.PNG'));
});

test('a new folder is made where the dialog is, and nowhere else', async () => {
  const { chosen, shown } = await choose(
    { kind: 'folder' },
    { kind: 'make-folder', name: '../elsewhere' },
    { kind: 'make-folder', name: 'photos' },
    { kind: 'make-folder', name: 'new' },
    { kind: 'choose', path: 'notes.txt' },
    { kind: 'choose', path: '../notes.txt' },
    { kind: 'choose', path: '.' },
  );
  expect(shown).toEqual([
    'photos',
    'Choose another name',
    'This name is taken',
    '',
    'There is no such file or folder',
    'Choose a folder',
  ]);
  expect(chosen).toBe(join(folder, 'new'));
});

test('a name that ends in a blank', async () => {
  const path = join(folder, 'old ');
  await mkdir(path);
  expect((await choose({ kind: 'folder' }, { kind: 'choose', path })).chosen).toBe(path);
});
