import { execFileSync } from 'node:child_process';
import { appendFile, mkdir, readdir, readFile, realpath, rm, symlink, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { testFolder } from '@varnok/common/test-folder';
import { beforeEach, expect, test } from 'vitest';
import { userSaves } from '../sessions/command-changes';
import { Session, type SessionChange, type SessionRecords } from '../sessions/session';
import { editFile, patchFiles, writeFile as writeWhole } from './change-files';
import { readFile as readPath } from './read-file';
import { runCommand } from './run-command';
import { findFiles, searchFiles } from './search-files';
import type { ToolCall } from './tool';

let folder: string;
let call: ToolCall;
let log: SessionChange[];
/** A session in which a message makes calls, or the same one after a restart. */
function openSession(directory: string): Session {
  const records = { id: 'ses_a', directory, created: Date.now(), stepsBack: [] as unknown } as SessionRecords;
  const session = new Session(
    records,
    (changes) => log.push(...changes),
    () => {},
  );
  for (const change of log) session.apply(change);
  if (log.length === 0) session.keep({ message: { type: 'assistant', id: 'm', content: [], time: { created: 0 } } });
  return session;
}
beforeEach(async () => {
  folder = await realpath(await testFolder());
  log = [];
  call = {
    host: { providers: [], settings: { shell: async () => 'sh' } },
    session: openSession(folder),
    message: 'm',
    signal: new AbortController().signal,
    // As with undo switched off.
    checkpoints: { of: async () => ({ withdraw() {} }), aroundCommand: async () => async () => [] },
    allow: async () => {},
    progress: () => {},
  } as unknown as ToolCall;
});
const read = (name: string) => readFile(join(folder, name), 'utf8');

test.each([
  ['one line becomes two', 'b', 'b\nB', 'a\r\nb\r\nB\r\nc\r\n'],
  ['two lines become one', 'a\nb', 'ab', 'ab\r\nc\r\n'],
])('a file keeps its kind of line ends when %s', async (_, old, next, expected) => {
  await writeFile(join(folder, 'notes.txt'), 'a\r\nb\r\nc\r\n');
  await editFile.run({ path: 'notes.txt', old, new: next }, call);
  expect(await read('notes.txt')).toBe(expected);
});

test('a file written anew keeps its line ends and its mark of UTF-8', async () => {
  await writeFile(join(folder, 'a.csv'), '\uFEFFa\r\nb\r\n');
  await readPath.run({ path: 'a.csv' }, call);
  await writeWhole.run({ path: 'a.csv', content: 'a\nc\n' }, call);
  expect(await read('a.csv')).toBe('\uFEFFa\r\nc\r\n');
});

/** What may happen to `a.txt` before an agent writes all of it. */
const events: Record<string, (path: string) => Promise<unknown>> = {
  read: (path) => readPath.run({ path }, call),
  'read the end': (path) => readPath.run({ path, offset: 2 }, call),
  'read in two parts': async (path) => {
    for (const part of [{ limit: 1 }, { offset: 2 }]) await readPath.run({ path, ...part }, call);
  },
  look: () => runCommand.run({ command: 'cat a.txt' }, call),
  edit: (path) => editFile.run({ path, old: 'one', new: 'two' }, call),
  format: () => runCommand.run({ command: 'sed -i "s/$/;/" *' }, call),
  'make anew': async () => {
    for (const command of ['rm *', 'echo new > a.txt']) await runCommand.run({ command }, call);
  },
  type: (path) => appendFile(path, 'mine\n'),
  save: async (path) => {
    await userSaves(folder, path, 'mine\n');
    await writeFile(path, 'mine\n');
  },
  async restart() {
    call = { ...call, session: openSession(folder) };
  },
  async compact() {
    call.session.keep({ set: { digest: { after: 'm', text: 'Notes' } } });
    call.session.keep({ message: { type: 'assistant', id: 'n', content: [], time: { created: 0 } } });
    call = { ...call, message: 'n' };
  },
  async 'write and undo'(path) {
    const before = await readFile(path);
    call.session.keep({ message: { type: 'assistant', id: 'n', content: [], time: { created: 0 } } });
    await writeWhole.run({ path, content: 'new' }, { ...call, message: 'n' });
    call.session.keep({ cut: 'n' });
    await writeFile(path, before);
  },
};

test.each([
  ['read', true],
  ['look', true],
  ['read, format, read', true],
  ['read, restart, edit', true],
  ['read, write and undo', true],
  ['read, type, read in two parts', true],
  ['read, type', false],
  ['look, type', false],
  ['edit, type', false],
  ['read, restart, type', false],
  ['read, write and undo, type', false],
  ['read, type, edit', false],
  ['read, type, look', false],
  ['read, type, read the end', false],
  // Somebody may have typed meanwhile.
  ['read, format', false],
  ['read, make anew', false],
  ['save', false],
])('whether an agent may write all of a file after: %s', async (steps, expected) => {
  const path = join(folder, 'a.txt');
  await writeFile(path, 'one\nlast\n');
  for (const step of steps.split(', ')) await events[step]?.(path);
  const before = await read('a.txt');
  for (const change of [{ content: 'three' }, { delete: true }]) {
    const made = patchFiles.run({ changes: [{ path: 'a.txt', ...change }] }, call);
    if (expected) await made;
    else await expect(made).rejects.toThrow('a.txt has changed since you saw it');
  }
  if (!expected) expect(await read('a.txt')).toBe(before);
});

test.each(['', 'format', 'read, compact'])(
  'a text that the agent doesn’t know isn’t written anew: %s',
  async (steps) => {
    const path = join(folder, 'a.txt');
    await writeFile(path, 'mine\n');
    for (const step of steps.split(', ')) await events[step]?.(path);
    const before = await read('a.txt');
    const unknown = 'a.txt exists, and you don’t know its text';
    await expect(writeWhole.run({ path, content: 'new' }, call)).rejects.toThrow(unknown);
    const changes = [{ delete: true }, { content: 'new' }].map((change) => ({ path, ...change }));
    await expect(patchFiles.run({ changes }, call)).rejects.toThrow(unknown);
    expect(await read('a.txt')).toBe(before);
    await readPath.run({ path }, call);
    await writeWhole.run({ path, content: 'new' }, call);
  },
);

test('a paragraph is read to its end', async () => {
  const paragraph = `${'They walked on. '.repeat(1000)}Frau Vogt stayed.`;
  await writeFile(join(folder, 'a.md'), `${paragraph}\n`);
  expect((await readPath.run({ path: 'a.md' }, call)).content).toBe(`    1  ${paragraph}`);
});

test.each([
  [
    'a line',
    (path: string) => readPath.run({ path }, call),
    /\n\(30000 more characters of line 1 are left out;.*\)\n {4}2 {2}the end$/,
  ],
  ['an output', () => runCommand.run({ command: 'cat a.txt' }, call), /\(\d+ characters left out\)/],
])('a file isn’t known by %s of which a part was left out', async (_, look, note) => {
  const path = join(folder, 'a.txt');
  await writeFile(path, `${'a'.repeat(50_000)}\nthe end\n`);
  expect((await look(path)).content).toMatch(note);
  await expect(writeWhole.run({ path, content: 'new' }, call)).rejects.toThrow('you don’t know its text');
  await runCommand.run({ command: 'tail -c 30010 a.txt' }, call);
  await writeWhole.run({ path, content: 'new' }, call);
});

test('an empty file may be written, and any deleted, without having been read', async () => {
  await writeFile(join(folder, 'a.txt'), 'a');
  await writeFile(join(folder, 'empty.txt'), '');
  await writeWhole.run({ path: 'empty.txt', content: 'new' }, call);
  await patchFiles.run({ changes: [{ path: 'a.txt', delete: true }] }, call);
  expect(await readdir(folder)).toEqual(['empty.txt']);
});

test('an agent hears which files that it knows have changed while its command ran', async () => {
  for (const name of ['a.txt', 'b.txt', 'c.txt']) await writeFile(join(folder, name), 'a');
  for (const path of ['a.txt', 'b.txt']) await readPath.run({ path }, call);
  const command = 'echo b | tee b.txt > c.txt';
  expect((await runCommand.run({ command }, call)).content).toBe('(Changed meanwhile: b.txt)');
});

test('what a patch deletes is asked about apart from what it writes', async () => {
  await writeFile(join(folder, 'old.txt'), 'a');
  const asked: unknown[] = [];
  const allow: ToolCall['allow'] = async ({ action, resources }) => void asked.push([action, ...resources]);
  const changes = [
    { path: 'new.txt', content: 'a' },
    { path: 'old.txt', delete: true },
  ];
  await patchFiles.run({ changes }, { ...call, allow });
  expect(asked).toEqual([
    ['delete', join(folder, 'old.txt')],
    ['patch', join(folder, 'new.txt')],
  ]);
});

test('of a link the link itself is deleted', async () => {
  await writeFile(join(folder, 'a.txt'), 'a');
  await symlink('a.txt', join(folder, 'link'));
  await patchFiles.run({ changes: [{ path: 'link', delete: true }] }, call);
  expect(await readdir(folder)).toEqual(['a.txt']);
});

test('a file that should take the place of a link doesn’t overwrite what the link leads to', async () => {
  await writeFile(join(folder, 'a.txt'), 'a');
  await symlink('a.txt', join(folder, 'link'));
  const changes = [{ delete: true }, { content: 'b' }].map((change) => ({ path: 'link', ...change }));
  await expect(patchFiles.run({ changes }, call)).rejects.toThrow('in a call of its own');
  expect(await read('a.txt')).toBe('a');
});

test.each([
  ['nowhere', 'leads nowhere'],
  ['picture', 'holds no text'],
])('nothing is edited in what has no text: %s', async (path, reason) => {
  await symlink('gone', join(folder, 'nowhere'));
  await writeFile(join(folder, 'picture'), Buffer.alloc(9));
  await expect(editFile.run({ path, old: 'a', new: 'b' }, call)).rejects.toThrow(reason);
});

test('a write-protected file is neither changed nor deleted', async () => {
  await writeFile(join(folder, 'a.txt'), 'a', { mode: 0o444 });
  const changes = [{ old: 'a', new: 'b' }, { content: 'b' }, { delete: true }];
  for (const change of changes) {
    const patch = patchFiles.run({ changes: [{ path: 'a.txt', ...change }] }, call);
    await expect(patch).rejects.toThrow('a.txt is write-protected');
  }
  expect(await read('a.txt')).toBe('a');
});

test('files of a project that was opened through a link have their short names', async () => {
  const link = join(await testFolder(), 'project');
  await symlink(folder, link);
  expect(await writeWhole.run({ path: 'a.txt', content: 'a' }, { ...call, session: openSession(link) })).toMatchObject({
    metadata: { files: [{ file: 'a.txt' }] },
  });
});

test('a file is found by a name that looks like its own, and none is made beside it', async () => {
  const names = [' a.txt', 'Photo 1.04\u202fPM.txt', 'U\u0308ber.txt'];
  for (const name of names) await writeFile(join(folder, name), 'text');
  for (const path of [' a.txt', 'Photo 1.04 PM.txt', 'Über.txt']) {
    expect((await readPath.run({ path }, call)).content).toBe('    1  text');
  }
  expect((await findFiles.run({ pattern: 'Ü*' }, call)).content).toBe('U\u0308ber.txt');
  await writeWhole.run({ path: 'Über.txt', content: 'new' }, call);
  expect(await read('U\u0308ber.txt')).toBe('new');
  expect((await readdir(folder)).sort()).toEqual(names);
});

test('an old page that an agent declares to be in UTF-8 is, and the agent learns what it was in', async () => {
  const page = '<meta charset="iso-8859-1">\n<p>Jürgen</p>\n';
  await writeFile(join(folder, 'a.html'), page, 'latin1');
  expect((await readPath.run({ path: 'a.html' }, call)).content).toMatch(/Jürgen.*\n\(The file is in windows-1252/);
  const written = await writeWhole.run({ path: 'b.html', content: page }, call);
  expect([written.content, await readFile(join(folder, 'b.html'), 'latin1')]).toEqual([
    'Created file b.html in windows-1252',
    page,
  ]);
  await editFile.run({ path: 'a.html', old: 'iso-8859-1', new: 'utf-8' }, call);
  expect(await read('a.html')).toBe(page.replace('iso-8859-1', 'utf-8'));
});

test('what can’t be written in a file’s encoding, or would be lost, is refused', async () => {
  const latin = Buffer.from('Größe\nb\n', 'latin1');
  const broken = Buffer.concat([Buffer.from('Größe, Maß\n'), Buffer.from('ß\nb\n', 'latin1')]);
  await writeFile(join(folder, 'latin.txt'), latin);
  await writeFile(join(folder, 'broken.txt'), broken);
  await expect(writeWhole.run({ path: 'latin.txt', content: 'Größe → b' }, call)).rejects.toThrow('not in Unicode');
  await expect(editFile.run({ path: 'broken.txt', old: 'b', new: 'c' }, call)).rejects.toThrow('broken characters');
  expect(await readFile(join(folder, 'latin.txt'))).toEqual(latin);
  expect(await readFile(join(folder, 'broken.txt'))).toEqual(broken);
  expect((await searchFiles.run({ pattern: 'Maß' }, call)).content).toBe('broken.txt:1: Größe, Maß');
});

test('what the user saves while an edit is on its way stays', async () => {
  await writeFile(join(folder, 'a.txt'), 'one\n');
  const of = async () => {
    await appendFile(join(folder, 'a.txt'), 'mine\n');
    return { withdraw() {} };
  };
  const late = { ...call, checkpoints: { ...call.checkpoints, of } } as unknown as ToolCall;
  await expect(editFile.run({ path: 'a.txt', old: 'one', new: 'two' }, late)).rejects.toThrow('changed just now');
  const deletion = { changes: [{ path: 'a.txt', delete: true }] };
  await expect(patchFiles.run(deletion, late)).rejects.toThrow('changed just now');
  expect(await read('a.txt')).toBe('one\nmine\nmine\n');
});

test('a patch that fails halfway leaves every file as it was', async () => {
  await writeFile(join(folder, 'edited.txt'), 'old');
  await writeFile(join(folder, 'deleted.txt'), 'kept');
  const changes = [
    { path: 'edited.txt', old: 'old', new: 'new' },
    { path: 'deleted.txt', delete: true },
    { path: 'made.txt', content: 'made' },
    { path: 'edited.txt/inside.txt', content: 'impossible' },
  ];
  await expect(patchFiles.run({ changes }, call)).rejects.toThrow('edited.txt/inside.txt');
  expect((await readdir(folder)).sort()).toEqual(['deleted.txt', 'edited.txt']);
  expect([await read('edited.txt'), await read('deleted.txt')]).toEqual(['old', 'kept']);
});

test('one file can be searched, also when only some kinds of files are wanted', async () => {
  await mkdir(join(folder, 'src'));
  await writeFile(join(folder, 'src/tea.ts'), 'const tea = 1;\n');
  const { content } = await searchFiles.run({ pattern: 'tea', path: 'src/tea.ts', files: '*.ts' }, call);
  expect(content).toBe('src/tea.ts:1: const tea = 1;');
});

test.each([
  ['Vogt', `…${'b'.repeat(99)} Vogt ${'c'.repeat(99)}…${'d'.repeat(99)} Vogt.`],
  ['b Vogt.*', `…${'b'.repeat(101)} Vogt ${'c'.repeat(900)}${'d'.repeat(900)} Vogt.`],
  ['[ab]', `${'b'.repeat(105)}… (and more in this line)`],
])('of a long line the places found are shown: %s', async (pattern, expected) => {
  await writeFile(join(folder, 'a.md'), `${'b'.repeat(900)} Vogt ${'c'.repeat(900)}${'d'.repeat(900)} Vogt.\n`);
  expect((await searchFiles.run({ pattern }, call)).content).toBe(`a.md:1: ${expected}`);
});

test('the end of a line is found whatever its kind', async () => {
  await writeFile(join(folder, 'a.txt'), 'one;\r\none;two\r\n');
  expect((await searchFiles.run({ pattern: 'one;$' }, call)).content).toBe('a.txt:1: one;');
});

test('a plain pattern is not too much for a large file in which every line matches', async () => {
  await writeFile(join(folder, 'a.txt'), 'ab\n'.repeat(600_000));
  const { content } = await searchFiles.run({ pattern: 'a' }, call);
  expect(String(content).split('\n').slice(-2)).toEqual(['a.txt:200: ab', '(more lines match; narrow the search)']);
});

test('a search for empty lines finds those that there are', async () => {
  await writeFile(join(folder, 'a.txt'), 'a\n\nb\n');
  for (const path of ['.', 'a.txt']) {
    expect((await searchFiles.run({ pattern: '^$', path }, call)).content).toBe('a.txt:2: ');
  }
});

test('a pattern that would never end is given up', async () => {
  await writeFile(join(folder, 'a.txt'), `${'a'.repeat(50)}b`);
  await expect(searchFiles.run({ pattern: '(a+)+$' }, call)).rejects.toThrow('This pattern takes too long.');
});

test('a large file is searched when it is named, and otherwise said to be left out', async () => {
  await writeFile(join(folder, 'server.log'), `${'all is well\n'.repeat(300_000)}an error\nthe end`);
  const named = await searchFiles.run({ pattern: 'error|end', path: 'server.log' }, call);
  expect(named.content).toBe('server.log:300001: an error\nserver.log:300002: the end');
  await writeFile(join(folder, 'film.mp4'), Buffer.alloc(3_000_000));
  const { content } = await searchFiles.run({ pattern: 'error' }, call);
  expect(content).toBe('No line matches.\n(not searched, larger than 2 MB: server.log; give one as `path`)');
  await writeFile(join(folder, 'data.json'), `${'1,'.repeat(2_500_000)}error\nthe end`);
  const { content: last } = await searchFiles.run({ pattern: 'the end', path: 'data.json' }, call);
  expect(last).toBe('data.json:2: the end');
});

const utf16 = (text: string) => Buffer.from(`\uFEFF${text}`, 'utf16le');
const encodings: [string, (text: string) => Buffer][] = [
  ['Windows-1252', (text) => Buffer.from(text.replaceAll('€', '\x80'), 'latin1')],
  ['UTF-16', utf16],
  ['UTF-16, the other way round', (text) => utf16(text).swap16()],
  ['UTF-8 with a mark', (text) => Buffer.from(`\uFEFF${text}`)],
];
test.each(encodings)('a text in %s is read as people see it, and stays in it when it is changed', async (_, encode) => {
  await writeFile(join(folder, 'a.txt'), encode('Größe\r\n5 €\r\n'));
  expect((await readPath.run({ path: 'a.txt', limit: 1 }, call)).content).toMatch(/^ {4}1 {2}Größe\s/);
  const { metadata } = await editFile.run({ path: 'a.txt', old: '5 €', new: '6 €\nMaß' }, call);
  expect(metadata).toMatchObject({ files: [{ patch: expect.stringContaining('-5 €\r\n+6 €\r\n+Maß') }] });
  expect(await readFile(join(folder, 'a.txt'))).toEqual(encode('Größe\r\n6 €\r\nMaß\r\n'));
  await writeWhole.run({ path: 'a.txt', content: '7 €\n' }, call);
  expect(await readFile(join(folder, 'a.txt'))).toEqual(encode('7 €\r\n'));
});

test.each(encodings)('a text in %s is searched as it reads', async (_, encode) => {
  await writeFile(join(folder, 'a.txt'), encode('Größe\nMaß'));
  await writeFile(join(folder, 'long.txt'), encode(`${'Länge\n'.repeat(500_000)}Maß`));
  const search = async (pattern: string, path?: string) => (await searchFiles.run({ pattern, path }, call)).content;
  expect(await search('^Größe$', 'a.txt')).toBe('a.txt:1: Größe');
  expect(await search('^Maß$', 'long.txt')).toBe('long.txt:500001: Maß');
  expect(await search('^Größe$')).toBe(
    'a.txt:1: Größe\n(not searched, larger than 2 MB: long.txt; give one as `path`)',
  );
});

test('a search doesn’t follow a link that took the place of a folder', async () => {
  const other = await testFolder();
  for (const place of [folder, other]) await mkdir(join(place, 'data'));
  for (const place of [folder, other]) await writeFile(join(place, 'data/a.txt'), 'a secret');
  execFileSync('git', ['init', '-q'], { cwd: folder });
  execFileSync('git', ['add', '.'], { cwd: folder });
  await rm(join(folder, 'data'), { recursive: true });
  await symlink(join(other, 'data'), join(folder, 'data'));
  expect((await searchFiles.run({ pattern: 'secret' }, call)).content).toBe('No line matches.');
});

test('outside of the project the user is asked for the path itself, not for the folder around it', async () => {
  const other = await realpath(await testFolder());
  await writeFile(join(other, 'a.txt'), 'a');
  const asked: string[][] = [];
  call.allow = async ({ resources }) => void asked.push(resources);
  for (const path of [other, join(other, 'a.txt')]) await readPath.run({ path }, call);
  expect(asked).toEqual([[other], [join(other, 'a.txt')]]);
});

test.each([
  [undefined, 'rm -rf *'],
  ['.', 'rm -rf *'],
  ["it's", "cd 'it'\\''s' || exit; rm -rf *"],
])('a command is allowed for its folder: %s', async (place, expected) => {
  const asked: string[][] = [];
  call.allow = async ({ resources }) => {
    asked.push(resources);
    throw new Error('No');
  };
  await expect(runCommand.run({ command: 'rm -rf *', folder: place }, call)).rejects.toThrow('No');
  expect(asked).toEqual([[expected]]);
});
