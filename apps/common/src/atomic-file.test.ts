import { spawnSync } from 'node:child_process';
import { chmod, mkdir, readdir, readFile, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { atomicRename, saveJson, writeFileAtomically } from './atomic-file';
import { testFolder } from './test-folder';

const permissions = async (file: string) => (await stat(file)).mode & 0o777;

test('JSON lands complete, private and without left-overs', async () => {
  const base = await testFolder();
  const file = join(base, 'deep', 'settings.json');
  await Promise.all([saveJson(file, { a: 1 }), saveJson(file, { a: 2 })]);
  expect(['{\n  "a": 1\n}\n', '{\n  "a": 2\n}\n']).toContain(await readFile(file, 'utf8'));
  expect(await readdir(join(base, 'deep'))).toEqual(['settings.json']);
  expect(await permissions(file)).toBe(0o600);
});

test("a file of the user's keeps its permissions, however long its name is", async () => {
  const file = join(await testFolder(), 'ü'.repeat(127));
  await writeFile(file, 'old');
  await chmod(file, 0o775);
  await writeFileAtomically(file, 'new', { usersFile: true });
  expect(await readFile(file, 'utf8')).toBe('new');
  expect(await permissions(file)).toBe(0o775);
});

test('others can’t read a file that was readable and is to be private, not even while it is written', async () => {
  const folder = await testFolder();
  const file = join(folder, 'keys');
  await writeFile(file, 'none', { mode: 0o644 });
  const seen: number[] = [];
  const mayReplace = async () => {
    const unfinished = (await readdir(folder)).filter((name) => name !== 'keys');
    for (const name of unfinished) seen.push(await permissions(join(folder, name)));
    return true;
  };
  await writeFileAtomically(file, 'secret', { usersFile: true, mode: 0o600, mayReplace });
  expect([...seen, await permissions(file)]).toEqual([0o600, 0o600]);
});

test('a failed write leaves nothing behind', async () => {
  const base = await testFolder();
  await mkdir(join(base, 'taken'));
  await expect(writeFileAtomically(join(base, 'taken'), 'text')).rejects.toThrow();
  expect(await readdir(base)).toEqual(['taken']);
});

test('what a kill left half written beside the user’s files goes with the next one that is written there', async () => {
  const folder = await testFolder();
  const { pid: ended } = spawnSync(process.execPath, ['--version']);
  const names = [ended, process.ppid].map((writer) => `.varnok-${writer}.0123abcd.tmp`);
  for (const name of names) await writeFile(join(folder, name), 'ha');
  await writeFileAtomically(join(folder, 'a.txt'), 'whole', { usersFile: true });
  expect((await readdir(folder)).sort()).toEqual([names[1], 'a.txt']);
});

test('a rename is tried again while the target is in use, five times in all', async () => {
  const busy = Object.assign(new Error('busy'), { code: 'EBUSY' });
  const failing = (times: number, error: Error) => {
    const state = { calls: 0 };
    const move = () => {
      state.calls++;
      return state.calls <= times ? Promise.reject(error) : Promise.resolve();
    };
    return { state, move };
  };
  const short = failing(3, busy);
  await atomicRename('a', 'b', short.move);
  expect(short.state.calls).toBe(4);
  const lasting = failing(9, busy);
  await expect(atomicRename('a', 'b', lasting.move)).rejects.toBe(busy);
  expect(lasting.state.calls).toBe(5);
  const other = failing(9, new Error('gone'));
  await expect(atomicRename('a', 'b', other.move)).rejects.toThrow('gone');
  expect(other.state.calls).toBe(1);
});
