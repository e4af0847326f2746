/*
 * Measures how a large sheet opens through the sheet source, against reading the same bytes
 * directly with the library on the page. `measureSheet` makes the file, asks for the first cells,
 * and meanwhile `longestPause` keeps taking turns on the page to see how long it is blocked.
 */
import { read, utils, write } from '@e965/xlsx';
import { openSheetSource } from '@varnok/shell/viewers/sheet-source';
import type { SheetFigures } from '../viewers';

declare global {
  interface Window {
    measureSheet: (kind: 'xlsx' | 'csv') => Promise<SheetFigures>;
  }
}

function makeFile(kind: 'xlsx' | 'csv'): Uint8Array<ArrayBuffer> {
  if (kind === 'csv') {
    const line = (at: number) => `${at},Grilled mackerel with charred leeks,Grill,1 fish,4.80,17.50,73%\n`;
    // A line with a six-digit number has 71 characters, which gives 738,433 lines, as `Array.from`
    // drops the fraction. Lower numbers make shorter lines, so the file ends slightly below 50
    // MiB.
    const lines = Array.from({ length: (50 * 1024 ** 2) / line(100_000).length }, (_, at) => line(at));
    return new TextEncoder().encode(lines.join(''));
  }
  const rows = Array.from({ length: 200_000 }, (_, at) => [at, `Dish ${at}`, 'Grill', 4.8, 17.5, 0.73]);
  const book = utils.book_new();
  utils.book_append_sheet(book, utils.aoa_to_sheet(rows, { dense: true }), 'Menu');
  return new Uint8Array(write(book, { type: 'array', bookType: 'xlsx', compression: true }) as ArrayBuffer);
}

/** The longest pause between two turns of the page until the work is done. */
async function longestPause(work: Promise<unknown>): Promise<number> {
  let isDone = false;
  void work.finally(() => {
    isDone = true;
  });
  let longest = 0;
  let last = performance.now();
  while (!isDone) {
    await new Promise((resolve) => setTimeout(resolve));
    const now = performance.now();
    longest = Math.max(longest, now - last);
    last = now;
  }
  return longest;
}

window.measureSheet = async (kind) => {
  const bytes = makeFile(kind);
  const url = URL.createObjectURL(new Blob([bytes]));
  // What making the file left behind is cleared away first.
  await new Promise((resolve) => setTimeout(resolve, 1000));
  const source = openSheetSource();
  const start = performance.now();
  // Not awaited here, so that the pauses are watched while the work runs.
  const rows = source
    .ask('open', url, `menu.${kind}`)
    .then(() => source.ask('cells', 0, { from: { row: 0, column: 0 }, to: { row: 100, column: 50 } }));
  const standstill = await longestPause(rows);
  const time = performance.now() - start;
  source.close();

  const alone = performance.now();
  if (kind === 'csv') read(new TextDecoder().decode(bytes), { type: 'string', raw: true, dense: true });
  else read(bytes, { type: 'array', dense: true, cellDates: true });
  // Both are shares: a pause of 200 ms in 2000 gives 0.1, and 2000 ms against 1000 alone gives 2.
  return { standstill: standstill / time, ratio: time / (performance.now() - alone) };
};
