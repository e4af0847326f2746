/** Pixels that a column as wide as its words gets in addition, or rounded lengths would break them. */
const ROUNDING = 0.03;

interface Place {
  readonly row: number;
  readonly column: number;
  readonly rows: number;
  readonly columns: number;
}

/** Where the cells of a table lie that has wide or tall ones. */
export interface TableGrid {
  /** As shares of the width. */
  readonly columns: string;
  readonly width: string;
  readonly hasTallCells: boolean;
  readonly places: ReadonlyMap<Element, Place>;
  /** Without hidden ones, which cells don't reach over. */
  readonly lines: readonly HTMLTableRowElement[];
  /** The cells at each row and column. */
  readonly cells: readonly (readonly (HTMLTableCellElement | undefined)[])[];
  /** Rows that a caption above takes. */
  readonly first: number;
}

/** Nothing for a table that needs no grid. */
export function gridOf(table: HTMLTableElement): TableGrid | undefined {
  const lines = [...table.rows].filter((line) => getComputedStyle(line).display !== 'none');
  const cells: (HTMLTableCellElement | undefined)[][] = lines.map(() => []);
  const found = new Map<HTMLTableCellElement, Place>();
  for (const [row, line] of lines.entries()) {
    // A cell never reaches out of its group of rows.
    const left = lines.slice(row).filter(({ parentElement }) => parentElement === line.parentElement).length;
    let column = 0;
    for (const cell of line.cells) {
      while (cells[row]?.[column]) column += 1;
      const rows = Math.min(cell.rowSpan || left, left);
      found.set(cell, { row, column, rows, columns: cell.colSpan });
      for (const end = column + cell.colSpan; column < end; column += 1) {
        for (const taken of cells.slice(row, row + rows)) taken[column] = cell;
      }
    }
  }
  const all = [...found.keys()];
  const hasTallCells = all.some(({ rowSpan }) => rowSpan !== 1);
  if (!hasTallCells && all.every(({ colSpan }) => colSpan === 1)) return undefined;
  // "colspan" is often just large enough; where no cell begins there is no column.
  const count = Math.max(...[...found.values()].map(({ column }) => column)) + 1;
  const places = new Map<Element, Place>();
  const widths: number[] = [];
  for (const [cell, place] of found) {
    const columns = Math.min(place.columns, count - place.column);
    places.set(cell, { ...place, columns });
    const width = cell.getBoundingClientRect().width / columns;
    for (let column = place.column; column < place.column + columns; column += 1) {
      if (columns === 1 || widths[column] === undefined) widths[column] = width;
    }
  }
  const { width } = table.getBoundingClientRect();
  // Cells that share lines begin in the middle of them, but the first has its line for itself.
  const cellWidths = widths.reduce((sum, each) => sum + each, 0);
  if (getComputedStyle(table).borderCollapse === 'collapse' && widths[0]) widths[0] += width - cellWidths;
  const rounded = (length: number) => Number(length.toFixed(2));
  const columns = widths.map((each) => `minmax(0px, ${rounded(each + ROUNDING)}fr)`).join(' ');
  const isBelow = table.caption && getComputedStyle(table.caption).captionSide === 'bottom';
  return {
    columns,
    width: `${rounded(width + widths.length * ROUNDING)}px`,
    hasTallCells,
    places,
    lines,
    cells,
    first: table.caption && !isBelow ? 1 : 0,
  };
}
