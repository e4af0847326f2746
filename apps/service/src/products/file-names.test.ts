import { expect, test } from 'vitest';
import type { FileRow } from '../files/file-records';
import { nameFiles } from './file-names';

test('a model knows files by names that it can write, each by its own', () => {
  const files = ['U\u0308ber 1\u202fPM.pdf', 'Über 1 PM.pdf'].map(
    (name) => ({ id: name, series: name, name }) as FileRow,
  );
  const known = nameFiles(files, (file) => [file]);
  expect([...known.values()].map(({ name }) => name)).toEqual(['Über 1 PM.pdf', 'Über 1 PM.pdf (2)']);
});
