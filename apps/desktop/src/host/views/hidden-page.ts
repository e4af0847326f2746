import type { HiddenPage } from '../application-host';
import { type Session, untyped } from '../chromium/devtools-pipe';
import { evaluate } from '../chromium/evaluate';
import type { HeadlessBrowser } from './headless-browser';

/** Never asked: the page's one request is answered here. */
const ADDRESS = 'https://canvas.invalid/';
const POLICY = "default-src 'none'; style-src 'unsafe-inline'; img-src data:; font-src data:; script-src 'none';";
/** Nothing listens there. Hints such as "preconnect" go round policy and request guard. */
const NO_NETWORK = { proxyServer: 'http://127.0.0.1:9', proxyBypassList: '<-loopback>' };

/**
 * A page without network, storage and scripts of its own, for documents that nobody sees.
 * It loads one document with the policy; all others are written into it, which takes a
 * tenth of the time, knows no limit of size, and leaves the policy in force.
 */
export async function openHiddenPage(
  browser: HeadlessBrowser,
  { clipboard = false }: { clipboard?: boolean } = {},
): Promise<HiddenPage> {
  const use = await browser.use();
  const { devTools } = use;
  let browserContextId: string | undefined;
  let destroyed = false;
  const close = () => {
    if (destroyed) return;
    destroyed = true;
    // Its process goes too, also when it hangs.
    const gone = browserContextId && devTools.browser.send('Target.disposeBrowserContext', { browserContextId });
    Promise.resolve(gone)
      .catch(() => undefined)
      .finally(use.release);
  };
  use.ended.then(close, close);
  try {
    ({ browserContextId } = await devTools.browser.send('Target.createBrowserContext', {
      disposeOnDetach: true,
      ...NO_NETWORK,
    }));
    if (clipboard) {
      await devTools.browser.send('Browser.grantPermissions', {
        origin: new URL(ADDRESS).origin,
        browserContextId,
        permissions: ['clipboardReadWrite', 'clipboardSanitizedWrite'],
      });
    }
    const { session, targetId } = await use.openPage(browserContextId);
    session.on('Inspector.targetCrashed', close);
    const home = await onlyOneDocument(session, targetId);
    return {
      get destroyed() {
        return destroyed;
      },
      devTools: untyped(session),
      async setDocument(html) {
        await home();
        await session.send('Page.setDocumentContent', { frameId: targetId, html });
        await evaluate(session, LOADED);
      },
      evaluate: (expression) => evaluate(session, expression),
      close,
    };
  } catch (error) {
    close();
    throw error;
  }
}

const LOADED = `document.readyState === 'complete' || new Promise((resolve) =>
  window.addEventListener('load', () => resolve(true), { once: true }))`;

/** Loads the empty document with the policy. What is answered brings the page back to it. */
async function onlyOneDocument(page: Session, mainFrame: string): Promise<() => Promise<void>> {
  const responseHeaders = [
    { name: 'content-type', value: 'text/html; charset=utf-8' },
    { name: 'content-security-policy', value: POLICY },
  ];
  let asked = false;
  let isHome = false;
  page.on('Fetch.requestPaused', ({ requestId, request: { url } }) => {
    const answer =
      asked && url === ADDRESS
        ? page.send('Fetch.fulfillRequest', { requestId, responseCode: 200, responseHeaders, body: '' })
        : page.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
    answer.catch(() => undefined);
  });
  // A document can leave by itself, as with a "refresh" to about:blank, where no policy holds.
  page.on('Page.frameNavigated', ({ frame }) => {
    if (frame.id === mainFrame) isHome = frame.url === ADDRESS;
  });
  await Promise.all([
    page.send('Page.enable'),
    page.send('Inspector.enable'),
    page.send('Fetch.enable', { patterns: [{ urlPattern: '*' }] }),
  ]);
  async function home(): Promise<void> {
    if (isHome) return;
    asked = true;
    const { errorText } = await page.send('Page.navigate', { url: ADDRESS }).finally(() => {
      asked = false;
    });
    if (errorText) throw new Error(`The page did not open: ${errorText}`);
    await evaluate(page, LOADED);
  }
  await home();
  return home;
}
