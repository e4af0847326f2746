import { BrowserPage } from '../chromium/browser-page';
import type { DevToolsPipe } from '../chromium/devtools-pipe';
import type { Permits } from '../chromium/page-guards';
import { signal } from '../signal';
import type { OpenedPage } from './headless-browser';
import { failureText } from './load-failures';

export type PageChange = 'loading' | 'loaded' | 'navigated' | 'in-page' | 'title';

/** What a browser shows around a page: title, progress, history, and why it did not load. */
export class TabPage extends BrowserPage {
  title = '';
  loading = false;
  canGoBack = false;
  canGoForward = false;
  readonly change = signal<PageChange>();
  readonly loadFailed = signal<{ text: string }>();
  /** To load it again, the browser would send a form again. */
  sendsForm = false;
  #failed = false;
  #entries: { id: number; current: boolean }[] = [];

  constructor(devTools: DevToolsPipe, opened: OpenedPage) {
    super(devTools, opened, opened.address);
    const { session, targetId } = this;
    /** Reasons of documents that did not come, by the load they belong to. */
    const reasons = new Map<string, string>();
    /** Loads of documents that answer a form; a page that the browser has kept comes back without a request. */
    const posted = new Set<string>();
    session.on('Network.requestWillBeSent', ({ frameId, loaderId, type, request }) => {
      if (frameId !== targetId || type !== 'Document') return;
      // A redirect may lead from the form to a page like any other.
      if (request.method === 'POST') posted.add(loaderId);
      else posted.delete(loaderId);
    });
    session.on('Page.frameStartedLoading', ({ frameId }) => {
      if (frameId !== targetId) return;
      this.loading = true;
      this.change.emit('loading');
    });
    session.on('Page.frameStoppedLoading', ({ frameId }) => {
      if (frameId !== targetId) return;
      this.loading = false;
      void this.#readHistory('loaded');
    });
    session.on('Network.loadingFailed', ({ requestId, type, errorText, canceled }) => {
      if (type === 'Document' && !canceled) reasons.set(requestId, errorText);
    });
    session.on('Page.frameNavigated', ({ frame }) => {
      if (frame.parentId || frame.url === opened.address) return;
      const { unreachableUrl } = frame;
      this.title = '';
      this.sendsForm = posted.has(frame.loaderId);
      void this.#readHistory('navigated');
      if (unreachableUrl || this.#failed) this.#showNothing(unreachableUrl !== undefined);
      if (unreachableUrl) {
        this.loadFailed.emit({ text: failureText(unreachableUrl, reasons.get(frame.loaderId) ?? '') });
      }
      reasons.clear();
    });
    session.on('Page.navigatedWithinDocument', ({ frameId, navigationType }) => {
      if (frameId !== targetId) return;
      // The page has given itself another address, which is loaded without the form.
      if (navigationType === 'historyApi') this.sendsForm = false;
      void this.#readHistory('in-page');
    });
  }

  async follow(permits: Omit<Permits, 'document'>): Promise<void> {
    await Promise.all([
      this.watch(permits),
      // For the reasons only: nothing of what passes is kept.
      this.session.send('Network.enable', { maxTotalBufferSize: 0, maxResourceBufferSize: 0 }),
      // Keeps away the browser's own question for a passkey, which nobody would see.
      this.session.send('WebAuthn.enable'),
    ]);
  }

  retitle(title: string): void {
    if (title === this.title) return;
    this.title = title;
    this.change.emit('title');
  }

  back(): void {
    this.#step(-1);
  }

  forward(): void {
    this.#step(1);
  }

  stop(): void {
    void this.insist(() => this.session.send('Page.stopLoading'));
  }

  /** A page that did not come leaves nothing white behind. */
  #showNothing(failed: boolean): void {
    this.#failed = failed;
    const color = failed ? { r: 0, g: 0, b: 0, a: 0 } : undefined;
    void this.insist(() => this.session.send('Emulation.setDefaultBackgroundColorOverride', { color }));
  }

  #step(by: number): void {
    const entry = this.#entries[this.#entries.findIndex(({ current }) => current) + by];
    if (entry) void this.insist(() => this.session.send('Page.navigateToHistoryEntry', { entryId: entry.id }));
  }

  /** The state must be complete when others hear of the change. */
  async #readHistory(change: PageChange): Promise<void> {
    const history = await this.insist(() => this.session.send('Page.getNavigationHistory'));
    if (!history || this.destroyed) return;
    const { entries, currentIndex } = history;
    this.#entries = entries
      .map(({ id, url }, index) => ({ id, url, current: index === currentIndex }))
      // The empty document before the first.
      .filter(({ url, current }) => current || !url.startsWith('about:blank#'));
    const at = this.#entries.findIndex(({ current }) => current);
    this.canGoBack = at > 0;
    this.canGoForward = at < this.#entries.length - 1;
    // Documents without a title of their own, such as pictures, have one there.
    if (change === 'loaded' && !this.#failed) this.title = entries[currentIndex]?.title || this.title;
    this.change.emit(change);
  }
}
