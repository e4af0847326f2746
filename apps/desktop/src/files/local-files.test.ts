import { appendFile, chmod, mkdir, readdir, readFile, rm, stat, symlink, truncate, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { testFolder } from '@varnok/common/test-folder';
import { expect, test, vi } from 'vitest';
import { createLocalFiles } from './local-files';

/** A project folder with a service over it, and a folder outside. */
async function setUp() {
  const base = await testFolder();
  const [project, outside] = [join(base, 'project'), join(base, 'outside')];
  await mkdir(project);
  await mkdir(outside);
  const told: string[][] = [];
  const saving = async (path: string, text: string) =>
    void told.push([text, await readFile(path, 'utf8').catch(() => 'nothing')]);
  const files = createLocalFiles({ projects: () => [project], roots: () => [], saving });
  const write = async (path: string, content: string | Uint8Array) => {
    await writeFile(join(project, path), content);
    return join(project, path);
  };
  return { files, project, outside, write, told };
}

test('files inside allowed folders, and granted ones', () => {
  const files = createLocalFiles({ projects: () => ['/c/Work'], roots: () => ['/data'], platform: 'win32' });
  files.grant('/Users/Me/Notes.txt');
  files.grant('relative.txt');
  const allowed = ['/c/work', '/c/Work/a/b.txt', '/c/work/..notes.md', '/data/x', '/users/me/notes.txt'];
  const refused = ['/', '/c', '/c/work/../x', '/c/workbench/a', 'a.txt', '/users/me', 4, null];
  expect(allowed.filter((file) => !files.allowed(file))).toEqual([]);
  expect(refused.filter((file) => files.allowed(file))).toEqual([]);
});

test.each([
  ['text', 'Grüße', 'text'],
  ['an empty file', '', 'text'],
  ['a character cut by the end of the sample', `${'a'.repeat(8191)}é${'b'.repeat(99)}`, 'text'],
  ['another encoding', Buffer.from('Gr\u00fc\u00dfe', 'latin1'), 'text'],
  ['UTF-16', Buffer.from('\ufeffGr\u00fc\u00dfe', 'utf16le'), 'text'],
  ['a zero byte', 'a\0b', 'binary'],
  ['bytes without a zero', Buffer.from([0x99, 1, 0x0d, 4, 0x5f, 0xe1]), 'binary'],
] as const)('%s', async (_, content, kind) => {
  const { files, write } = await setUp();
  const info = await files.info(await write('file.x', content));
  const bytes = Buffer.from(content);
  expect(info).toMatchObject({ name: 'file.x', size: bytes.length, kind, head: [...bytes.subarray(0, 256)] });
});

test('a text comes back exactly, or not at all', async () => {
  const { files, write, project, outside } = await setUp();
  const file = await write('a.txt', '\ufeffeins\r\nzwei');
  const { text, modified } = await files.readText(file);
  expect([text, modified]).toEqual(['\ufeffeins\r\nzwei', (await stat(file)).mtimeMs]);

  const broken = await write('broken.txt', Buffer.concat([Buffer.from('Gr\u00fc\u00dfe'), Buffer.from([0xff])]));
  await expect(files.readText(broken)).rejects.toThrow('This file holds broken characters');
  const large = await write('large.txt', '');
  await truncate(large, 20 * 1024 * 1024 + 1);
  await expect(files.readText(large)).rejects.toThrow('This file is too large to edit here. Open it with another app.');
  await expect(files.readText(outside)).rejects.toThrow('This file is not open in Varnok');
  expect(await files.info(project)).toMatchObject({ kind: 'folder', size: 0, head: [] });
});

test('a text is saved in its own encoding, or not at all', async () => {
  const { files, write } = await setUp();
  const file = await write('a.csv', Buffer.from('M\u00fcller;1\r\n', 'latin1'));
  expect((await files.readText(file)).text).toBe('M\u00fcller;1\r\n');
  // While somebody types, its only umlaut may be gone for a moment.
  for (const text of ['M', 'M\u00f6ller']) await files.writeText(file, text);
  await expect(files.writeText(file, 'M\u00f6ller \u2192')).rejects.toThrow('\u201c\u2192\u201d doesn\u2019t exist');
  expect(await readFile(file, 'latin1')).toBe('M\u00f6ller');
});

test('saves of one file follow each other, and it stays a program', async () => {
  const { files, write, project } = await setUp();
  const file = await write('run.sh', 'old');
  await chmod(file, 0o755);
  const texts = Array.from({ length: 20 }, (_, i) => `${i}`.repeat(5000));
  const times = await Promise.all(texts.map((text) => files.writeText(file, text)));
  expect(await readFile(file, 'utf8')).toBe(texts.at(-1));
  expect(times.at(-1)).toBe((await stat(file)).mtimeMs);
  expect((await stat(file)).mode & 0o777).toBe(0o755);
  expect(await readdir(project)).toEqual(['run.sh']);
  await expect(files.writeText(file, 4)).rejects.toThrow('Invalid text');
  await expect(files.writeText(join(project, 'gone/a.txt'), '')).rejects.toThrow('is gone');
});

test('a write-protected file stays as it is', async () => {
  const { files, write } = await setUp();
  const file = await write('a.txt', 'old');
  await chmod(file, 0o444);
  await expect(files.writeText(file, 'new')).rejects.toThrow('This file is write-protected');
  expect(await readFile(file, 'utf8')).toBe('old');
});

test('a text replaces only the file that its editor has seen', async () => {
  const { files, write, project, told } = await setUp();
  const file = await write('a.txt', 'one');
  const { modified } = await files.readText(file);
  const saved = await files.writeText(file, 'two', modified);
  await writeFile(file, 'of somebody else');
  expect(await files.writeText(file, 'three', saved)).toBe('changed');
  expect(await files.writeText(file, 'three', null)).toBe('changed');
  expect(await readFile(file, 'utf8')).toBe('of somebody else');
  await rm(file);
  expect(await files.writeText(file, 'three', saved)).toBe('deleted');
  expect(await readdir(project)).toEqual([]);
  expect(await files.writeText(file, 'three', null)).toBe((await stat(file)).mtimeMs);
  // Its folder was deleted with it.
  await files.writeText(join(project, 'notes/b.txt'), 'four', null);
  expect(await readFile(join(project, 'notes/b.txt'), 'utf8')).toBe('four');
  await rm(join(project, 'notes'), { recursive: true });

  // Somebody writes while the text is on its way to the disk.
  const late = files.writeText(file, 'x'.repeat(20_000_000), (await stat(file)).mtimeMs);
  while ((await readdir(project)).length < 2);
  await writeFile(file, 'faster');
  expect(await late).toBe('changed');
  expect(await readFile(file, 'utf8')).toBe('faster');
  expect(await readdir(project)).toEqual(['a.txt']);
  // What is saved is told right before, and nothing else.
  expect(told).toEqual([
    ['two', 'one'],
    ['three', 'nothing'],
    ['four', 'nothing'],
  ]);
  await rm(project, { recursive: true });
  await expect(files.writeText(file, 'five', null)).rejects.toThrow(`The folder ${project} is gone`);
});

test('a linked file is written where it lies, inside allowed folders only', async () => {
  const { files, write, project, outside } = await setUp();
  const target = await write('target.txt', 'old');
  await writeFile(join(outside, 'secret.txt'), 'old');
  await symlink(target, join(project, 'inside.txt'));
  await symlink(join(outside, 'secret.txt'), join(project, 'leaving.txt'));
  await files.writeText(join(project, 'inside.txt'), 'new');
  expect(await readFile(target, 'utf8')).toBe('new');
  const leaving = join(project, 'leaving.txt');
  await expect(files.writeText(leaving, 'new')).rejects.toThrow('This file is not open in Varnok');
  expect(await readFile(leaving, 'utf8')).toBe('old');
  files.grant(leaving);
  await files.writeText(leaving, 'new');
  expect(await readFile(join(outside, 'secret.txt'), 'utf8')).toBe('new');
});

test.each<[string | undefined, number, string | null, string]>([
  [undefined, 200, null, '0-299'],
  ['bytes=0-0', 206, 'bytes 0-0/300', '0-0'],
  ['bytes=290-', 206, 'bytes 290-299/300', '290-299'],
  ['bytes=290-999', 206, 'bytes 290-299/300', '290-299'],
  ['bytes=-500', 206, 'bytes 0-299/300', '0-299'],
  ['bytes=-10', 206, 'bytes 290-299/300', '290-299'],
  ['bytes=300-', 416, 'bytes */300', ''],
  ['bytes=9-8', 416, 'bytes */300', ''],
  ['bytes=-0', 416, 'bytes */300', ''],
  ['bytes=0-1,4-5', 200, null, '0-299'],
  ['bytes=-', 200, null, '0-299'],
])('range %s', async (range, status, contentRange, served) => {
  const { files, write } = await setUp();
  const bytes = Buffer.from(Array.from({ length: 300 }, (_, i) => i % 256));
  const file = await write('Clip.MP4', bytes);
  const request = new Request('https://app.test/local-file', { headers: range ? { range } : {} });
  const answer = await files.serve(request, file);
  expect([answer.status, answer.headers.get('content-range')]).toEqual([status, contentRange]);
  expect(answer.headers.get('content-type')).toBe('video/mp4');
  const [start, end] = served.split('-').map(Number);
  const expected = served ? bytes.subarray(start, Number(end) + 1) : Buffer.alloc(0);
  expect(Buffer.from(await answer.arrayBuffer())).toEqual(expected);
  if (served) expect(answer.headers.get('content-length')).toBe(String(expected.length));
});

test('what is not allowed, missing or no file is not found', async () => {
  const { files, project, outside } = await setUp();
  for (const file of [outside, join(project, 'missing'), project, null]) {
    expect((await files.serve(new Request('https://app.test/'), file)).status).toBe(404);
  }
});

test('a large file is read no faster than it is taken', async () => {
  const { files, write } = await setUp();
  const file = await write('large.bin', '');
  await truncate(file, 1024 ** 3);
  const answer = await files.serve(new Request('https://app.test/'), file);
  const before = process.memoryUsage().rss;
  const reader = answer.body?.getReader();
  await reader?.read();
  await new Promise((resolve) => setTimeout(resolve, 200));
  expect(process.memoryUsage().rss - before).toBeLessThan(100 * 1024 ** 2);
  await reader?.cancel();
});

test('a watch survives the replacing of its file, and two share one', async () => {
  const { files, write } = await setUp();
  const file = await write('a.txt', '1');
  const [first, second] = [vi.fn(), vi.fn()];
  const stopFirst = files.watch(file, first);
  const stopSecond = files.watch(file, second);
  await files.writeText(file, '2');
  await expect.poll(() => first).toHaveBeenCalledWith(file);
  stopFirst();
  stopFirst();
  second.mockClear();
  await files.writeText(file, '3');
  await expect.poll(() => second).toHaveBeenCalled();
  expect(first).toHaveBeenCalledTimes(1);
  stopSecond();
  expect(() => files.watch('/etc/passwd', first)).toThrow('This file is not open in Varnok');
});

test('a file that is written to without a pause is told of all the same', async () => {
  const { files, write } = await setUp();
  const [log, changed] = [await write('a.log', ''), vi.fn()];
  const stop = files.watch(log, changed);
  const writing = setInterval(() => void appendFile(log, 'one more\n'), 20);
  await expect.poll(() => changed, { timeout: 5000 }).toHaveBeenCalled();
  clearInterval(writing);
  stop();
});

test('a watch goes on when the folder of its file is made anew', async () => {
  const { files, project, write } = await setUp();
  const folder = join(project, 'dist');
  await mkdir(folder);
  const changed = vi.fn();
  const stop = files.watch(await write('dist/a.html', '1'), changed);
  await rm(folder, { recursive: true });
  await expect.poll(() => changed).toHaveBeenCalled();
  await mkdir(folder);
  for (const text of ['2', '3']) {
    changed.mockClear();
    await write('dist/a.html', text);
    await expect.poll(() => changed).toHaveBeenCalled();
  }
  stop();
});
