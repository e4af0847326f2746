import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { testFolder } from '../shared/test-folder';
import { editFile } from './change-files';
import type { ToolCall } from './tool';

let folder: string;
let call: ToolCall;
beforeEach(async () => {
  folder = await testFolder();
  call = {
    session: { directory: folder },
    signal: new AbortController().signal,
    checkpoints: { of: async () => ({ withdraw() {} }) },
    allow: async () => {},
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
