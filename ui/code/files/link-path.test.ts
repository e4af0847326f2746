import { expect, it } from 'vitest';
import { linkLine, resolveLinkPath } from './link-path';

it.each([
  ['file:///C:/Work/app/readme.md', undefined, 'C:/Work/app/readme.md'],
  ['file:///home/u/app/a.txt#L10', undefined, '/home/u/app/a.txt'],
  ['src/main.py:12:5', '/home/u/app', '/home/u/app/src/main.py'],
  ['index.js:238', '/home/u/app', '/home/u/app/index.js'],
  ['localhost:3000', '/home/u/app', undefined],
  ['tel:110', '/home/u/app', undefined],
  ['src/Makefile:3', '/home/u/app', '/home/u/app/src/Makefile:3'],
  ['../notes/a.md', 'C:\\Work\\app\\', 'C:\\Work\\notes\\a.md'],
  ['docs/My%20File.md#L3-L9', '/app', '/app/docs/My File.md'],
  ['100%.md?raw', '/app', '/app/100%.md'],
  ['Why%3F.md?raw', '/app', '/app/Why?.md'],
  ['file:///app/Draft%20%231', undefined, '/app/Draft #1'],
  ['docs/notes.md#set-up', '/app', '/app/docs/notes.md'],
  ['src/C#/v1.2#a.txt', '/app', '/app/src/C#/v1.2#a.txt'],
  ['C%23/Why%3F%20%237', '/app', '/app/C#/Why? #7'],
  ['What next?.md', '/app', '/app/What next?.md'],
  ['D:\\a.txt', undefined, 'D:\\a.txt'],
  ['D:%5Ca.txt:3', undefined, 'D:\\a.txt'],
  ['a.txt', undefined, undefined],
  ['#L10', '/app', undefined],
  ['mailto:a@b.c', '/app', undefined],
  ['file://%zz', '/app', undefined],
  // Never a path on another computer, except where the session itself works.
  ['//evil/share/x.txt', '/app', undefined],
  ['file://evil/share/x.txt', 'C:\\app', undefined],
  ['file:////evil/share/x.txt', '/app', undefined],
  ['//srv/work/../../evil/x', '\\\\srv\\work', undefined],
  ['//srv/work/a.ts', '\\\\srv\\work', '//srv/work/a.ts'],
  ['\\\\evil\\share', '/app', undefined],
])('resolves %s in %s to %s', (target, folder, path) => {
  expect(resolveLinkPath(target, folder)).toBe(path);
});

it.each([
  ['file:///home/u/app/a.txt#L10-L20', 10],
  ['src/main.py:12:5', 12],
  ['src/Makefile:3', undefined],
  ['docs/notes.md#setup', undefined],
])('finds the line in %s', (target, line) => {
  expect(linkLine(target)).toBe(line);
});
