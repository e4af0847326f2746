import { expect, test } from 'vitest';
import { archiveSummary, keptEntries, listArchive } from './archive-listing';

test('folders that an archive names are shown, but are no files of it', () => {
  const rest = { compressed: 0, method: 0, isEncrypted: false, offset: 0 };
  const entries = keptEntries([
    { name: 'notes/', size: 0, ...rest },
    { name: 'notes/menu.md', size: 9, ...rest },
    { name: 'empty/', size: 0, ...rest },
  ]);
  expect(archiveSummary(entries)).toEqual({ files: 1, bytes: 9 });
  expect(listArchive(entries, '').folders).toEqual(['empty', 'notes']);
});
