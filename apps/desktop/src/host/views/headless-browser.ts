import { randomUUID } from 'node:crypto';
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { DevToolsPipe } from '../chromium/devtools-pipe';
import { type Chromium, launchChromium } from '../chromium/launch';
import type { FirstPage } from '../chromium/page-guards';

/** Long enough to open the next tab, or to draw once more, without a new start. */
const IDLE_MS = 30_000;

/** Without them the browser takes 50 MB less. */
const FEATURES_OFF = ['SpareRendererForSitePerProcess', 'WebUIOmniboxPopup', 'WebUIOmniboxAimPopup'];

/** Without a display it takes the user for one with a finger: no hover effects, and the layout for touch. */
const MOUSE = '--blink-settings=availableHoverTypes=2,primaryHoverType=2,availablePointerTypes=4,primaryPointerType=4';

/**
 * What a page would have the user choose in a window of the browser, which nobody sees. Pages that
 * don't find these take another way, such as a plain field for files, or say what is missing.
 */
const UNSEEN_CHOICES = '--disable-blink-features=FileSystemAccessLocal,WebUSB,Serial,WebHID,EyeDropperAPI,FedCm';

export interface HeadlessOptions {
  /** Absent when none is installed. */
  program: string | undefined;
  /** Folder of its profile, with the cookies of all tabs. */
  profile: string;
  /** How it names itself to web sites. */
  userAgent?: () => Promise<string>;
  idleMs?: number;
}

export interface OpenedPage extends FirstPage {
  /** Of the empty document that it begins with. */
  address: string;
}

/** Somebody's hold on the running browser. */
export interface HeadlessUse {
  readonly devTools: DevToolsPipe;
  /** The browser has ended, asked or not. Never told after the release. */
  readonly ended: Promise<void>;
  /** A page in a window of its own: of those that share one, only the front one is drawn. */
  openPage(browserContextId?: string): Promise<OpenedPage>;
  /** To be called once it isn't needed any more, also after its end. */
  release(): void;
}
export interface HeadlessBrowser {
  /** Starts the browser when it doesn't run; it ends soon after the last release. */
  use(): Promise<HeadlessUse>;
  end(): Promise<void>;
}

interface Running {
  chromium: Chromium;
  openPage: HeadlessUse['openPage'];
  /** Who is told of its end. A promise of its whole life would keep all who ever waited for it. */
  holds: Set<() => void>;
}

/**
 * The second Chromium. It draws what the window's own cannot, since that one never paints
 * hidden pages: browser tabs and the pages in which designs are rendered.
 */
export function headlessBrowser(options: HeadlessOptions): HeadlessBrowser {
  const { program, profile, userAgent, idleMs = IDLE_MS } = options;
  let running: Promise<Running> | undefined;
  let users = 0;
  let idle: NodeJS.Timeout | undefined;
  let closed = false;
  /** The profile is free again only when the browser before has ended. */
  let ending: Promise<unknown> = Promise.resolve();

  async function begin(): Promise<Running> {
    await ending;
    if (!program) throw new Error('Varnok needs Chromium, Google Chrome or Microsoft Edge. Install one of them first.');
    const agent = await userAgent?.().catch(() => undefined);
    if (closed) throw new Error('The application is closing');
    const flags = [
      '--headless=new',
      '--no-startup-window',
      // A page that did not come would try by itself, and take away the words that say why.
      '--disable-auto-reload',
      '--disable-background-timer-throttling',
      '--disable-backgrounding-occluded-windows',
      '--disable-renderer-backgrounding',
      // Nobody would see the question which screen to share, and the page would wait for its answer.
      '--use-fake-ui-for-media-stream=deny',
      MOUSE,
      UNSEEN_CHOICES,
      ...(agent ? [`--user-agent=${agent.replace('HeadlessChrome', 'Chrome')}`] : []),
    ];
    const programs = await keepLinksInside(profile);
    const chromium = await launchChromium(program, profile, { flags, featuresOff: FEATURES_OFF, programs });
    const holds = new Set<() => void>();
    void chromium.devTools.ended.then(() => holds.forEach((tell) => tell()));
    return { chromium, openPage: await pageOpener(chromium.devTools), holds };
  }
  /** The running browser; one that has ended by itself makes place for the next. */
  function current(): Promise<Running> {
    if (running) return running;
    const next = begin();
    const forget = () => {
      if (running === next) void stop();
    };
    next.then(({ chromium }) => chromium.devTools.ended.then(forget), forget);
    running = next;
    return next;
  }
  function stop(): Promise<unknown> {
    const last = running;
    running = undefined;
    ending = Promise.all([ending, last?.then(({ chromium }) => chromium.end()).catch(() => undefined)]);
    return ending;
  }
  function leave(): void {
    users -= 1;
    if (users > 0 || closed) return;
    clearTimeout(idle);
    idle = setTimeout(() => void stop(), idleMs);
    idle.unref();
  }

  return {
    async use() {
      users += 1;
      clearTimeout(idle);
      try {
        const { chromium, openPage, holds } = await current();
        let tellEnd = () => {};
        const ended = new Promise<void>((resolve) => (tellEnd = resolve));
        holds.add(tellEnd);
        let released = false;
        return {
          devTools: chromium.devTools,
          ended,
          openPage,
          release() {
            if (!released) leave();
            released = true;
            holds.delete(tellEnd);
          },
        };
      } catch (error) {
        leave();
        throw error;
      }
    },
    async end() {
      closed = true;
      clearTimeout(idle);
      await stop();
    },
  };
}

/**
 * Before it hands a link such as "tel:" to another program, Chromium asks the user, unseen, and
 * takes no input meanwhile. It doesn't when it is itself the program for such links, which it
 * learns from "xdg-settings". Answers the folder with a stand-in that always says so.
 */
async function keepLinksInside(profile: string): Promise<string> {
  const folder = join(profile, 'Programs');
  await mkdir(folder, { recursive: true, mode: 0o700 });
  await writeFile(join(folder, 'xdg-settings'), '#!/bin/sh\necho yes\n', { mode: 0o700 });
  return folder;
}

/**
 * Opens pages for us and for nobody else: a window that a page opens is closed before it
 * loads. Ours are known by an address that no page can guess.
 */
async function pageOpener(devTools: DevToolsPipe): Promise<HeadlessUse['openPage']> {
  const wanted = new Map<string, (page: OpenedPage) => void>();
  devTools.browser.on('Target.attachedToTarget', ({ sessionId, targetInfo: { targetId, url }, waitingForDebugger }) => {
    // Another session for a page that is there.
    if (!waitingForDebugger) return;
    const session = devTools.session(sessionId);
    const ours = wanted.get(url);
    wanted.delete(url);
    // Sent together: one that waits to be closed would freeze the page that opened it.
    const closed = ours ? undefined : devTools.browser.send('Target.closeTarget', { targetId });
    Promise.all([closed, session.send('Runtime.runIfWaitingForDebugger')]).catch(() => undefined);
    ours?.({ session, targetId, address: url });
  });
  await devTools.browser.send('Target.setAutoAttach', {
    autoAttach: true,
    waitForDebuggerOnStart: true,
    flatten: true,
    filter: [{ type: 'page' }],
  });
  return async (browserContextId) => {
    const url = `about:blank#${randomUUID()}`;
    const attached = new Promise<OpenedPage>((resolve) => wanted.set(url, resolve));
    try {
      await devTools.browser.send('Target.createTarget', { url, newWindow: true, browserContextId });
    } catch (error) {
      wanted.delete(url);
      throw error;
    }
    return await attached;
  };
}
