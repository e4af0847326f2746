/** Pixels. */
export const SHEET_ROW_HEIGHT = 26;
/** Rows drawn beyond either end of the view. */
const MARGIN = 10;
/** No browser draws taller elements. Longer sheets scroll faster than the pointer moves. */
const TALLEST = 30_000_000;

export interface SheetWindow {
  /** Rows to draw: the first, and the one after the last. */
  first: number;
  end: number;
  /** Empty height before and after them. */
  above: number;
  below: number;
}

export function sheetWindow(rows: number, { top, height }: { top: number; height: number }): SheetWindow {
  const whole = rows * SHEET_ROW_HEIGHT;
  const shown = Math.min(whole, TALLEST);
  const farthest = Math.max(1, shown - height);
  // Where the view would begin, were all rows there.
  const from = shown < whole ? Math.min(1, top / farthest) * (whole - height) : top;
  const first = Math.max(0, Math.floor(from / SHEET_ROW_HEIGHT) - MARGIN);
  const end = Math.min(rows, Math.ceil((from + height) / SHEET_ROW_HEIGHT) + MARGIN);
  const above = Math.max(0, first * SHEET_ROW_HEIGHT - from + top);
  return {
    first: Math.min(first, end),
    end,
    above,
    below: Math.max(0, shown - above - (end - first) * SHEET_ROW_HEIGHT),
  };
}
