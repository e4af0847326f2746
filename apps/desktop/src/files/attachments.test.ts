/*
 * Tests saving, naming and pruning of attachments on real temporary folders. writeFile is wrapped
 * in a mock that calls the real function, so one test can make a single write fail while the
 * others write as usual.
 */
import { appendFile, mkdir, readdir, readFile, utimes, writeFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { testFolder } from '@varnok/common/test-folder';
import { expect, test, vi } from 'vitest';
import { createAttachments, safeFileName } from './attachments';

vi.mock(import('node:fs/promises'), async (original) => {
  const real = await original();
  return { ...real, writeFile: vi.fn(real.writeFile) };
});

// The long names trace the limits of 120 characters and 240 bytes: ".gz" leaves room for 117
// letters, and 79 characters of three bytes plus ".md" make exactly 240. An extension longer than
// 20 characters is cut like the rest of the name, and an emoji that doesn't fit is dropped whole.
test.each([
  ['../../x', 'x'],
  ['..\\..\\notes.txt', 'notes.txt'],
  ['what?.txt', 'what_.txt'],
  ['a\u0000b\n<c>.png', 'a_b__c_.png'],
  ['...', 'attachment'],
  ['/etc/', 'attachment'],
  ['report. . ', 'report'],
  ['nul.txt', '_nul.txt'],
  ['COM1', '_COM1'],
  ['console.log', 'console.log'],
  [`${'a'.repeat(300)}.tar.gz`, `${'a'.repeat(117)}.gz`],
  [`${'a'.repeat(119)} .b${'c'.repeat(300)}`, 'a'.repeat(119)],
  [`${'界'.repeat(300)}.md`, `${'界'.repeat(79)}.md`],
  [`a.${'b'.repeat(118)}😀`, `a.${'b'.repeat(118)}`],
])('the name %j is saved as %j', (name, safe) => {
  expect(safeFileName(name)).toBe(safe);
});

test('attachments of one name lie side by side; old ones go', async () => {
  const root = join(await testFolder(), 'code-attachments');
  const attachments = createAttachments(root);
  // The root doesn't exist yet, which pruning has to bear.
  await attachments.pruneAttachments();
  const saved = [
    await attachments.saveAttachment('a.txt', Buffer.from('1')),
    await attachments.saveAttachment('a.txt', Buffer.from('2')),
  ];
  expect(saved.map((file) => basename(file))).toEqual(['a.txt', 'a.txt']);
  expect(await Promise.all(saved.map((file) => readFile(file, 'utf8')))).toEqual(['1', '2']);

  const days = (count: number) => new Date(Date.now() - count * 24 * 60 * 60 * 1000);
  for (const [name, age] of [['old', 31] as const, ['recent', 29] as const]) {
    await mkdir(join(root, name));
    await writeFile(join(root, name, 'file'), '');
    // Comes after the write, because creating a file inside sets the folder's modification time,
    // by which pruning judges age.
    await utimes(join(root, name), days(age), days(age));
  }
  await attachments.pruneAttachments();
  const left = await readdir(root);
  expect(left).toContain('recent');
  expect(left).not.toContain('old');
  // The two saved attachments and "recent".
  expect(left).toHaveLength(3);
});

test.each([
  ['a.txt', 'text', 'Invalid attachment'],
  [undefined, new Uint8Array(1), 'Invalid attachment'],
  ['a.txt', new Uint8Array(100 * 1024 * 1024 + 1), 'Pasted files can be up to 100 MB.'],
])('%j is refused', async (name, bytes, message) => {
  // Refused before any folder is made, so the root need not exist.
  await expect(createAttachments('/nowhere').saveAttachment(name, bytes)).rejects.toThrow(message);
});

test('nothing is left of a file that the disk had no room for', async () => {
  const root = await testFolder();
  vi.mocked(writeFile).mockImplementationOnce(async (file) => {
    // Leaves a partial file through a function that isn't mocked, then fails.
    await appendFile(String(file), 'half');
    throw new Error('No space left');
  });
  await expect(createAttachments(root).saveAttachment('a.txt', Buffer.from('whole'))).rejects.toThrow('No space left');
  expect(await readdir(root)).toEqual([]);
});
