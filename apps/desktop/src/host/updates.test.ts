import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { writeZip } from '../../../../scripts/zip.js';
import { isInside } from './update-package';
import { createUpdates, replaceAfterExit } from './updates';

let base = '';
let folder = '';
let feed = '';
beforeEach(async () => {
  base = await mkdtemp(join(tmpdir(), 'varnok-update-'));
  folder = join(base, 'application');
  feed = join(base, 'feed');
  await mkdir(feed);
  await write(folder, {
    'application.json': '{"version":"1.9.0"}',
    'programs/old.js': 'old',
    'page/index.html': 'one',
  });
});
afterEach(() => rm(base, { recursive: true, force: true }));

type Files = Record<string, string>;
async function write(into: string, files: Files): Promise<void> {
  for (const [name, text] of Object.entries(files)) {
    await mkdir(dirname(join(into, name)), { recursive: true });
    await writeFile(join(into, name), text);
  }
}
async function publish(releases: { Type: string; Version: string; files: Files }[]): Promise<void> {
  const Assets = releases.map(({ Type, Version, files }) => {
    const FileName = `${Version}-${Type}.nupkg`;
    const entries = Object.entries(files).map(([name, text]) => ({
      name,
      mode: name === 'varnok' ? 0o755 : 0o644,
      bytes: Buffer.from(text),
    }));
    writeZip(join(feed, FileName), entries);
    return { Type, Version, FileName };
  });
  await writeFile(join(feed, 'releases.stable.json'), JSON.stringify({ Assets }));
}
const source = (changes = {}) => ({
  folder: feed,
  channel: 'stable',
  allowDowngrade: false,
  maximumDeltas: 0,
  ...changes,
});
const delta = (from: string, version: string, removed: string[], files: Files) => ({
  Type: 'Delta',
  Version: version,
  files: { 'delta.json': JSON.stringify({ from, removed }), 'application.json': `{"version":"${version}"}`, ...files },
});
const full = (version: string) => ({
  Type: 'Full',
  Version: version,
  files: {
    'application.json': `{"version":"${version}"}`,
    varnok: `#!/bin/sh\necho yes > "${base}/started"\n`,
    empty: '',
  },
});

test('a full package becomes the application folder after the end, and starts again', async () => {
  await publish([full('1.10.0')]);
  const updates = createUpdates({ version: '1.9.0', folder });
  expect(await updates.prepare(source())).toEqual({ version: '1.10.0', folder: `${folder}.next` });
  expect((await readdir(folder)).sort()).toEqual(['application.json', 'page', 'programs']);

  // Its input closes when the application ends.
  replaceAfterExit(folder, `${folder}.next`, true).stdin?.end();
  await expect.poll(() => readFile(join(base, 'started'), 'utf8').catch(() => '')).toBe('yes\n');
  expect((await readdir(folder)).sort()).toEqual(['application.json', 'empty', 'varnok']);
  await expect.poll(() => readdir(base)).toHaveLength(3);
});

test('deltas are applied one after the other to a copy', async () => {
  await publish([
    delta('1.9.1', '1.10.0', [], { 'page/index.html': 'three' }),
    delta('1.9.0', '1.9.1', ['programs/old.js'], { 'page/index.html': 'two', 'page/new.css': 'new' }),
    full('1.10.0'),
  ]);
  const updates = createUpdates({ version: '1.9.0', folder });
  await updates.prepare(source({ maximumDeltas: 10 }));
  expect((await readdir(`${folder}.next`, { recursive: true })).sort()).toEqual([
    'application.json',
    'page',
    'page/index.html',
    'page/new.css',
    'programs',
  ]);
  expect(await readFile(`${folder}.next/page/index.html`, 'utf8')).toBe('three');
  expect(await readFile(`${folder}/page/index.html`, 'utf8')).toBe('one');
});

test('a delta for another version is refused', async () => {
  await publish([delta('1.8.0', '1.10.0', [], {}), full('1.10.0')]);
  const prepared = createUpdates({ version: '1.9.0', folder }).prepare(source({ maximumDeltas: 10 }));
  await expect(prepared).rejects.toThrow('for version 1.8.0');
  expect((await readdir(base)).sort()).toEqual(['application', 'feed']);
});

test.each([
  ['1.9.0', true, false],
  ['1.8.9', false, false],
  ['1.8.9', true, true],
  ['1.10.0', false, true],
])('version %s over 1.9.0, older ones allowed %s: %s', async (version, allowDowngrade, wanted) => {
  await publish([full(version)]);
  const update = await createUpdates({ version: '1.9.0', folder }).prepare(source({ allowDowngrade }));
  expect(update !== null).toBe(wanted);
});

test('names that leave the folder are refused', () => {
  const names = ['a/b.js', '../a', 'a/../../b', '/etc/a', 'a//b', '', 'a\\b'];
  expect(names.filter(isInside)).toEqual(['a/b.js']);
});
