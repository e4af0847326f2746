/*
 * Checks the diff parser and the two functions that shorten its result, with small patches written
 * in place. Most cases compare plain strings, so that kind, number and text can be read off
 * together.
 */
import { expect, it } from 'vitest';
import { cutLongLines, firstDiffLines, parseUnifiedDiff } from './diff-lines';

/**
 * A hunk line has no number, which leaves two spaces after its kind.
 */
const shown = (patch: string, limit?: number) =>
  parseUnifiedDiff(patch, limit).map(({ kind, number, text }) => `${kind} ${number ?? ''} ${text}`);

it('numbers lines by the file they stand in', () => {
  // The backslash line isn't counted, so "end" is 22, right after "new" at 21. A range without a
  // count, like `-30`, means one line.
  const patch = `diff --git a/a b/a
--- a/a
+++ b/a
@@ -10,3 +20,3 @@ function
 same
-old
+new
\\ No newline at end of file
 end
@@ -30 +40,2 @@
 x
+y`;
  expect(shown(patch)).toEqual([
    'hunk  @@ -10,3 +20,3 @@ function',
    'context 20 same',
    'del 11 old',
    'add 21 new',
    'context 22 end',
    'hunk  @@ -30 +40,2 @@',
    'context 40 x',
    'add 41 y',
  ]);
});

it('keeps content that looks like a header', () => {
  // The hunk's counts are used up after ` ===`, so the `=` and the file names that follow are
  // headers again.
  const patch = '--- a\n+++ b\n@@ -1,4 +1,3 @@\n--- note\n--\n+++ counter\n\n ===\n=\n--- c\n+++ d\n';
  expect(shown(patch).slice(1)).toEqual([
    'del 1 -- note',
    'del 2 -',
    'add 1 ++ counter',
    'context 2 ',
    'context 3 ===',
  ]);
});

it('takes a written file without hunks as new from its first line', () => {
  // Without hunks, lines that all begin with a plus count as content, even `+++i;`.
  expect(shown('+++i;\n+\n+b')).toEqual(['add 1 ++i;', 'add 2 ', 'add 3 b']);
  expect(shown('')).toEqual([]);
});

it('gives no more of a huge diff than is shown', () => {
  // The hunk line counts towards the 400 as well.
  const patch = `@@ -0,0 +1,200000 @@\n${'+line\n'.repeat(200_000)}`;
  expect(parseUnifiedDiff(patch, 400)).toHaveLength(400);
});

it('marks what the beginning of a diff leaves out', () => {
  // The first hunk line is dropped before counting, and the mark comes on top of the limit: a
  // limit of 4 gives five entries.
  const [first, second] = ['@@ -5 +5 @@\n-a\n+b\n', '@@ -30 +30 @@\n-c\n+d\n'];
  const texts = (patch: string, limit: number) => firstDiffLines(patch, limit).map(({ text }) => text);
  expect(texts(first + second, 5)).toEqual(['a', 'b', '@@ -30 +30 @@', 'c', 'd']);
  expect(texts(first + second, 4)).toEqual(['a', 'b', '@@ -30 +30 @@', 'c', '…']);
  expect(texts('+a\n+b', 2)).toEqual(['a', 'b']);
  expect(texts('+a\n+b\n+c', 2)).toEqual(['a', 'b', '…']);
});

it('shows what has changed in a paragraph, and only the beginning of those around it', () => {
  const words = Array.from({ length: 300 }, (_, at) => `word${at % 170}`).join(' ');
  const paragraph = (name: string) => `${words} ${name} sat. ${words} So did ${name}. ${words}`;
  // One deleted line faces two added ones, so only the first pair is compared and the last line
  // stays whole.
  const patch = ` ${words}\n-${paragraph('Vogt')}\n+${paragraph('Voigt')}\n+${words}\n`;
  const lines = cutLongLines(parseUnifiedDiff(`@@ -1,2 +1,3 @@\n${patch}`)).map(({ text }) => text);
  expect(lines).toEqual([
    '@@ -1,2 +1,3 @@',
    expect.stringMatching(/^word0 [^…]+…$/),
    expect.stringMatching(/^…[^…]+ Vogt sat\. [^…]+…[^…]+ So did Vogt\. [^…]+…$/),
    expect.stringMatching(/^…[^…]+ Voigt sat\. [^…]+…[^…]+ So did Voigt\. [^…]+…$/),
    words,
  ]);
  expect(Math.max(...lines.slice(0, 4).map(({ length }) => length))).toBeLessThan(500);
});
