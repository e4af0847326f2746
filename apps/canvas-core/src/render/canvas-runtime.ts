import { createSerialQueue } from '@varnok/common/serial-queue';
import { CanvasError } from '../document/canvas-error';
import type { Declaration } from '../markup/css-declarations';
import { compileSections } from './compile-sections';
import { noCapture, noRuntime } from './no-browser';
import { unknownCssCall } from './page-scripts';
import { auditFrame, captureFrame, measureRoots } from './render-canvas';
import type { RenderPage, RenderPageProvider } from './render-page';
import type { CanvasRuntime } from './render-records';

export interface RuntimeOptions {
  /** Resources of the application, with its fonts and icons. */
  readonly repoRoot: string;
  /** Where downloaded ones are kept; the usual Code home when absent. */
  readonly codeHome?: string;
  /** How long the page is kept without a job. */
  readonly idleMs?: number;
  /** How long a job may keep the page. */
  readonly limitMs?: number;
}

/** Where fonts and icons come from, and how long a job waits for them. */
export interface AssetOptions {
  readonly repoRoot: string;
  readonly codeHome?: string;
  readonly patienceMs: number;
}

/** Has a job use the page alone. */
export type RunInPage = <T>(job: (page: RenderPage) => Promise<T>) => Promise<T>;

const IDLE_MS = 60_000;
const LIMIT_MS = 10_000;
const PATIENCE_MS = 3_000;

export function createCanvasRuntime(provider: RenderPageProvider, options: RuntimeOptions): CanvasRuntime {
  const { repoRoot, codeHome, idleMs = IDLE_MS, limitMs = LIMIT_MS } = options;
  const assets: AssetOptions = { repoRoot, codeHome, patienceMs: PATIENCE_MS };
  const queue = createSerialQueue();
  let kept: Promise<RenderPage> | undefined;
  let jobs = 0;
  let idle: NodeJS.Timeout | undefined;

  function currentPage(): Promise<RenderPage> {
    const open = () =>
      provider.newPage().catch((error: unknown) => {
        console.error('The browser for pictures of designs did not start:', error);
        throw noRuntime();
      });
    kept = kept ? kept.then((page) => (page.closed ? open() : page), open) : open();
    return kept;
  }
  function closePage(): void {
    const last = kept;
    kept = undefined;
    last?.then((page) => page.close()).catch(() => undefined);
  }
  function closeWhenIdle(): void {
    clearTimeout(idle);
    if (jobs > 0) return;
    idle = setTimeout(closePage, idleMs);
    idle.unref();
  }
  const run: RunInPage = async (job) => {
    jobs += 1;
    clearTimeout(idle);
    try {
      return await queue.run('page', async () => {
        const page = await currentPage();
        return await withinLimit(job(page), limitMs, () => page.close());
      });
    } finally {
      jobs -= 1;
      closeWhenIdle();
    }
  };

  return {
    compileSections: (request) => compileSections(request, assets, run),
    measureRoots: (request) => measureRoots(request, assets, run),
    auditFrame: (request) => auditFrame(request, assets, run),
    captureFrame: (request) =>
      captureFrame(request, assets, run).catch((error: unknown) => {
        throw error instanceof CanvasError && error.code === 'RUNTIME_UNAVAILABLE' ? noCapture() : error;
      }),
    unknownCss: (declarations) =>
      run(async (page) => (await page.evaluate(unknownCssCall(declarations))) as Declaration[]),
    prepare() {
      currentPage().then(closeWhenIdle, () => undefined);
    },
    async close() {
      clearTimeout(idle);
      closePage();
    },
  };
}

/** Designs may hold more work than any browser can do, nested blurs for example. */
async function withinLimit<T>(work: Promise<T>, limitMs: number, giveUp: () => void): Promise<T> {
  let timer: NodeJS.Timeout | undefined;
  const limit = new Promise<never>((_resolve, reject) => {
    timer = setTimeout(() => {
      reject(new Error('This design takes too long to draw. Use fewer or smaller effects.'));
      giveUp();
    }, limitMs);
  });
  // The page's end fails the work too, when nobody waits for it any more.
  work.catch(() => undefined);
  try {
    return await Promise.race([work, limit]);
  } finally {
    clearTimeout(timer);
  }
}
