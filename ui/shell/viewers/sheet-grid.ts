/** Rows and columns count from 0. */
export interface CellPlace {
  row: number;
  column: number;
}

/** A range drawn as one cell, both ends included. */
export interface MergedRange {
  from: CellPlace;
  to: CellPlace;
}

/** A, B, … Z, AA: what a column is called. */
export function columnLetters(index: number): string {
  let letters = '';
  for (let rest = index + 1; rest > 0; rest = Math.floor((rest - 1) / 26)) {
    letters = String.fromCharCode(65 + ((rest - 1) % 26)) + letters;
  }
  return letters;
}

export function cellAddress({ row, column }: CellPlace): string {
  return `${columnLetters(column)}${row + 1}`;
}

const FIGURE = /^\(?[-+−]?\s*\p{Sc}?\s*[-+−]?\d[\d.,'’\u00a0\u202f ]*(?:e[-+]?\d+)?\s*(?:%|\p{Sc})?\)?$/iu;
/** As in 12.01.2026; between the dots of a number stand three digits. */
const MONTH = /\.\d\d?\./;

/** Stands at the right like all figures: amounts, shares, plain numbers. */
export const readsAsNumber = (text: string): boolean => FIGURE.test(text) && !MONTH.test(text);

const MOVES: Readonly<Record<string, CellPlace>> = {
  ArrowUp: { row: -1, column: 0 },
  ArrowDown: { row: 1, column: 0 },
  ArrowLeft: { row: 0, column: -1 },
  ArrowRight: { row: 0, column: 1 },
};

/** The cell that an arrow key leads to, from A1 while none is selected. */
export function moveCell(
  place: CellPlace | undefined,
  key: string,
  { rows, columns }: { rows: number; columns: number },
): CellPlace | undefined {
  const move = MOVES[key];
  if (!move) return undefined;
  const { row, column } = place ?? { row: 0, column: 0 };
  return {
    row: Math.max(0, Math.min(rows - 1, row + move.row)),
    column: Math.max(0, Math.min(columns - 1, column + move.column)),
  };
}

/** The merged range a cell lies in. */
export function mergedRange(merges: readonly MergedRange[], { row, column }: CellPlace): MergedRange | undefined {
  return merges.find(
    ({ from, to }) => from.row <= row && row <= to.row && from.column <= column && column <= to.column,
  );
}
