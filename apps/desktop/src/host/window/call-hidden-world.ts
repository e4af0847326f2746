import type { Session } from '../chromium/devtools-pipe';
import { evaluate } from '../chromium/evaluate';
import type { HiddenWorld } from './hidden-world';

const NAME = 'varnok-host';

export type CallWorld = <K extends keyof HiddenWorld>(
  name: K,
  ...values: Parameters<HiddenWorld[K]>
) => Promise<Awaited<ReturnType<HiddenWorld[K]>>>;

/** Puts the world into every coming document, before the page's own scripts. */
export async function installHiddenWorld(page: Session, source: string): Promise<void> {
  const guarded = `if (window === top) {${source}}`;
  await page.send('Page.addScriptToEvaluateOnNewDocument', { source: guarded, worldName: NAME });
}

/** Calls one of its functions, as if the user had asked for it; fails when the document goes away first. */
export function hiddenWorldOf(page: Session, frameId: string): CallWorld {
  return async (name, ...values) => {
    const contextId = await contextOf(page, frameId);
    const expression = `${name}(${values.map((value) => JSON.stringify(value)).join()})`;
    return (await evaluate(page, expression, { contextId, userGesture: true })) as never;
  };
}

/** Disk path of a file that the page has handed over; empty when it has none. */
export async function pathOfFile(page: Session, frameId: string, file: number): Promise<string> {
  const expression = `takeFile(${file})`;
  const { result } = await page.send('Runtime.evaluate', { contextId: await contextOf(page, frameId), expression });
  if (!result.objectId) return '';
  const { objectId } = result;
  const { path } = await page.send('DOM.getFileInfo', { objectId });
  await page.send('Runtime.releaseObject', { objectId });
  return path;
}

/** Asking again for the same world of the same document gives the same one. */
async function contextOf(page: Session, frameId: string): Promise<number> {
  const { executionContextId } = await page.send('Page.createIsolatedWorld', { frameId, worldName: NAME });
  return executionContextId;
}
