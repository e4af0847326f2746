import { type CellObject, read, utils, write } from '@e965/xlsx';
import { expect, test } from 'vitest';
import { cellText } from './cell-text';

test.each([
  ['dd.mm.yyyy', '12.01.2026'],
  ['[$-407]d. mmmm yyyy;@', '12. January 2026'],
  ['dd.mm.yy hh:mm "Std."', '12.01.26 13:41 Std.'],
  ['hh.mm', '13.41'],
  // Shown as 12.01.2026 in one country and as 1/12/2026 in another.
  ['m/d/yy', '2026-01-12'],
  ['m/d/yy h:mm', '2026-01-12 13:41'],
  ['mm:ss.00', '41:15.00'],
  ['0.00', '46034.57'],
])('a date reads as its cell shows it: %s', (format, expected) => {
  const sheet = utils.aoa_to_sheet([[{ t: 'n', v: 46034.5703125, z: format }]]);
  const bytes = write({ SheetNames: ['a'], Sheets: { a: sheet } }, { type: 'array', bookType: 'xlsx' });
  const { a } = read(bytes, { cellDates: true, cellNF: true }).Sheets;
  expect(cellText(a?.A1 as CellObject)).toBe(expected);
});
