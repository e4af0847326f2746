import { join } from 'node:path';
import { BrowserPage } from '../chromium/browser-page';
import { freeWhenHung } from '../chromium/hung-page';
import { type Chromium, launchChromium } from '../chromium/launch';
import { guardFrames, onlyOnePage } from '../chromium/page-guards';
import { APP_HOST, APP_ORIGIN, type AppServer } from './app-server';
import { type CallWorld, hiddenWorldOf, installHiddenWorld } from './call-hidden-world';
import frameGuard from './frame-guard.ts?script';
import hiddenWorldScript from './hidden-world.ts?script';

export interface WindowBrowser {
  chromium: Chromium;
  page: BrowserPage;
  /** Completes when the page may load a document: the guards and the server's key are in place. */
  prepared: Promise<unknown>;
  hiddenWorld: CallWorld;
}
export interface BrowserOptions {
  /** Absent when none is installed. */
  program: string | undefined;
  userData: string;
  headless: boolean;
  /** As the interface is told. */
  platform: NodeJS.Platform;
  /** Opens the page to outside drivers and debuggers on this loopback port. */
  devToolsPort?: number;
  /** Scripts may stand still for as long as someone looks at them. */
  debugging: boolean;
  /** Colour of CSS for the window until the interface is there. */
  ground: () => string;
}

/**
 * Empty until the interface is there. Chromium keeps the window's place under this address, which
 * therefore has no points in it, and its colour behind it. (With a first page of the app origin the
 * window stayed white for longer.)
 */
const START_PAGE =
  'data:text/html,<title>Varnok</title><body><script>document["body"]["style"]="color-scheme:light dark;background:"+decodeURIComponent(location["hash"]["slice"](1))</script>';

/** Chromium with the one window, its page prepared to load the interface. */
export async function startBrowser(server: AppServer, options: BrowserOptions): Promise<WindowBrowser> {
  const { program, userData, headless, devToolsPort } = options;
  if (!program) throw new Error('Varnok needs Chromium, Google Chrome or Microsoft Edge. Install one of them first.');
  const chromium = await launchChromium(program, join(userData, 'window'), {
    flags: [
      `--app=${START_PAGE}#${encodeURIComponent(options.ground())}`,
      '--class=Varnok',
      `--host-resolver-rules=MAP ${APP_HOST}:443 127.0.0.1:${server.port}`,
      `--ignore-certificate-errors-spki-list=${server.publicKeyHash}`,
      ...(headless ? ['--headless=new', '--screen-info={1920x1080}'] : []),
      ...(devToolsPort ? [`--remote-debugging-port=${devToolsPort}`] : []),
    ],
  });
  server.prepare();
  const { devTools } = chromium;
  const first = await Promise.race([onlyOnePage(devTools).catch(() => undefined), chromium.exited]);
  if (!first) throw new Error(`${program} ended before it had a window. Is there a display to show it on?`);
  const page = new BrowserPage(devTools, first, START_PAGE);
  void chromium.exited.then(() => page.end());
  const cookie = { ...server.cookie, url: APP_ORIGIN, httpOnly: true, secure: true, sameSite: 'Strict' as const };
  const prepared = Promise.all([
    installHiddenWorld(page.session, hiddenWorldScript),
    page.watch(),
    guardFrames(devTools, page.session, frameGuard, (request) => page.askForWindow(request)),
    devTools.browser.send('Storage.setCookies', { cookies: [cookie] }),
  ]);
  // Whoever opens the window hears of it.
  prepared.catch(() => undefined);
  if (!options.debugging) page.closed.on(freeWhenHung(page.session));
  performance.mark('varnok:browser');
  return { chromium, page, prepared, hiddenWorld: hiddenWorldOf(page.session, page.targetId) };
}
