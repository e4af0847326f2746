import { utils, type WorkBook, write } from '@e965/xlsx';
import { expect, test } from 'vitest';
import { cellAddress, columnLetters, mergedRange, moveCell, readsAsNumber } from './sheet-grid';
import { readSheetBook } from './sheet-workbook';

const bytesOf = (book: WorkBook, bookType: 'xlsx' | 'ods' | 'biff8') =>
  new Uint8Array(write(book, { type: 'array', bookType, compression: true, sheetStubs: true }) as ArrayBuffer);

test.each(['xlsx', 'ods', 'biff8'] as const)('a workbook as %s counts its cells from A1', async (type) => {
  const book = utils.book_new();
  const sheet = utils.sheet_add_aoa(
    {},
    [
      ['Dish', 'Price'],
      ['Soup', 4.5],
      ['Ёж', 1],
    ],
    { origin: 'C5' },
  );
  Object.assign(sheet.D6, { z: '0.00' });
  utils.book_append_sheet(book, sheet, 'Menu');
  const { sheets, cells, find } = await readSheetBook(bytesOf(book, type), type === 'biff8' ? 'a.xls' : `a.${type}`);
  expect(sheets).toMatchObject([{ name: 'Menu', isHidden: false, rows: 7, columns: 4, lengths: [0, 0, 4, 5] }]);
  expect(cells(0, { from: { row: 4, column: 1 }, to: { row: 8, column: 4 } })).toEqual([
    ['', 'Dish', 'Price'],
    // The writer of this kind leaves formats out.
    ['', 'Soup', type === 'ods' ? '4.5' : '4.50'],
    ['', 'Ёж', '1'],
    ['', '', ''],
  ]);
  expect(find(0, 'sOU')).toEqual({ row: 5, column: 2 });
});

test.each(['xlsx', 'biff8'] as const)('dates and times in %s read as they were written', async (type) => {
  const book = utils.book_new();
  const formats = ['dd.mm.yyyy', 'd.m.yy hh:mm "Uhr m."', 'yyyy-mm-dd', 'mm:ss.0'];
  const sheet = utils.aoa_to_sheet([formats.map(() => 46_034.5)]);
  for (const [column, z] of formats.entries()) Object.assign(sheet[`${columnLetters(column)}1`], { z });
  utils.book_append_sheet(book, sheet, 'Days');
  const { cells } = await readSheetBook(bytesOf(book, type), type === 'biff8' ? 'a.xls' : 'a.xlsx');
  expect(cells(0, { from: { row: 0, column: 0 }, to: { row: 1, column: 4 } })).toEqual([
    ['12.01.2026', '12.1.26 12:00 Uhr m.', '2026-01-12', '00:00.0'],
  ]);
});

test('hidden sheets, merged cells, and formulas without a value', async () => {
  const book = utils.book_new();
  const sheet = utils.aoa_to_sheet([['a', 'b']]);
  Object.assign(sheet, { A2: { t: 'z', f: 'SUM(A1:B1)' }, B2: { t: 'n', v: -0.5, z: 'hh:mm' } });
  sheet['!merges'] = [utils.decode_range('B2:D4')];
  sheet['!ref'] = 'A1:E9';
  utils.book_append_sheet(book, sheet, 'One');
  utils.book_append_sheet(book, utils.aoa_to_sheet([[1]]), 'Two');
  book.Workbook = { Sheets: [{ Hidden: 0 }, { Hidden: 1 }] };
  const { sheets, cells, detail } = await readSheetBook(bytesOf(book, 'xlsx'), 'a.xlsx');
  expect(sheets.map(({ isHidden }) => isHidden)).toEqual([false, true]);
  expect(mergedRange(sheets[0]?.merges ?? [], { row: 3, column: 3 })?.from).toEqual({ row: 1, column: 1 });
  expect(cells(0, { from: { row: 1, column: 0 }, to: { row: 2, column: 2 } })).toEqual([['=SUM(A1:B1)', '-0.5']]);
  expect(detail(0, { row: 1, column: 0 })).toMatchObject({ hasValue: false, formula: 'SUM(A1:B1)' });
  expect(detail(0, { row: 5, column: 0 })).toEqual({ text: '', hasValue: false, formula: undefined });
});

test.each([
  ['UTF-8', new TextEncoder().encode('Café,00123\n"a\nb",=1+1')],
  ['UTF-8 with its mark', new TextEncoder().encode('\ufeffCafé,00123\n"a\nb",=1+1')],
  ['one byte a letter', Uint8Array.from('Café,00123\n"a\nb",=1+1', (sign) => sign.charCodeAt(0))],
  [
    'two bytes a letter',
    new Uint8Array(Uint16Array.from('\ufeffCafé,00123\n"a\nb",=1+1', (s) => s.charCodeAt(0)).buffer),
  ],
  [
    'two bytes a letter, the other way round',
    Uint8Array.from([...'\ufeffCafé,00123\n"a\nb",=1+1'].flatMap((s) => [s.charCodeAt(0) >> 8, s.charCodeAt(0) & 255])),
  ],
])('values of a text table stay as they are written, in %s', async (_, bytes) => {
  const { cells } = await readSheetBook(bytes, 'prices.CSV');
  expect(cells(0, { from: { row: 0, column: 0 }, to: { row: 2, column: 2 } })).toEqual([
    ['Café', '00123'],
    ['a\nb', '=1+1'],
  ]);
});

test('a small file that unpacks to gigabytes is refused', async () => {
  const { zipSync } = await import('fflate');
  const archive = zipSync({ 'xl/workbook.xml': new Uint8Array(1000) });
  // What the directory says counts, long before anything is unpacked.
  const view = new DataView(archive.buffer, archive.byteOffset);
  const directory = view.getUint32(archive.length - 6, true);
  view.setUint32(directory + 20, 10_000_000, true);
  view.setUint32(directory + 24, 2_000_000_000, true);
  await expect(readSheetBook(archive, 'a.xlsx')).rejects.toThrow();
});

test('columns, addresses, moves and figures', () => {
  expect([0, 25, 26, 701, 702].map(columnLetters)).toEqual(['A', 'Z', 'AA', 'ZZ', 'AAA']);
  const size = { rows: 3, columns: 2 };
  expect(cellAddress(moveCell(undefined, 'ArrowRight', size) ?? { row: 9, column: 9 })).toBe('B1');
  expect(moveCell(undefined, 'ArrowUp', size)).toEqual({ row: 0, column: 0 });
  expect(moveCell({ row: 2, column: 1 }, 'ArrowDown', size)).toEqual({ row: 2, column: 1 });
  const figures = ['€ 4.80', '73%', '-1,234.5', '1.234.567', '(12)', '1.5e-7'];
  const others = ['3 Mar', '480 ml', '2024-01-05', '12.1.2026', '', '1 fish'];
  expect([...figures, ...others].filter(readsAsNumber)).toEqual(figures);
});
