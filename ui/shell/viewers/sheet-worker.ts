import type { CellPlace } from './sheet-grid';
import { type CellDetail, type CellRange, readSheetBook, type SheetBook, type SheetInfo } from './sheet-workbook';

/** What the page asks, each with its answer. */
export interface SheetRequests {
  /** The first request. Later ones may come before it is answered. */
  open: (url: string, name: string) => SheetInfo[];
  cells: (sheet: number, range: CellRange) => string[][];
  detail: (sheet: number, place: CellPlace) => CellDetail;
  find: (sheet: number, text: string) => CellPlace | undefined;
}

export interface SheetRequest {
  id: number;
  name: keyof SheetRequests;
  values: unknown[];
}

export type SheetAnswer = { id: number; result: unknown } | { id: number; error: string };

let book: Promise<SheetBook> | undefined;

async function answer({ name, values }: SheetRequest): Promise<unknown> {
  if (name === 'open') {
    const [url, file] = values as Parameters<SheetRequests['open']>;
    book = load(url, file);
    return (await book).sheets;
  }
  const opened = await book;
  if (!opened) throw new Error('No spreadsheet is open.');
  return (opened[name] as (...given: unknown[]) => unknown)(...values);
}

async function load(url: string, name: string): Promise<SheetBook> {
  const response = await fetch(url, { cache: 'no-store' });
  if (!response.ok) throw new Error('The file could not be read.');
  return readSheetBook(new Uint8Array(await response.arrayBuffer()), name);
}

addEventListener('message', ({ data }: MessageEvent<SheetRequest>) => {
  const { id } = data;
  answer(data).then(
    (result) => postMessage({ id, result } satisfies SheetAnswer),
    (error: unknown) =>
      postMessage({ id, error: error instanceof Error ? error.message : String(error) } satisfies SheetAnswer),
  );
});
