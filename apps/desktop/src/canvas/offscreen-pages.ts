import { createCanvasRuntime, type RuntimeOptions } from '@varnok/canvas-core/render/canvas-runtime';
import type { RenderPage } from '@varnok/canvas-core/render/render-page';
import type { CanvasRuntime } from '@varnok/canvas-core/render/render-records';
import type { HiddenPage, Pages } from '../host/application-host';

/** Designs are drawn in hidden pages of the host. */
export function createOffscreenCanvasRuntime(
  openHiddenPage: Pages['openHiddenPage'],
  options: RuntimeOptions,
): CanvasRuntime {
  return createCanvasRuntime({ newPage: async () => renderPage(await openHiddenPage()) }, options);
}

const FILE_INPUT = "window.varnokFile = Object.assign(document.createElement('input'), { type: 'file' })";

export function renderPage(page: HiddenPage): RenderPage {
  return {
    get closed() {
      return page.destroyed;
    },
    async setViewport({ width, height, scale }) {
      const metrics = { width: Math.ceil(width), height: Math.ceil(height), deviceScaleFactor: scale, mobile: false };
      await page.devTools.send('Emulation.setDeviceMetricsOverride', metrics);
    },
    setContent: (html) => page.setDocument(html),
    evaluate: (expression) => page.evaluate(expression),
    async giveFile(path) {
      const { result } = (await page.devTools.send('Runtime.evaluate', { expression: FILE_INPUT })) as {
        result: { objectId: string };
      };
      await page.devTools.send('DOM.setFileInputFiles', { files: [path], objectId: result.objectId });
    },
    async screenshot() {
      const { data } = (await page.devTools.send('Page.captureScreenshot', { format: 'png' })) as { data: string };
      return Buffer.from(data, 'base64');
    },
    close: () => page.close(),
  };
}
