import { expect, test } from 'vitest';
import { readTextTable } from './text-table';

test.each<[string, string, string[][]]>([
  [
    'plain cells',
    'a,b\n1,2',
    [
      ['a', 'b'],
      ['1', '2'],
    ],
  ],
  [
    'quoted ones with signs of the table in them',
    '"a,""b""\nc",d\r\n"",e\r\n',
    [
      ['a,"b"\nc', 'd'],
      ['', 'e'],
    ],
  ],
  ['inches, and words behind a quote', '5" pipe,"a"b', [['5" pipe', 'ab']]],
  [
    'another delimiter',
    'Preis;"a,b,c,d"\n4,50;x',
    [
      ['Preis', 'a,b,c,d'],
      ['4,50', 'x'],
    ],
  ],
  ['a delimiter by name', 'sep=|\na,b|c', [['a,b', 'c']]],
  ['empty rows and cells', 'a\n\n,,b\n', [['a'], [''], ['', '', 'b']]],
  ['a quote that is never closed', 'a,"b\nc', [['a', 'b\nc']]],
  ['nothing', '', []],
])('%s', (_, text, rows) => {
  const table = readTextTable(text);
  expect(Array.from({ length: table.rows }, (__, at) => table.row(at))).toEqual(rows);
  expect(table.columns).toBe(Math.max(0, ...rows.map((row) => row.length)));
});
