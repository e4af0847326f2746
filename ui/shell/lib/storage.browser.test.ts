import { expect, test } from 'vitest';

/** The module as a new page has it. */
let pages = 0;
const openPage = async (): Promise<typeof import('./storage')> => {
  const address = `./storage.ts?page=${pages++}`;
  return import(/* @vite-ignore */ new URL(address, import.meta.url).href);
};
const kept = () =>
  new Promise<string>((resolve) => {
    const request = indexedDB.open('varnok-storage');
    request.onsuccess = () => {
      const read = request.result.transaction('texts').objectStore('texts').getAll();
      read.onsuccess = () => resolve(JSON.stringify(read.result));
    };
  });

test('what the browser had not written when it was killed is there at the next start', async () => {
  const { persistent } = await openPage();
  persistent.write('draft', 'Half a');
  persistent.write('gone', 'x');
  persistent.write('other', 'old');
  const onDisk = { ...localStorage };
  persistent.write('draft', 'Half a sentence');
  persistent.remove('gone');
  await expect.poll(kept).toContain('Half a sentence');
  await expect.poll(kept).not.toContain('"x"');
  localStorage.clear();
  for (const [key, text] of Object.entries(onDisk)) localStorage.setItem(key, text);

  const next = (await openPage()).persistent;
  expect(['draft', 'gone', 'other'].map(next.read)).toEqual(['Half a sentence', null, 'old']);
  // What is newer in the storage itself stays.
  next.write('draft', 'Half a sentence.');
  localStorage.setItem('draft', 'Changed by hand');
  expect((await openPage()).persistent.read('draft')).toBe('Changed by hand');
});
