import { useCallback, useEffect, useRef, useState } from 'react';
import type { CellRange, SheetInfo } from './sheet-workbook';
import type { SheetAnswer, SheetRequest, SheetRequests } from './sheet-worker';

export type { CellDetail, SheetInfo } from './sheet-workbook';

/**
 * A spreadsheet in a worker of its own, which reads it and keeps its rows: the page
 * would stand still for seconds, and holds only what is in sight.
 */
export interface SheetSource {
  ask: <N extends keyof SheetRequests>(
    name: N,
    ...values: Parameters<SheetRequests[N]>
  ) => Promise<ReturnType<SheetRequests[N]>>;
  close: () => void;
}

export function openSheetSource(): SheetSource {
  const worker = new Worker(new URL('./sheet-worker.ts', import.meta.url), { type: 'module', name: 'sheet-worker' });
  const waiting = new Map<number, { resolve: (value: never) => void; reject: (error: Error) => void }>();
  let last = 0;
  worker.onmessage = ({ data }: MessageEvent<SheetAnswer>) => {
    const request = waiting.get(data.id);
    waiting.delete(data.id);
    if ('error' in data) request?.reject(new Error(data.error));
    else request?.resolve(data.result as never);
  };
  // It could not be loaded, or there was no memory left for it.
  worker.onerror = (event) => {
    event.preventDefault();
    for (const { reject } of waiting.values()) reject(new Error('It needs more memory than there is.'));
    waiting.clear();
  };
  return {
    ask(name, ...values) {
      last += 1;
      const id = last;
      worker.postMessage({ id, name, values } satisfies SheetRequest);
      return new Promise((resolve, reject) => waiting.set(id, { resolve, reject }));
    },
    close: () => worker.terminate(),
  };
}

export interface OpenSheets {
  source: SheetSource;
  sheets: readonly SheetInfo[];
}

/** The sheets of a file. While a changed file is read, and when that fails, the last ones stay. */
export function useSheets(url: string | undefined, name: string): { open?: OpenSheets; error?: string } {
  const [state, setState] = useState<{ open?: OpenSheets; error?: string }>({});
  const shown = useRef<SheetSource>(undefined);
  useEffect(() => () => shown.current?.close(), []);
  useEffect(() => {
    if (url === undefined) return;
    const source = openSheetSource();
    let isWanted = true;
    source.ask('open', new URL(url, location.href).href, name).then(
      (sheets) => {
        if (!isWanted) return;
        shown.current?.close();
        shown.current = source;
        setState({ open: { source, sheets } });
      },
      (error: Error) => {
        source.close();
        if (isWanted && !shown.current) setState({ error: error.message });
      },
    );
    return () => {
      isWanted = false;
      if (shown.current !== source) source.close();
    };
  }, [url, name]);
  return state;
}

/** Cells that are asked for together. */
const BLOCK = { rows: 100, columns: 50 };
/** Some screens full; beyond that the first ones are forgotten. */
const MOST_BLOCKS = 60;

/** The texts of the cells in sight: empty until the worker has answered, which takes about a frame. */
export function useCells(
  { source }: OpenSheets,
  sheet: number,
  range: CellRange,
): (row: number, column: number) => string {
  const blocks = useRef(new Map<string, string[][] | undefined>());
  const [, setAnswers] = useState(0);
  const { from, to } = range;
  const [top, left] = [Math.floor(from.row / BLOCK.rows), Math.floor(from.column / BLOCK.columns)];
  const [bottom, right] = [Math.ceil(to.row / BLOCK.rows), Math.ceil(to.column / BLOCK.columns)];

  useEffect(() => blocks.current.clear(), [source]);
  useEffect(() => {
    const known = blocks.current;
    for (let row = top; row < bottom; row += 1) {
      for (let column = left; column < right; column += 1) {
        const key = `${sheet} ${row} ${column}`;
        if (known.has(key)) continue;
        known.set(key, undefined);
        const first = { row: row * BLOCK.rows, column: column * BLOCK.columns };
        const end = { row: first.row + BLOCK.rows, column: first.column + BLOCK.columns };
        void source.ask('cells', sheet, { from: first, to: end }).then((cells) => {
          known.set(key, cells);
          setAnswers((count) => count + 1);
        });
      }
    }
    for (const key of known.keys()) {
      if (known.size <= MOST_BLOCKS) break;
      known.delete(key);
    }
  }, [source, sheet, top, left, bottom, right]);

  return useCallback(
    (row, column) => {
      const key = `${sheet} ${Math.floor(row / BLOCK.rows)} ${Math.floor(column / BLOCK.columns)}`;
      return blocks.current.get(key)?.[row % BLOCK.rows]?.[column % BLOCK.columns] ?? '';
    },
    [sheet],
  );
}
