import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import react from '@vitejs/plugin-react';
import { chromium } from 'playwright';
import { build, preview } from 'vite';
import { aliases } from '../scripts/aliases.js';
import { chromiumPath } from '../scripts/chromium.js';

export interface LongThreadFigures {
  /** From a session's data to the newest turn on screen, in milliseconds and frames. */
  open: number;
  openFrames: number;
  /** Elements in the page then; they must not grow with the session. */
  openNodes: number;
  /** Work of the page for one update of a streaming answer, up to its picture, in milliseconds. */
  median: number;
  p95: number;
  longest: number;
  /** Settled turns that were drawn again meanwhile. */
  redrawn: number;
}

/** Opens a session of this size in a page of its own and lets an answer stream in. */
export async function measureLongThread(turns = 500, steps = 3000, updates = 300): Promise<LongThreadFigures> {
  const outDir = await mkdtemp(join(tmpdir(), 'varnok-bench-'));
  const config = {
    configFile: false as const,
    logLevel: 'error' as const,
    root: join(import.meta.dirname, 'pages'),
    publicDir: join(import.meta.dirname, '../ui/shell/public'),
    resolve: { alias: aliases },
    plugins: [react()],
    worker: { format: 'es' as const },
    build: {
      outDir,
      emptyOutDir: true,
      rolldownOptions: { input: join(import.meta.dirname, 'pages/long-thread.html') },
    },
  };
  await build(config);
  const server = await preview({ ...config, preview: { port: 0, host: '127.0.0.1' } });
  const browser = await chromium.launch({ executablePath: chromiumPath() });
  try {
    const page = await browser.newPage({ viewport: { width: 1100, height: 900 } });
    await page.goto(`${server.resolvedUrls?.local[0]}long-thread.html`);
    return await page.evaluate(
      ([t, s, u]) => (Reflect.get(window, 'measure') as (...values: number[]) => Promise<LongThreadFigures>)(t, s, u),
      [turns, steps, updates] as const,
    );
  } finally {
    await browser.close();
    await server.close();
    await rm(outDir, { recursive: true, force: true });
  }
}
