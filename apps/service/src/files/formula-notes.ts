import { type CellObject, utils } from '@e965/xlsx';
import { hasCellValue } from '@varnok/desktop/shared/cell-text';

/** What is there: the first of them may be the four billionth. */
export const placesOf = (list: readonly unknown[]) => Object.keys(list).map(Number);

/** A formula and the cells below each other that have it. */
interface Filled {
  relative: string;
  column: number;
  first: number;
  last: number;
  told: string;
}

/** What stands behind values: their formulas, each in full only once, however many cells were filled with it. */
export function formulaNotes(rows: readonly (CellObject[] | undefined)[]): ReadonlyMap<string, string> {
  const all: Filled[] = [];
  /** The last one of each column. */
  const above = new Map<number, Filled>();
  /** The cells in which formulas are told. */
  const known = new Map<string, string>();
  for (const row of placesOf(rows)) {
    const cells = rows[row] ?? [];
    for (const column of placesOf(cells)) {
      const cell = cells[column];
      // Without a value the formula stands in its place.
      if (!cell?.f || !hasCellValue(cell)) continue;
      const relative = relativeFormula(cell.f, row, column);
      const before = above.get(column);
      if (before?.relative === relative && before.last === row - 1) {
        before.last = row;
        continue;
      }
      const same = known.get(relative);
      const filled = { relative, column, first: row, last: row, told: same ? `as ${same}` : `=${cell.f}` };
      if (!same) known.set(relative, utils.encode_cell({ r: row, c: column }));
      above.set(column, filled);
      all.push(filled);
    }
  }
  return new Map(
    all.map(({ column, first, last, told }) => {
      const start = { r: first, c: column };
      return [utils.encode_cell(start), `(${utils.encode_range(start, { r: last, c: column })}: ${told})`];
    }),
  );
}

/** Texts and names of sheets, which may look like cells, and cells. */
const NAMED = /"[^"]*"|'[^']*'|(?<![\w.$])(\$?)([A-Z]{1,3})(\$?)(\d+)(?![\w.(!])/g;

/** The same for all cells that were filled with one formula: what it refers to is named by its distance. */
const relativeFormula = (formula: string, row: number, column: number) =>
  formula.replace(NAMED, (name, isFixedColumn?: string, letters?: string, isFixedRow?: string, digits?: string) => {
    if (!letters) return name;
    const across = isFixedColumn ? letters : `[${utils.decode_col(letters) - column}]`;
    return `${across}${isFixedRow ? digits : `[${Number(digits) - row}]`}`;
  });
