/*
 * Exercises the skill file helpers from text to disk: reading the head of a SKILL.md, unpacking
 * zip archives built in memory, and picking, writing and reading real folders. The pure tests pass
 * strings or bytes straight in. The last one works in a temporary folder that is made before each
 * test and removed after it, and its steps build on each other: the picked files are written as a
 * skill, and that skill is then damaged on purpose.
 */
import { mkdir, mkdtemp, readdir, rm, stat, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { strToU8, zipSync } from 'fflate';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { readArchive, readHead, readPicked, readSkillText, writeSkill } from './skill-files';

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'varnok-skills-'));
});
afterEach(() => rm(folder, { recursive: true, force: true }));

test.each([
  [
    '---\nname: Tides\ndescription: When the sea comes.\n---\n# Text',
    { name: 'Tides', description: 'When the sea comes.' },
  ],
  ['---\r\nname: "A \\"b\\""\r\ndescription: \'It\'\'s\'\r\n---\r\n', { name: 'A "b"', description: "It's" }],
  [
    '---\ndescription: >-\n  One line\n  and another.\nother:\n  name: not this\n---\n',
    { description: 'One line and another.' },
  ],
  ['---\nname: without an end', {}],
  ['# Just text\nname: no', {}],
])('what a skill says about itself: %j', (text, head) => {
  expect(readHead(text)).toEqual(head);
});

/**
 * Builds a real zip from plain names and texts, so the names reach readArchive just as written,
 * even ones like "../SKILL.md".
 */
const archive = (files: Record<string, string>) =>
  zipSync(Object.fromEntries(Object.entries(files).map(([name, text]) => [name, strToU8(text)])));

test('an archive gives the files around its upper SKILL.md', () => {
  const files = readArchive(
    archive({
      'readme.txt': 'not of the skill',
      'tides-1.2/Skill.md': 'text',
      'tides-1.2/scripts/run.sh': '#!/bin/sh',
      'tides-1.2/examples/SKILL.md': 'another',
      '__MACOSX/tides-1.2/._SKILL.md': 'x',
    }),
  );
  // "tides-1.2/Skill.md" has two path segments and the one in examples has three, so the first is
  // the head and "tides-1.2/" is cut from each path. readme.txt lies outside that prefix and drops
  // out. Only run.sh begins with "#!", hence its true.
  expect(files.map(({ path, runs }) => [path, runs])).toEqual([
    ['SKILL.md', false],
    ['scripts/run.sh', true],
    ['examples/SKILL.md', false],
  ]);
});

test.each([
  ['../SKILL.md', 'outside'],
  ['a/../../x', 'outside'],
  ['..\\x', 'outside'],
  ['/etc/x', 'outside'],
  ['C:/x', 'outside'],
  ['other.md', 'no SKILL.md'],
])('an archive with %j is refused', (name, reason) => {
  expect(() => readArchive(archive({ [name]: 'x' }))).toThrow(reason);
});

test('an archive is measured before it is unpacked', () => {
  // 21 MB of zeros shrink to under 100,000 bytes, so only the unpacked size noted in the archive
  // can trigger the refusal.
  const large = zipSync({ 'SKILL.md': [new Uint8Array(21 * 1024 * 1024), { level: 9 }] });
  expect(large.length).toBeLessThan(100_000);
  expect(() => readArchive(large)).toThrow('too large');
  // One more than the 500 files allowed, each of them tiny, so the count alone refuses it.
  const many = Object.fromEntries(Array.from({ length: 501 }, (_, place) => [`${place}.md`, 'x']));
  expect(() => readArchive(archive(many))).toThrow('too large');
  expect(() => readArchive(strToU8('no archive'))).toThrow('can’t be read');
});

test('a picked folder or SKILL.md; links are refused, and a skill is written whole or not at all', async () => {
  const picked = join(folder, 'picked');
  await mkdir(join(picked, '.git'), { recursive: true });
  await writeFile(join(picked, '.git/config'), 'x');
  await writeFile(join(picked, 'SKILL.md'), 'text');
  await writeFile(join(picked, 'run.sh'), 'x', { mode: 0o755 });
  const files = await readPicked(join(picked, 'SKILL.md'));
  expect(await readPicked(picked)).toEqual(files);
  const root = join(folder, 'skills');
  await writeSkill(root, 'tides', files);
  expect((await readdir(join(root, 'tides'))).sort()).toEqual(['SKILL.md', 'run.sh']);
  expect((await stat(join(root, 'tides/run.sh'))).mode & 0o777).toBe(0o755);
  await expect(writeSkill(root, 'tides', [])).rejects.toThrow('already');
  // "a" is written as a file, so making a folder "a" for "a/b" fails halfway. The listing below
  // then proves that the draft folder was removed too.
  await expect(
    writeSkill(root, 'new', [
      { path: 'a', content: strToU8('') },
      { path: 'a/b', content: strToU8('') },
    ]),
  ).rejects.toThrow();
  expect(await readdir(root)).toEqual(['tides']);

  await symlink('/etc/hostname', join(picked, 'host.txt'));
  await expect(readPicked(picked)).rejects.toThrow('“host.txt” is a link');
  await expect(readPicked(join(folder, 'gone.zip'))).rejects.toThrow('no longer there');
  // A project could otherwise show the agent any file of the user.
  await rm(join(root, 'tides/SKILL.md'));
  await symlink('/etc/hostname', join(root, 'tides/SKILL.md'));
  await expect(readSkillText(join(root, 'tides'))).rejects.toThrow('another place');
});
