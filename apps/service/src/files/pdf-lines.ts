import type { TextItem } from 'pdfjs-dist/types/src/display/api';

/** Words with more room around them than there is between words. */
interface Cell {
  text: string;
  /** Where it begins and ends along the line, in the units of the page. */
  from: number;
  to: number;
  /** The height of its letters. */
  height: number;
  /** How many characters stand before it once its table is laid out. */
  column: number;
}

export interface Line {
  text: string;
  cells: Cell[];
}

/** The room between two cells, in heights of their letters. */
const GAP = 0.6;
/** With fewer cells, a value that stands alone can't be taken for another one. */
const FEWEST_CELLS = 3;
/** Lines with one cell alone that may follow a row; one across several columns counts for three. */
const MOST_BETWEEN = 5;
/** In characters; more after a number, or alone, is a clause or running text. */
const LONGEST_CELL = 50;
/** Characters before a cell; only letters too small to read would need more. */
const MOST_ROOM = 400;

/** The lines of a page as the library tells them apart. */
export function linesOf(words: readonly TextItem[]): Line[] {
  const lines: Line[] = [];
  let line: TextItem[] = [];
  for (const item of words) {
    line.push(item);
    if (!item.hasEOL) continue;
    lines.push(lineOf(line));
    line = [];
  }
  return [...lines, lineOf(line)];
}

function lineOf(items: readonly TextItem[]): Line {
  const text = items.map((item, at) => (goesBack(item, items[at + 1]) ? `${item.str} ` : item.str)).join('');
  const cells = items.some(({ dir }) => dir === 'rtl') ? [] : cellsOf(items);
  const isRunning = cells.length < FEWEST_CELLS && (cells.at(-1)?.text.length ?? 0) > LONGEST_CELL;
  return { text: text.trim(), cells: isRunning || isStretched(cells) ? [] : cells };
}

/** The next words begin further left and almost as high, in another column; the library takes them for the same line. */
const goesBack = (item: TextItem, next: TextItem | undefined): boolean =>
  next !== undefined &&
  next.str !== '' &&
  item.dir === 'ltr' &&
  next.dir === 'ltr' &&
  item.transform[4] - next.transform[4] > 2 * item.height;

function cellsOf(items: readonly TextItem[]): Cell[] {
  const cells: Cell[] = [];
  let space = '';
  for (const { str, width, height, transform } of items) {
    if (!str.trim()) {
      space ||= str;
      continue;
    }
    // Also on a page that is turned.
    const [a, b, , , x, y] = transform as [number, number, number, number, number, number];
    const from = (a * x + b * y) / Math.hypot(a, b);
    const last = cells.at(-1);
    if (last && from - last.to < GAP * height && from >= last.from) {
      last.text += space + str;
      last.to = from + width;
    } else cells.push({ text: str, from, to: from + width, height, column: 0 });
    space = '';
  }
  return cells.sort((one, other) => one.from - other.from);
}

/**
 * Words of a narrow column, driven apart to fill it: equally far, however long they are. In a row of a
 * table, words equally far apart are equally long, but for the last or the first.
 */
function isStretched(cells: readonly Cell[]): boolean {
  const unit = cells[0]?.height ?? 0;
  const spread = (values: readonly number[]) => Math.max(...values) - Math.min(...values);
  const gaps = cells.slice(1).map(({ from }, at) => from - (cells[at]?.to ?? 0));
  const widths = cells.map(({ from, to }) => to - from);
  return (
    gaps.length > 1 &&
    spread(gaps) < unit / 10 &&
    spread(widths.slice(1)) > unit / 2 &&
    spread(widths.slice(0, -1)) > unit / 2
  );
}

/**
 * Has each value of a table stand under its heading, as on paper, with no more room than that takes:
 * where a cell is empty, the next value would else pass for it. A table may go on for pages without
 * headings, so the lines of all pages are laid out as one.
 */
export function layOutTables(pages: readonly (readonly Line[])[]): void {
  const rows = pages.flatMap(rowsOf).filter((row) => row.cells.length > 0);
  const cells = rows.flatMap((row) => row.cells);
  const ends = cells.toSorted((one, other) => one.to - other.to);
  let column = 0;
  let passed = 0;
  for (const cell of cells.toSorted((one, other) => one.from - other.from)) {
    for (let left = ends[passed]; left && left.to <= cell.from; left = ends[++passed]) {
      column = Math.min(Math.max(column, left.column + left.text.length + 2), MOST_ROOM);
    }
    cell.column = column;
  }
  for (const row of rows) {
    row.text = row.cells.reduce((line, { text, column }) => (line && `${line} `).padEnd(column) + text, '');
  }
}

/** The rows of the tables of a page, with what belongs to them though it stands alone in its line. */
function rowsOf(lines: readonly Line[]): Line[] {
  const rows: Line[] = [];
  let table: Line[] = [];
  let alone: Line[] = [];
  let passed = 0;
  const end = () => {
    if (table.some(({ cells }) => cells.length >= FEWEST_CELLS)) rows.push(...table, ...alone);
    [table, alone, passed] = [[], [], 0];
  };
  for (const line of lines) {
    if (line.cells.length > 1) {
      table.push(...alone, line);
      [alone, passed] = [[], 0];
    } else if (table.length > 0) {
      const isApart = isAcross(line, table);
      if (!isApart) alone.push(line);
      passed += isApart ? 3 : 1;
      if (passed > MOST_BETWEEN) end();
    }
  }
  end();
  return rows;
}

/** Running text, or a heading within a table. */
function isAcross({ cells: [cell] }: Line, table: readonly Line[]): boolean {
  if (!cell) return true;
  return table.some(({ cells }) => cells.filter(({ from, to }) => from < cell.to && to > cell.from).length > 1);
}
