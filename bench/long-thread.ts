import { withBenchPage } from './bench-page';

interface LongThreadFigures {
  /** From a session's data to the newest turn on screen. */
  openFrames: number;
  /** Work of the page for one update of a streaming answer, up to its picture, in milliseconds. */
  median: number;
  p95: number;
  /** Settled turns that were drawn again meanwhile. */
  redrawn: number;
}

/** Opens a session of this size in a page of its own and lets an answer stream in. */
export async function measureLongThread(turns = 500, steps = 3000, updates = 300): Promise<LongThreadFigures> {
  return withBenchPage('long-thread', (page) =>
    page.evaluate(
      ([t, s, u]) => (Reflect.get(window, 'measure') as (...values: number[]) => Promise<LongThreadFigures>)(t, s, u),
      [turns, steps, updates] as const,
    ),
  );
}
