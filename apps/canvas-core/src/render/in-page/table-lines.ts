/*
 * Works out which background and border lines a table cell has to draw itself once its table is a
 * grid. Where rows have no boxes, the cell takes over the fill and the lines of its row and group.
 * With collapsed borders, the candidates for each side are compared by width, and one of the two
 * cells at a shared line draws the winner.
 */
import { BORDERS, lineOf, NO_LINE } from './border-styles';
import { type ReadStyle, styleReader } from './read-style';
import type { Fields, PageStyles } from './style-source';
import type { TableGrid } from './table-grid';
import { isTransparent, tokenOr } from './values';

/** What a cell shows of its row, and of the lines that it shares with others. */
export function lookOfCell(page: PageStyles, grid: TableGrid, cell: HTMLTableCellElement, read: ReadStyle): Fields {
  const fields: Fields = {};
  if (grid.hasTallCells && isTransparent(read('background-color'))) {
    const around = [cell.parentElement, cell.parentElement?.parentElement].map((part) => part && readerOf(part));
    const painted = around.find((part) => part && !isTransparent(part('background-color')));
    if (painted) fields.fill = tokenOr(page.authored, painted, 'background-color');
  }
  const place = grid.places.get(cell);
  if (!place || read('border-collapse') !== 'collapse') return fields;
  const { row, column, rows, columns } = place;
  // In the order of BORDERS, which the loop below relies on: above, right, below, left. A cell at
  // column 1 over 2 columns has its right neighbour at column 3.
  const beside = [
    grid.cells[row - 1]?.[column],
    grid.cells[row]?.[column + columns],
    grid.cells[row + rows]?.[column],
    grid.cells[row]?.[column - 1],
  ];
  for (const [at, [field, side]] of BORDERS.entries()) {
    const other = beside[at];
    const lines = [ruleOf(page, grid, cell, side, !other)];
    // Two places further in BORDERS is the opposite side: the neighbour above is asked for its
    // bottom line.
    if (other) lines.push(ruleOf(page, grid, other, BORDERS[(at + 2) % 4]?.[1] ?? '', false));
    // One of two cells draws the line between them.
    const isOfOther = other && (side === 'border-top' || side === 'border-left');
    const line = isOfOther ? NO_LINE : widest(lines);
    // Only what differs from the cell's own line is set.
    if (line !== ruleAt(page, read, side)) fields[field] = line;
  }
  return fields;
}

/** The line at a side of a cell, which may be that of its row, of a group of rows or of the table. */
function ruleOf(page: PageStyles, grid: TableGrid, cell: Element, side: string, isOutside: boolean): string {
  const table = cell.closest('table');
  const { row = 0, rows = 1 } = grid.places.get(cell) ?? {};
  const parts: (Element | null | undefined)[] = [cell];
  if (grid.hasTallCells && /top|bottom/.test(side)) {
    const isTop = side === 'border-top';
    const line = grid.lines[isTop ? row : row + rows - 1];
    parts.push(line);
    // A group's line counts only at its first or last row.
    if (line && !(isTop ? line.previousElementSibling : line.nextElementSibling)) parts.push(line.parentElement);
  }
  if (isOutside) parts.push(table);
  return widest(parts.map((part) => (part ? ruleAt(page, readerOf(part), side) : NO_LINE)));
}

/**
 * On a tie the earlier one wins, so a cell's own line goes before that of its row, group or table.
 */
function widest(lines: readonly string[]): string {
  const widths = lines.map(Number.parseFloat);
  return lines[widths.indexOf(Math.max(...widths))] ?? NO_LINE;
}

function ruleAt({ authored }: PageStyles, read: ReadStyle, side: string): string {
  return lineOf(read, side, tokenOr(authored, read, `${side}-color`));
}

const readerOf = (element: Element) => styleReader(getComputedStyle(element));
