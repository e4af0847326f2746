import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { CanvasRuntime } from '@varnok/canvas-core/render/render-records';
import { createOffscreenCanvasRuntime } from '@varnok/desktop/canvas/offscreen-pages';
import { headlessBrowser } from '@varnok/desktop/host/views/headless-browser';
import { openHiddenPage } from '@varnok/desktop/host/views/hidden-page';
import { chromiumPath } from '../scripts/chromium.js';
import { repoRoot } from './canvas-render';

/** Runs the work with what draws designs in the application, in a browser of its own. */
export async function withCanvasRuntime<T>(work: (runtime: CanvasRuntime) => Promise<T>): Promise<T> {
  const codeHome = await mkdtemp(join(tmpdir(), 'varnok-bench-'));
  const browser = headlessBrowser({ program: chromiumPath(), profile: join(codeHome, 'profile') });
  const runtime = createOffscreenCanvasRuntime(() => openHiddenPage(browser), { repoRoot, codeHome });
  try {
    return await work(runtime);
  } finally {
    await runtime.close();
    await browser.end();
    await rm(codeHome, { recursive: true, force: true, maxRetries: 5 });
  }
}
