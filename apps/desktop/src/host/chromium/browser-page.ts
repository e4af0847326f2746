import { setTimeout as delay } from 'node:timers/promises';
import type { Cancelable, ContextMenu, EditCommand } from '../application-host';
import { permitted, signal } from '../signal';
import type { DevToolsPipe, Session } from './devtools-pipe';
import { type FirstPage, guardRequests, type Permits } from './page-guards';

const MOST_TRIES = 100;
const RETRY_MS = 5;

/** What the window's page and browser tabs have in common, behind `Page`. */
export class BrowserPage {
  readonly session: Session;
  readonly targetId: string;
  url = '';
  destroyed = false;
  readonly newDocument = signal();
  readonly navigationRequest = signal<Cancelable & { url: string }>();
  readonly windowRequest = signal<{ url: string }>();
  readonly contextMenu = signal<ContextMenu>();
  readonly processGone = signal();
  readonly closed = signal();
  readonly #devTools: DevToolsPipe;
  #document = '';

  /** The page that Chromium begins with is nobody's document. */
  constructor(devTools: DevToolsPipe, { session, targetId }: FirstPage, startPage: string) {
    this.#devTools = devTools;
    this.session = session;
    this.targetId = targetId;
    session.on('Page.frameNavigated', ({ frame }) => {
      if (frame.parentId || frame.url === startPage) return;
      // A failed load shows a page of the browser's own.
      this.url = frame.unreachableUrl ?? frame.url + (frame.urlFragment ?? '');
      this.#document = frame.loaderId;
      this.newDocument.emit();
    });
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      if (frameId === targetId) this.url = url;
    });
    session.on('Page.windowOpen', (request) => this.askForWindow(request));
    session.on('Inspector.targetCrashed', () => this.processGone.emit());
    const stop = devTools.browser.on('Target.detachedFromTarget', ({ sessionId }) => {
      if (sessionId !== session.id) return;
      stop();
      this.#gone();
    });
  }

  /** Switches on what the events above need, and the guard of its requests. */
  async watch(permits: Omit<Permits, 'document'> = {}): Promise<void> {
    await Promise.all([
      this.session.send('Page.enable'),
      this.session.send('Page.setLifecycleEventsEnabled', { enabled: true }),
      this.session.send('Inspector.enable'),
      guardRequests(this.session, this.targetId, {
        ...permits,
        document: (url) => permitted(this.navigationRequest, { url }),
      }),
    ]);
  }

  /** A script may ask as often as it likes; only what the user did counts. */
  askForWindow({ url, userGesture }: { url: string; userGesture: boolean }): void {
    if (userGesture) this.windowRequest.emit({ url });
  }

  /** Completes when the document has taken the place of the old one. */
  async load(url: string): Promise<void> {
    const isFirst = this.#document === '';
    const { errorText, loaderId } = await this.session.send('Page.navigate', { url });
    if (errorText) throw new Error(`Could not load ${url}: ${errorText}`);
    // Within the same document there is no loader, and the news of a new one may come later.
    if (loaderId && loaderId !== this.#document) await this.#nextDocument();
    // There is no way back to the page before the first.
    if (isFirst) await this.insist(() => this.session.send('Page.resetNavigationHistory'));
  }

  /**
   * For what must not get lost: Chromium refuses many commands while a new document is taking
   * over. Answers nothing once the page has gone.
   */
  async insist<T>(send: () => Promise<T>): Promise<T | undefined> {
    for (let tries = 0; tries < MOST_TRIES && !this.destroyed; tries++) {
      try {
        return await send();
      } catch {
        await delay(RETRY_MS);
      }
    }
    return undefined;
  }

  #nextDocument(): Promise<void> {
    return new Promise((resolve) => {
      const stop = [this.newDocument.on(() => end()), this.closed.on(() => end())];
      const end = () => {
        for (const each of stop) each();
        resolve();
      };
    });
  }

  focus(): void {
    this.#act(this.session.send('Page.bringToFront'));
  }

  reload(ignoreCache = false): void {
    void this.insist(() => this.session.send('Page.reload', { ignoreCache }));
  }

  /** As if the user had pressed its keys, so it acts on what has the focus. */
  edit(command: EditCommand): void {
    this.#act(this.session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: [command] }));
  }

  /** Closes without asking anyone. */
  close(): void {
    if (!this.destroyed) this.#act(this.#devTools.browser.send('Target.closeTarget', { targetId: this.targetId }));
  }

  /** The browser has ended, and every page with it. */
  end(): void {
    this.#gone();
  }

  /** Pages come and go while a command is on its way; then there is nothing to do. */
  #act(sent: Promise<unknown>): void {
    sent.catch(() => undefined);
  }

  #gone(): void {
    if (this.destroyed) return;
    this.destroyed = true;
    this.closed.emit();
  }
}
