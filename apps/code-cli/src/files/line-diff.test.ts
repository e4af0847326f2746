import { execFileSync } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { testFolder } from '@varnok/common/test-folder';
import { expect, test } from 'vitest';
import { unifiedDiff } from './line-diff';

test.each([
  ['a\nb\nc\n', 'a\nB\nc\n', '@@ -1,3 +1,3 @@\n a\n-b\n+B\n c\n', 1, 1],
  ['', 'x\ny\n', '@@ -0,0 +1,2 @@\n+x\n+y\n', 2, 0],
  ['x\n', '', '@@ -1 +0,0 @@\n-x\n', 0, 1],
  ['a', 'a\n', '@@ -1 +1 @@\n-a\n\\ No newline at end of file\n+a\n', 1, 1],
  ['same\n', 'same\n', '', 0, 0],
])('the diff from %j to %j', (before, after, patch, additions, deletions) => {
  expect(unifiedDiff(before, after)).toEqual({ patch, additions, deletions });
});

const manyLines = (line: (at: number) => string) => Array.from({ length: 3000 }, (_, at) => line(at)).join('');

test.each([
  ['changed', manyLines((at) => `\t${at}\n}\n`), manyLines((at) => `  ${at}\n}\n`), 3000],
  ['changed places', manyLines((at) => `${at}\n`), manyLines((at) => `${at ^ 1}\n`), 1500],
])('lines that stayed are no part of the diff, however many others %s', (_, before, after, count) => {
  const { additions, deletions } = unifiedDiff(before, after);
  expect([additions, deletions]).toEqual([count, count]);
});

test('every diff turns the old text into the new one', async () => {
  const folder = await testFolder();
  // A fixed generator: a failure must come back.
  let seed = 7;
  const random = (below: number) => {
    seed = (seed * 48271) % 2147483647;
    return seed % below;
  };
  const text = () => Array.from({ length: random(40) }, () => `${random(6)}\n`).join('');
  for (let run = 0; run < 60; run++) {
    const [before, after] = [text(), text()];
    if (before === after) continue;
    const file = join(folder, 'file');
    writeFileSync(file, before);
    const patch = `--- a/file\n+++ b/file\n${unifiedDiff(before, after).patch}`;
    execFileSync('git', ['apply', '--unidiff-zero', '-'], { cwd: folder, input: patch });
    expect(execFileSync('cat', [file], { encoding: 'utf8' })).toBe(after);
  }
});
