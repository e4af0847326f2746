import { execFileSync } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { chmod, mkdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { testFolder } from '@varnok/common/test-folder';
import { beforeEach, describe, expect, test } from 'vitest';
import { readContent } from '../files/file-content';
import { bringBack } from './bring-back';
import { changesAsDiffs } from './change-diffs';
import { createCheckpoints } from './checkpoints';
import { finishStepBack } from './history';
import type { FileChange, Move, Session, SessionChange } from './session';
import { commandsEnded } from './unsettled';
import { reversed, waysBack } from './ways-back';

let folder: string;
let store: string;
let changes: FileChange[];
beforeEach(async () => {
  folder = await testFolder();
  store = join(folder, '.store');
  changes = [];
});

const file = (name: string) => join(folder, name);
const read = (name: string) => readFile(file(name), 'utf8');

function checkpointsIn(store: string) {
  const keep = (...kept: SessionChange[]) =>
    changes.push(...kept.flatMap((each) => ('file' in each ? [each.file] : [])));
  const session = { directory: folder, records: { unguarded: [] }, keep } as unknown as Session;
  return createCheckpoints({ session, turn: 't', store, cache: store, enabled: () => true });
}

/** An agent's change of a file, with its checkpoint. */
async function change(name: string, content: string | Buffer | null): Promise<void> {
  const before = (await readContent(file(name))) ?? null;
  const bytes = typeof content === 'string' ? Buffer.from(content) : content;
  await checkpointsIn(store).of(file(name), before, bytes && { content: bytes, mode: before?.mode ?? 0o644 });
  if (content === null) await rm(file(name));
  else await writeFile(file(name), content);
}

test('files come back with content and mode; a file of the turn goes', async () => {
  await writeFile(file('run.sh'), 'one\n');
  await chmod(file('run.sh'), 0o755);
  await writeFile(file('gone.txt'), 'kept');
  await change('run.sh', 'two\n');
  await change('run.sh', 'three\n');
  await change('gone.txt', null);
  await change('new.txt', 'new');
  const done = await bringBack(store, folder, waysBack(changes));
  expect(await read('run.sh')).toBe('one\n');
  expect((await stat(file('run.sh'))).mode & 0o777).toBe(0o755);
  expect(await read('gone.txt')).toBe('kept');
  await expect(read('new.txt')).rejects.toThrow('ENOENT');
  // And forward again.
  await bringBack(store, folder, reversed(done));
  expect([await read('run.sh'), await read('new.txt')]).toEqual(['three\n', 'new']);
});

test('what someone else wrote in the same lines since is never overwritten, and then nothing is', async () => {
  await writeFile(file('a.txt'), 'a\n');
  await writeFile(file('b.txt'), 'b\n');
  await change('a.txt', 'A\n');
  await change('b.txt', 'B\n');
  await writeFile(file('b.txt'), 'mine\n');
  await expect(bringBack(store, folder, waysBack(changes))).rejects.toThrow(
    '“b.txt” (line 1) was changed in the same place since. Take that change back, or try again to keep it.',
  );
  await writeFile(file('a.txt'), 'mine\n');
  await expect(bringBack(store, folder, waysBack(changes))).rejects.toThrow(
    '“a.txt” (line 1) and “b.txt” (line 1) were changed',
  );
  await writeFile(file('a.txt'), 'A\n');
  expect([await read('a.txt'), await read('b.txt')]).toEqual(['A\n', 'mine\n']);
  // A mere by-product of a command stays as it is and holds nothing up.
  const ways = waysBack(changes.map((each) => ({ ...each, command: true as const })));
  await bringBack(store, folder, ways);
  expect([await read('a.txt'), await read('b.txt')]).toEqual(['a\n', 'mine\n']);
});

test('other lines that someone else wrote since stay, byte for byte', async () => {
  const text = (...lines: string[]) => Buffer.from(lines.join('\n'), 'latin1');
  await writeFile(file('a.txt'), text('a', 'b', 'c', 'd'));
  await change('a.txt', text('A', 'b', 'c', 'd'));
  await writeFile(file('a.txt'), text('A', 'b', 'c', 'Größe'));
  await bringBack(store, folder, waysBack(changes));
  expect(await readFile(file('a.txt'))).toEqual(text('a', 'b', 'c', 'Größe'));
});

const written =
  (encoding: BufferEncoding, { mark = '', end = '\n' } = {}) =>
  (text: string) =>
    Buffer.from(mark + text.replaceAll('\n', end), encoding);
const [windows, utf8, wide] = [written('latin1'), written('utf8'), written('utf16le', { mark: '\uFEFF' })];
const [ended, endedInUtf8] = [written('latin1', { end: '\r\n' }), written('utf8', { end: '\r\n' })];

test.each([
  ['from Windows-1252', windows, utf8, 'süß\n', 'Für Jörg\n'],
  ['from Windows-1252, which can’t hold what was added', windows, utf8, 'süß\n', '⅓ cup\n'],
  ['from Windows-1252, which it still names', windows, utf8, '<meta charset=latin1>ü\n', 'Jörg\n'],
  ['to UTF-16', utf8, wide, 'sweet\n', '⅓ cup\n'],
  ['from CRLF', ended, windows, 'süß\nsour\n', 'Für Jörg\n'],
  ['from CRLF and Windows-1252', ended, utf8, 'süß\nsour\n', 'Für Jörg\n'],
  ['to CRLF', utf8, endedInUtf8, 'süß\nsour\n', '⅓ cup\n'],
])('a text that a command converted goes back, and forward again, with what was added since: %s', async (...row) => {
  const [, before, after, text, added] = row;
  await writeFile(file('a.txt'), before(text));
  await change('a.txt', after(text));
  await writeFile(file('a.txt'), after(text + added));
  const done = await bringBack(store, folder, waysBack(changes.map((each) => ({ ...each, command: true }))));
  const isHeld = before !== windows || !added.includes('⅓');
  expect(await readFile(file('a.txt'))).toEqual((isHeld ? before : after)(text + added));
  if (!isHeld) return;
  await writeFile(file('a.txt'), before(text + added + added));
  await bringBack(store, folder, reversed(done));
  expect(await readFile(file('a.txt'))).toEqual(after(text + added + added));
});

test('the mark of an encoding stays at the beginning when someone else writes above an agent’s first line', async () => {
  const marked = written('utf8', { mark: '\uFEFF' });
  await writeFile(file('a.txt'), marked('one two\n'));
  await change('a.txt', marked('agent\none two\n'));
  await writeFile(file('a.txt'), marked('mine\nagent\none two\n'));
  await bringBack(store, folder, waysBack(changes));
  expect(await readFile(file('a.txt'))).toEqual(marked('mine\none two\n'));
});

test('lines in UTF-8 that a command put into a text in Windows-1252 go, and those that were added since fit in', async () => {
  await writeFile(file('a.txt'), windows('süß\n\n'));
  const mixed = Buffer.concat([windows('süß\n\n'), utf8('Käse\nÖl\nNüsse\n\n')]);
  await change('a.txt', mixed);
  await writeFile(file('a.txt'), Buffer.concat([mixed, utf8('Für Jörg\n')]));
  await bringBack(store, folder, waysBack(changes));
  expect(await readFile(file('a.txt'))).toEqual(windows('süß\n\nFür Jörg\n'));
});

test('what was added in UTF-8 stays readable when a command had put mostly lines in Windows-1252 there', async () => {
  await writeFile(file('a.txt'), utf8('süß\n\n'));
  const mixed = Buffer.concat([utf8('süß\n\n'), windows('Käse\nÖl\nNüsse\nMöhren\nGrünkohl\n\n')]);
  await change('a.txt', mixed);
  await writeFile(file('a.txt'), Buffer.concat([mixed, utf8('Für Jörg\n')]));
  await bringBack(store, folder, waysBack(changes));
  expect(await readFile(file('a.txt'))).toEqual(utf8('süß\n\nFür Jörg\n'));
});

test('of a new file only what someone else has added to it stays, but one that a command made stays whole', async () => {
  for (const name of ['report.md', 'log.txt', 'plain.txt']) await change(name, 'one\n\ntwo');
  await writeFile(file('report.md'), 'one\n\ntwo\n\nmine');
  await writeFile(file('log.txt'), 'one\n\ntwo\n\nmine');
  await writeFile(file('plain.txt'), 'one\n\ntwo\n');
  const ofCommand = (each: FileChange) => (each.path === file('log.txt') ? { ...each, command: true as const } : each);
  await bringBack(store, folder, waysBack(changes.map(ofCommand)));
  expect([await read('report.md'), await read('log.txt')]).toEqual(['\nmine', 'one\n\ntwo\n\nmine']);
  await expect(read('plain.txt')).rejects.toThrow('ENOENT');
});

test('what someone else wrote between two changes is no part of their diff, and stays when both are taken back', async () => {
  const text = (...words: string[]) => `${words.join('\n\n\n')}\n`;
  await writeFile(file('a.txt'), text('a', 'b', 'c'));
  await change('a.txt', text('A', 'b', 'c'));
  await writeFile(file('a.txt'), text('A', 'mine', 'c'));
  await change('a.txt', text('A', 'mine', 'C'));
  const [diff] = await changesAsDiffs(store, folder, changes);
  expect(diff?.patch.match(/^[-+].*/gm)).toEqual(['-a', '+A', '-c', '+C']);
  await bringBack(store, folder, waysBack(changes));
  expect(await read('a.txt')).toBe(text('a', 'mine', 'c'));
});

test('a file comes back where a folder has taken its place, and the folder where the file was', async () => {
  await writeFile(file('config'), 'old');
  await change('config', null);
  await mkdir(file('config'));
  await change('config/main', 'new');
  const done = await bringBack(store, folder, waysBack(changes));
  expect(await read('config')).toBe('old');
  await bringBack(store, folder, reversed(done));
  expect(await read('config/main')).toBe('new');
});

describe.each(['a repository', 'a plain folder'])('in %s', (kind) => {
  test.each([
    ['renamed', 'mv old new'],
    ['changed', 'echo A > next; mv next old/a.txt'],
    ['replaced by a link', 'rm -r old; ln -s other old'],
    [
      'replaced by a file, and a file in it by a folder',
      'mv old/a.txt b; rm -r old; mv b old; rm other/a.txt; mkdir other/a.txt; echo > other/a.txt/c',
    ],
    ['filled', 'mkdir -m 750 old/more; mkdir old/more/yet; echo > old/more/yet/c.txt'],
  ])('a folder that a command %s is as it was, for whom it was, and goes again', async (_, command) => {
    const run = (line: string) => execFileSync('sh', ['-c', line], { cwd: folder, encoding: 'utf8' });
    const state = () => run("find . -path ./.git -prune -o -printf '%p %M\\n' | sort");
    if (kind === 'a repository') run('git init -q');
    run('mkdir old other; echo a > old/a.txt; echo a > other/a.txt; echo b > old/b.txt');
    run('chmod 700 old; chmod 600 old/a.txt; chmod 775 old/b.txt');
    const before = state();
    const outside = await testFolder();
    const done = await checkpointsIn(outside).aroundCommand();
    run(command);
    await done();
    const after = state();
    const moves = await bringBack(outside, folder, waysBack(changes));
    expect(state()).toBe(before);
    await bringBack(outside, folder, reversed(moves));
    expect(state()).toBe(after);
  });
});

test('a file that a command let others read is private again, also when the user has changed it since', async () => {
  await writeFile(file('keys'), 'one\n\n\n\ntwo\n', { mode: 0o600 });
  const outside = await testFolder();
  const done = await checkpointsIn(outside).aroundCommand();
  execFileSync('sh', ['-c', 'sed s/one/ONE/ keys > next; mv next keys'], { cwd: folder });
  await done();
  await writeFile(file('keys'), 'ONE\n\n\n\nmine\n');
  await bringBack(outside, folder, waysBack(changes));
  expect([await read('keys'), (await stat(file('keys'))).mode & 0o777]).toEqual(['one\n\n\n\nmine\n', 0o600]);
});

test('a file that the user has made private since a command changed it stays private', async () => {
  await writeFile(file('keys'), 'old', { mode: 0o644 });
  const outside = await testFolder();
  const done = await checkpointsIn(outside).aroundCommand();
  await writeFile(file('keys'), 'new');
  await done();
  await chmod(file('keys'), 0o600);
  await bringBack(outside, folder, waysBack(changes));
  expect([await read('keys'), (await stat(file('keys'))).mode & 0o777]).toEqual(['old', 0o600]);
});

test('changes that several commands tell of at the same time are taken back once', async () => {
  await writeFile(file('a.txt'), '0');
  for (const text of ['1', '2', '3']) await change('a.txt', text);
  const [first, second, third] = changes;
  const overlapping = [
    [first, second],
    [second, third],
  ].flatMap(([from, to]) => (from && to ? [{ ...to, before: from.before, command: true as const }] : []));
  await bringBack(store, folder, waysBack([...changes, ...overlapping]));
  expect(await read('a.txt')).toBe('0');
});

test('what the user wrote between two turns, and the second one removed, is not lost when both are taken back', async () => {
  await writeFile(file('a.txt'), 'one\n');
  await change('a.txt', 'two\n');
  await writeFile(file('a.txt'), 'mine\n');
  await change('a.txt', 'one\n');
  await expect(bringBack(store, folder, waysBack(changes))).rejects.toThrow('“a.txt” (line 1) was changed');
  await bringBack(store, folder, waysBack(changes.slice(1)));
  expect(await read('a.txt')).toBe('mine\n');
});

test('of what a command did to a text only the lines stay that the user has changed since', async () => {
  await writeFile(file('a.txt'), 'one\n\n\ntwo\n\n\nthree\n');
  await change('a.txt', 'ONE\n\n\ntwo\n\n\nTHREE\n');
  await writeFile(file('a.txt'), 'mine\n\n\ntwo\n\n\nTHREE\n');
  await change('a.txt', 'mine\n\n\nTWO\n\n\nTHREE\n');
  await bringBack(store, folder, waysBack(changes.map((each) => ({ ...each, command: true }))));
  expect(await read('a.txt')).toBe('mine\n\n\ntwo\n\n\nthree\n');
});

test('what is written while files are brought back stays, and nothing is brought back then', async () => {
  for (const name of ['a.txt', 'b.txt']) {
    await writeFile(file(name), 'old');
    await change(name, 'new');
  }
  const write = () => writeFileSync(file('b.txt'), 'mine');
  await expect(bringBack(store, folder, waysBack(changes), write)).rejects.toThrow('“b.txt” was changed just now');
  expect([await read('a.txt'), await read('b.txt')]).toEqual(['new', 'mine']);
});

test('a step back that a kill has ended halfway is finished, without what the user wrote since', async () => {
  for (const name of ['a.txt', 'b.txt', 'c.txt']) {
    await writeFile(file(name), 'old');
    await change(name, 'new');
  }
  let files: Move[] = [];
  await bringBack(store, folder, waysBack(changes), ({ moves }) => (files = moves));
  await writeFile(file('b.txt'), 'new');
  await writeFile(file('c.txt'), 'mine');
  const records = { stepsBack: [{ message: 'm', files, unfinished: true }] };
  const keepIfPossible = ({ set }: { set: object }) => Object.assign(records, set);
  const session = { directory: folder, records, keepIfPossible } as unknown as Session;
  finishStepBack(session, store);
  await commandsEnded(session);
  expect(await Promise.all(['a.txt', 'b.txt', 'c.txt'].map(read))).toEqual(['old', 'old', 'mine']);
  expect(records.stepsBack).toMatchObject([{ unfinished: false }]);
});
