import { type CellObject, utils } from '@e965/xlsx';

const DAY_MS = 86_400_000;
/** Day 0 of workbooks, up to a February that had a day less than they count. */
const FIRST_DAY = Date.UTC(1899, 11, 31);

/** A workbook's cell as it is read; scripts that write formulas leave the results to the program that opens them. */
export function cellText(cell: CellObject | undefined): string {
  if (!cell) return '';
  if (!hasCellValue(cell)) return cell.f ? `=${cell.f}` : '';
  const format = typeof cell.z === 'string' ? plainFormat(cell.z) : cell.z;
  const text = (format === cell.z ? cell.w : undefined) ?? utils.format_cell({ ...cell, w: undefined, z: format });
  if (text !== '') return text;
  // No calendar has negative times; spreadsheet programs show the number, or nothing but signs.
  if (cell.t === 'n') return String(cell.v);
  return cell.v instanceof Date ? String(Number(((cell.v.getTime() - FIRST_DAY) / DAY_MS).toFixed(6))) : '';
}

const plainFormat = (format: string) => plainDots(plainDate(format));

/** Programs show this format as their country writes dates. To everybody else 1/12 may be a day in January or in December. */
const plainDate = (format: string) => format.replace(/^m\/d\/yy(yy)?(?= h:mm$|$)/, 'yyyy-mm-dd');

/**
 * The library takes each dot of a date for tenths of seconds, fails at "dd.mm.yyyy", and leaves such cells without text.
 * Words in quotes keep theirs.
 */
const plainDots = (format: string) =>
  format.replace(/"[^"]*"|\\.|(?<=[dmyhs])\.(?!0)/gi, (part) => (part === '.' ? '\\.' : part));

/** The reader gives a cell without a value the kind "z", and sometimes a 0. */
export const hasCellValue = ({ t: kind, v: value }: CellObject): boolean => kind !== 'z' && value !== undefined;
