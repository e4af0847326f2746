/*
 * Checks that paths survive the way to a file address and back, with reserved characters and
 * backslashes among them.
 */
import { expect, test } from 'vitest';
import { fileUrlToPath, pathToFileUrl } from './file-paths';

test.each([
  ['/p/50% of #1 & more?.txt', '/p/50% of #1 & more?.txt'],
  ['/p/from windows\\notes.txt', '/p/from windows\\notes.txt'],
  ['C:\\Work\\ä b.txt', 'C:/Work/ä b.txt'],
])('the address of %s leads back to it', (path, back) => {
  expect(fileUrlToPath(pathToFileUrl(path))).toBe(back);
});
