import { readFileSync } from 'node:fs';
import type { Page } from 'playwright';
import { withBenchPage } from './bench-page';
import { median, medianRatio } from './measure';
import { measurePlainText } from './plain-text';

interface LongThreadFigures {
  /** From a session's data to the newest turn on screen. */
  openFrames: number;
  /** Work of the page for one update of a streaming answer, up to its picture, in milliseconds. */
  median: number;
  p95: number;
  /** Settled turns that were drawn again meanwhile. */
  redrawn: number;
  /** Work for a thousand lines of plain text on the same page, in milliseconds. */
  plain: number;
}

/** Opens a session of this size in a page of its own and lets an answer stream in. */
export async function measureLongThread(turns = 500, steps = 3000, updates = 300): Promise<LongThreadFigures> {
  return withBenchPage('long-thread', async (page) => {
    const plain = await measurePlainText(page);
    const figures = await page.evaluate(
      ([t, s, u]) => (Reflect.get(window, 'measure') as (...values: number[]) => Promise<Measured>)(t, s, u),
      [turns, steps, updates] as const,
    );
    return { ...figures, plain: plain.work };
  });
}

type Measured = Omit<LongThreadFigures, 'plain'>;

interface GrowthFigures {
  /** Work for the 500th turn, by that for the 50th. */
  ratio: number;
  /** Megabytes that the page grows by with each turn. */
  memory: number;
}

const ROUNDS = 5;
const TURNS = 10;

/** Lets an agent go on in a conversation of 500 turns and in one of 50. */
export async function measureGrowth(): Promise<GrowthFigures> {
  return withBenchPage('long-thread', async (page) => {
    const session = await page.context().newCDPSession(page);
    const grow = (first: number, more: number) =>
      page.evaluate(
        ([from, count]) => (Reflect.get(window, 'grow') as (...values: number[]) => Promise<number[]>)(from, count),
        [first, more] as const,
      );
    const works: number[][] = [[], []];
    for (let round = 0; round < ROUNDS; round += 1) {
      works[0]?.push(median(await grow(50 - TURNS, TURNS)));
      works[1]?.push(median(await grow(500 - TURNS, TURNS)));
    }
    const sizes: number[] = [];
    for (const turns of [15, 115]) {
      await grow(5, turns);
      await session.send('HeapProfiler.collectGarbage');
      sizes.push(await rendererMemory(page));
    }
    const [short = 0, long = 0] = sizes;
    return {
      ratio: medianRatio(works[1] ?? [], works[0] ?? []),
      memory: Math.max(0, long - short) / 100,
    };
  });
}

/** Megabytes that belong to the processes of pages alone: what is drawn takes more than what scripts hold. */
async function rendererMemory(page: Page): Promise<number> {
  const session = await page.context().browser()?.newBrowserCDPSession();
  const { processInfo = [] } = (await session?.send('SystemInfo.getProcessInfo')) ?? {};
  const own = processInfo
    .filter(({ type }) => type === 'renderer')
    .map(({ id }) => readFileSync(`/proc/${id}/smaps_rollup`, 'utf8'))
    .flatMap((text) => [...text.matchAll(/^Private_\w+:\s+(\d+)/gm)].map(([, size]) => Number(size)));
  return own.reduce((sum, size) => sum + size, 0) / 1024;
}
