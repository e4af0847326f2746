/*
 * Drives import, serving and removal of Code backgrounds on temporary folders, with tiny files
 * that hold little more than a format's signature and a mock in place of the JPEG converter. Each
 * setUp has its own base folder for sources and a store below it, so `stored` shows just what
 * imports left behind. The last test adds createCodeBackgrounds and preferences held in a
 * variable, to follow a replacement, a failed save and a reset.
 */
import { readdir, readFile, truncate, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { testFolder } from '@varnok/common/test-folder';
import { expect, test, vi } from 'vitest';
import type { MainWindow } from '../host/application-host';
import { defaultPreferences, type PreferencesChange, readPreferences } from '../shared/preferences';
import { createCodeBackgroundFiles } from './background-files';
import { createCodeBackgrounds } from './code-backgrounds';

/**
 * Written as latin1, so that \x89 stays one byte; UTF-8 would make two of it and spoil the
 * signature.
 */
const PNG = Buffer.from('\x89PNG\r\n\x1a\n....IHDR', 'latin1');
/**
 * The text fills bytes 0 to 19, which puts the flags at byte 20, the last one that checkFormat
 * reads.
 */
const webp = (flags: number) => Buffer.concat([Buffer.from('RIFF....WEBPVP8X....'), Buffer.from([flags])]);

async function setUp() {
  const base = await testFolder();
  const root = join(base, 'code-backgrounds');
  const toJpeg = vi.fn(async () => new Uint8Array([1, 2, 3]));
  const files = createCodeBackgroundFiles(root, toJpeg);
  const write = async (name: string, content: Uint8Array) => {
    await writeFile(join(base, name), content);
    return join(base, name);
  };
  // The store is created by the first import that passes the checks; until then a missing folder
  // counts as empty.
  return { files, root, toJpeg, write, stored: () => readdir(root).catch(() => []) };
}

// Each row gets one check further than the row before: extension, size, signature, then the
// animation flag.
test.each([
  ['a.txt', PNG, 'Choose a PNG, JPEG, WebP, MP4 or WebM file.'],
  ['a.png', Buffer.alloc(0), 'Choose a file smaller than 100 MB.'],
  ['a.mp4', PNG, 'This file does not match its format.'],
  ['a.webp', webp(2), 'Choose an MP4 or WebM file for an animated background.'],
])('%s is refused', async (name, content, message) => {
  const { files, write, stored } = await setUp();
  await expect(files.import(await write(name, content))).rejects.toThrow(message);
  expect(await stored()).toEqual([]);
});

test('pictures become JPEG, videos and WebP stay; what can not be decoded leaves nothing', async () => {
  const { files, root, toJpeg, write, stored } = await setUp();
  const photo = await files.import(await write('Lake.PNG', PNG));
  expect(photo).toMatchObject({ name: 'Lake.PNG', format: 'jpg' });
  expect(toJpeg).toHaveBeenCalledWith(PNG, 2560, 88);
  expect([...(await readFile(join(root, `${photo.id}.jpg`)))]).toEqual([1, 2, 3]);
  // 16 leaves the animation bit clear, so the file is copied unchanged.
  const drawing = await files.import(await write('a.webp', webp(16)));
  expect(await readFile(join(root, `${drawing.id}.webp`))).toEqual(webp(16));
  toJpeg.mockRejectedValueOnce(new Error('Bad marker'));
  await expect(files.import(await write('b.png', PNG))).rejects.toThrow('This image could not be opened.');
  const large = await write('c.png', PNG);
  // Lengthens the file to one byte over the limit without having to write that much content.
  await truncate(large, 100 * 1024 * 1024 + 1);
  await expect(files.import(large)).rejects.toThrow('Choose a file smaller than 100 MB.');
  expect(await stored()).toHaveLength(2);
});

test('only the current background is served', async () => {
  const { files, write } = await setUp();
  const asset = await files.import(await write('a.webp', webp(0)));
  // Both ends of a range are included, so 0-3 asks for four bytes.
  const request = new Request('https://app.test/', { headers: { range: 'bytes=0-3' } });
  const served = await files.serve(request, asset, asset.id);
  expect([served.status, await served.text()]).toEqual([206, 'RIFF']);
  // The file still exists, but without a current asset it isn't served.
  expect((await files.serve(request, null, asset.id)).status).toBe(404);
  expect((await files.serve(request, asset, '..')).status).toBe(404);
});

test('a new import takes the place of the last one, also in the folder', async () => {
  const { files, write, stored } = await setUp();
  let preferences = defaultPreferences();
  const setPreferences = vi.fn(async (change: PreferencesChange) => {
    // The change is laid over the held preferences and goes through the real readPreferences, so
    // the next import sees a checked result.
    preferences = readPreferences({ ...preferences, ...change }, preferences);
    return preferences;
  });
  const source = await write('a.webp', webp(0));
  const backgrounds = createCodeBackgrounds({
    files,
    preferences: () => preferences,
    setPreferences,
    dialogs: { choose: async () => source },
    window: () => ({}) as MainWindow,
  });
  const first = await backgrounds.importBackground();
  const second = await backgrounds.importBackground();
  expect(second).toMatchObject({ background: 'custom', imported: { name: 'a.webp' } });
  expect(second?.imported?.id).not.toBe(first?.imported?.id);
  // Polled, since the import may resolve before the earlier file is gone.
  await expect.poll(() => stored()).toEqual([`${second?.imported?.id}.webp`]);

  setPreferences.mockRejectedValueOnce(new Error('disk full'));
  await expect(backgrounds.importBackground()).rejects.toThrow('disk full');
  expect(preferences.codeAppearance).toEqual(second);
  // Read at once: when the failed import rejects, its new file must already be removed and the
  // current one untouched.
  expect(await stored()).toEqual([`${second?.imported?.id}.webp`]);

  expect(await backgrounds.resetAppearance()).toMatchObject({ background: 'none', imported: null });
  await expect.poll(() => stored()).toEqual([]);
});
