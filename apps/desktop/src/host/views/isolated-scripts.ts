import type { Rect } from '../application-host';
import type { Session } from '../chromium/devtools-pipe';
import { evaluate } from '../chromium/evaluate';

const nameOf = (world: number) => `varnok-${world}`;

/** Scripts in worlds of their own beside the page's scripts, which see nothing of them. */
export interface IsolatedScripts {
  /** Runs it in every coming document before the page's own scripts. */
  install(world: number, source: string): Promise<void>;
  /** Runs it in the document that is there, and waits for its value; fails when the document goes away first. */
  run(world: number, script: string): Promise<unknown>;
}

export function isolatedScripts(page: Session, mainFrame: string): IsolatedScripts {
  return {
    async install(world, source) {
      const guarded = `if (window === top) {${source}}`;
      await page.send('Page.addScriptToEvaluateOnNewDocument', { source: guarded, worldName: nameOf(world) });
    },
    async run(world, script) {
      // The same name gives the same world of the same document.
      const created = await page.send('Page.createIsolatedWorld', { frameId: mainFrame, worldName: nameOf(world) });
      return await evaluate(page, script, { contextId: created.executionContextId });
    },
  };
}

/** A picture of a part of what the page shows now, its longer side at most `longest` real pixels. */
export async function captureArea(page: Session, area: Rect, factor: number, longest: number): Promise<Uint8Array> {
  const { cssVisualViewport } = await page.send('Page.getLayoutMetrics');
  const scale = Math.min(1, longest / (Math.max(area.width, area.height) * factor));
  const { data } = await page.send('Page.captureScreenshot', {
    format: 'png',
    clip: { ...area, x: area.x + cssVisualViewport.pageX, y: area.y + cssVisualViewport.pageY, scale },
  });
  return Buffer.from(data, 'base64');
}
