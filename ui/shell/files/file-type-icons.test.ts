/*
 * Checks which drawing a file name gets: whole names before suffixes, longer suffixes before
 * shorter ones, and the plain file for names that match nothing.
 */
import { expect, it } from 'vitest';
import { fileIconDrawing } from './file-type-icons';
import drawings from './icons/drawings.json';

it.each([
  ['index.d.ts', 'typescript-def'],
  ['a.tsx', 'react_ts'],
  ['README.md', 'readme'],
  ['notes.md', 'markdown'],
  ['.env', 'tune'],
  ['env', 'file'],
  ['archive.tar.gz', 'zip'],
  ['docker-compose.yaml', 'yaml'],
  ['song.ogg', 'video'],
  ['constructor', 'file'],
  ['a.constructor', 'file'],
] as const)('draws %s as %s', (name, icon) => {
  expect(fileIconDrawing(name)).toBe(drawings[icon]);
});
