import { expect, test } from 'vitest';
import { fileTypeLabel, fileViewerKind, fileViewModes, hexLines } from './viewer-kinds';

test.each([
  ['a.svg', 'text', 'image'],
  ['notes.MD', 'text', 'markdown'],
  ['notes.md', 'binary', 'other'],
  ['letter.docx', 'binary', 'word'],
  ['letter.docx', 'text', 'text'],
  ['empty.zip', 'text', 'text'],
  ['prices.csv', 'text', 'sheet'],
  ['song.ogg', 'binary', 'audio'],
  ['photos.png', 'folder', 'other'],
  ['Makefile', 'text', 'text'],
] as const)('%s with %s content opens as %s', (name, kind, viewer) => {
  expect(fileViewerKind({ name, kind })).toBe(viewer);
});

test('only text can be edited', () => {
  expect(fileViewModes({ name: 'a.csv', kind: 'text' }, 'sheet')).toEqual(['Table', 'Edit']);
  expect(fileViewModes({ name: 'a.xlsx', kind: 'binary' }, 'sheet')).toBeUndefined();
});

test('a file that nothing shows tells its type and first bytes', () => {
  expect(fileTypeLabel({ name: 'set-up.exe', kind: 'binary' })).toBe('Windows application');
  expect(fileTypeLabel({ name: 'a.tar.gz', kind: 'binary' })).toBe('GZ file');
  expect(hexLines(Array.from('%PDF-', (sign) => sign.charCodeAt(0)))).toEqual([
    { offset: '00000000', bytes: '25 50 44 46 2D' },
  ]);
  expect(hexLines(Array.from({ length: 100 }, () => 10))).toHaveLength(4);
});
