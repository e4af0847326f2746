import { type CellObject, read, set_cptable, utils, type WorkBook, type WorkSheet } from '@e965/xlsx';
import { isZip, plainArchive } from '@varnok/desktop/shared/bounded-archive';
import { cellText, hasCellValue } from '@varnok/desktop/shared/cell-text';
import { extensionOf } from '../files/file-paths';
import type { CellPlace, MergedRange } from './sheet-grid';
import { readTextTable, type TextTable } from './text-table';

export interface SheetInfo {
  name: string;
  isHidden: boolean;
  /** Counted from A1, wherever the first value stands. */
  rows: number;
  columns: number;
  merges: MergedRange[];
  /** Characters of the longest text in each column, as far as the first rows tell. */
  lengths: number[];
}

export interface CellRange {
  from: CellPlace;
  /** Not included. */
  to: CellPlace;
}

export interface CellDetail {
  text: string;
  hasValue: boolean;
  formula?: string;
}

/** A workbook whose rows are asked for as they come into sight. */
export interface SheetBook {
  sheets: SheetInfo[];
  cells: (sheet: number, range: CellRange) => string[][];
  detail: (sheet: number, place: CellPlace) => CellDetail;
  /** The first cell that contains a text, whatever its letter case. */
  find: (sheet: number, text: string) => CellPlace | undefined;
}

type Rows = (CellObject[] | undefined)[];

export async function readSheetBook(bytes: Uint8Array, name: string): Promise<SheetBook> {
  const extension = extensionOf(name);
  if (extension === 'csv') return textBook(readTextTable(decodeText(bytes)));
  if (extension === 'tsv') return textBook(readTextTable(decodeText(bytes), '\t'));
  const book = await readBook(bytes, extension);
  const rowsOf = (sheet: number): Rows => {
    const worksheet = book.Sheets[book.SheetNames[sheet] ?? ''];
    return (worksheet?.['!data'] as Rows | undefined) ?? [];
  };
  const textAt = (rows: Rows, row: number, column: number) => cellText(rows[row]?.[column]);
  return {
    sheets: book.SheetNames.map((title, at) => {
      const isHidden = (book.Workbook?.Sheets?.[at]?.Hidden ?? 0) !== 0;
      return { name: title, isHidden, ...measure(book.Sheets[title], rowsOf(at)) };
    }),
    cells(sheet, { from, to }) {
      const rows = rowsOf(sheet);
      return Array.from({ length: to.row - from.row }, (_, row) =>
        Array.from({ length: to.column - from.column }, (_, column) =>
          textAt(rows, from.row + row, from.column + column),
        ),
      );
    },
    detail(sheet, { row, column }) {
      const cell = rowsOf(sheet)[row]?.[column];
      return { text: cellText(cell), hasValue: cell !== undefined && hasCellValue(cell), formula: cell?.f };
    },
    find(sheet, text) {
      const wanted = text.toLowerCase();
      for (const [row, cells] of rowsOf(sheet).entries()) {
        const column = cells?.findIndex((cell) => cellText(cell).toLowerCase().includes(wanted)) ?? -1;
        if (column >= 0) return { row, column };
      }
      return undefined;
    },
  };
}

/** Values of a text table stay the text that they are: nothing is taken for a number, a date or a formula. */
function textBook({ rows, columns, row }: TextTable): SheetBook {
  const lengths = Array.from({ length: columns }, () => 0);
  for (let at = 0; at < Math.min(rows, MEASURED_ROWS); at += 1) {
    row(at).forEach((text, column) => {
      lengths[column] = Math.max(lengths[column] ?? 0, text.length);
    });
  }
  return {
    sheets: [{ name: 'Table', isHidden: false, rows, columns, merges: [], lengths }],
    cells: (_, { from, to }) =>
      Array.from({ length: to.row - from.row }, (__, at) => {
        const cells = row(from.row + at);
        return Array.from({ length: to.column - from.column }, (___, column) => cells[from.column + column] ?? '');
      }),
    detail: (_, place) => {
      const text = row(place.row)[place.column] ?? '';
      return { text, hasValue: text !== '' };
    },
    find(_, text) {
      const wanted = text.toLowerCase();
      for (let at = 0; at < rows; at += 1) {
        const column = row(at).findIndex((cell) => cell.toLowerCase().includes(wanted));
        if (column >= 0) return { row: at, column };
      }
      return undefined;
    },
  };
}

const OPTIONS = { type: 'array', dense: true, cellDates: true, cellNF: true, sheetStubs: true } as const;

async function readBook(bytes: Uint8Array, extension: string): Promise<WorkBook> {
  if (isZip(bytes)) return read(plainArchive(bytes), { ...OPTIONS, cellHTML: false });
  // Old files name their code page, whose letters are a megabyte of tables.
  if (extension === 'xls') set_cptable(await import('@e965/xlsx/dist/cpexcel.full.mjs'));
  return read(bytes, OPTIONS);
}

/** Spreadsheet programs write texts in several ways, and only those with two bytes a letter say so. */
function decodeText(bytes: Uint8Array): string {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return new TextDecoder('utf-16le').decode(bytes);
  if (bytes[0] === 0xfe && bytes[1] === 0xff) return new TextDecoder('utf-16be').decode(bytes);
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    return new TextDecoder('windows-1252').decode(bytes);
  }
}

const MEASURED_ROWS = 300;

function measure(worksheet: WorkSheet | undefined, rows: Rows): Omit<SheetInfo, 'name' | 'isHidden'> {
  const reference = worksheet?.['!ref'];
  const end = reference ? utils.decode_range(reference).e : undefined;
  const lengths: number[] = [];
  for (const cells of rows.slice(0, MEASURED_ROWS)) {
    cells?.forEach((cell, column) => {
      lengths[column] = Math.max(lengths[column] ?? 0, cellText(cell).length);
    });
  }
  const merges = (worksheet?.['!merges'] ?? []).map(({ s, e }) => ({
    from: { row: s.r, column: s.c },
    to: { row: e.r, column: e.c },
  }));
  return {
    rows: end ? end.r + 1 : 0,
    columns: end ? end.c + 1 : 0,
    merges,
    lengths: Array.from(lengths, (length) => length ?? 0),
  };
}
