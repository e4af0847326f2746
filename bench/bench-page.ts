import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import react from '@vitejs/plugin-react';
import { type Browser, chromium, type Page } from 'playwright';
import { build, preview } from 'vite';
import { aliases } from '../scripts/aliases.js';
import { chromiumPath } from '../scripts/chromium.js';

/** One for all pages; it is started with the first. */
let browser: Promise<Browser> | undefined;

/** To be called after the last measurement. */
export async function closeBenchBrowser(): Promise<void> {
  await (await browser)?.close();
  browser = undefined;
}

/** Builds a page of the folder `pages`, or of another one, as the product is built, and opens it. */
export async function withBenchPage<T>(name: string, work: (page: Page) => Promise<T>, folder = 'pages'): Promise<T> {
  const outDir = await mkdtemp(join(tmpdir(), 'varnok-bench-'));
  const config = {
    configFile: false as const,
    logLevel: 'error' as const,
    root: join(import.meta.dirname, folder),
    publicDir: join(import.meta.dirname, '../ui/shell/public'),
    resolve: { alias: aliases },
    plugins: [react()],
    worker: { format: 'es' as const },
    build: {
      outDir,
      emptyOutDir: true,
      rolldownOptions: { input: join(import.meta.dirname, `${folder}/${name}.html`) },
    },
  };
  // Whatever loaded this file may have asked for React's slow development build.
  process.env.NODE_ENV = 'production';
  await build(config);
  const server = await preview({ ...config, preview: { port: 0, host: '127.0.0.1' } });
  browser ??= chromium.launch({ executablePath: chromiumPath() });
  const page = await (await browser).newPage({ viewport: { width: 1100, height: 900 } });
  try {
    await page.goto(`${server.resolvedUrls?.local[0]}${name}.html`);
    // What waits for the page's storage runs on after the page has loaded.
    await page.evaluate('import(document.querySelector("script[type=module]").src).then(() => {})');
    return await work(page);
  } finally {
    await page.close();
    await server.close();
    await rm(outDir, { recursive: true, force: true });
  }
}

/** Milliseconds that the page's main thread computes for some work, however busy the machine is. */
export async function processorTime(page: Page, work: () => Promise<unknown>): Promise<number> {
  const session = await page.context().newCDPSession(page);
  await session.send('Performance.enable', { timeDomain: 'threadTicks' });
  const spent = async () => {
    const { metrics } = await session.send('Performance.getMetrics');
    return 1000 * (metrics.find(({ name }) => name === 'TaskDuration')?.value ?? 0);
  };
  const before = await spent();
  await work();
  const time = (await spent()) - before;
  await session.detach();
  return time;
}
