import type { Cancelable, ContextMenu, Download, FileChoice, KeyPress, Listen, WebView } from '../application-host';
import { type Session, untyped } from '../chromium/devtools-pipe';
import { freeWhenHung } from '../chromium/hung-page';
import { prepareFrames } from '../chromium/page-guards';
import { permitted, signal } from '../signal';
import type { CallWorld } from '../window/call-hidden-world';
import type { ViewInput, ViewNews } from '../window/view-client';
import { browserQuestions } from './browser-questions';
import type { HeadlessBrowser, HeadlessUse } from './headless-browser';
import { imageAt } from './image-at';
import { inputQueue } from './input-queue';
import { captureArea, type IsolatedScripts, isolatedScripts } from './isolated-scripts';
import { leavePage } from './leave-page';
import { linksAway } from './links-away';
import { type PageReporter, pageReporter, type ReportedNews } from './page-news';
import { pagePresses } from './page-presses';
import { type PageChange, TabPage } from './tab-page';
import type { ClipboardContent, ViewClipboard } from './view-clipboard';
import { type ViewInputs, viewInputs } from './view-input';
import { type ViewPictures, viewPictures } from './view-pictures';
import type { ViewScreen } from './view-screen';
import { viewSize } from './view-size';
import { answerFileChoosers, type ViewWidgets, viewWidgets } from './view-widgets';

/** What the tabs of a window have in common. */
export interface ViewSurroundings {
  browser: HeadlessBrowser;
  /** Set up once for each run of the browser. */
  screen: (use: HeadlessUse) => Promise<ViewScreen>;
  clipboard: ViewClipboard;
  /** Gives the user what a page has copied. */
  keepCopied: (content: ClipboardContent) => Promise<void>;
  /** Asks the interface to paste into what has the focus there, which then is a tab. */
  askForPaste: () => void;
  hiddenWorld: CallWorld;
  chooseFiles: (choice: FileChoice) => Promise<string[]>;
  tell: (id: string, news: ViewNews) => void;
  dark: () => boolean;
  onThemeChange: Listen;
}

export interface TabView extends WebView {
  take(input: ViewInput): void;
  /** Where the page was asked for its context menu. */
  readonly menuPoint: { x: number; y: number };
  /** The screen has another factor now. */
  rescale(): void;
  /** The frame belongs to the page. */
  holds(frameId: string): boolean;
  /** Called when the page begins a download. Answers whom to tell how it ends, or nothing when it may not. */
  beginDownload(): ((download: Download) => void) | undefined;
}

/** A page in the running browser, with all that serves it. */
interface Running {
  use: HeadlessUse;
  page: TabPage;
  screen: ViewScreen;
  pictures: ViewPictures;
  inputs: ViewInputs;
  widgets: ViewWidgets;
  reporter: PageReporter;
  scripts: IsolatedScripts;
  stopWatching: () => void;
}

/** A browser tab: a page of the second browser, shown as pictures, which outlives that browser's death. */
export async function tabView(id: string, around: ViewSurroundings): Promise<TabView> {
  const change = signal<PageChange>();
  const loadFailed = signal<{ text: string }>();
  const newDocument = signal();
  const navigationRequest = signal<Cancelable & { url: string }>();
  const fileRequest = signal<Cancelable & { url: string }>();
  const windowRequest = signal<{ url: string }>();
  const contextMenu = signal<ContextMenu>();
  const downloaded = signal<Download>();
  const processGone = signal();
  const keyDown = signal<Cancelable & KeyPress>();
  const installed: { world: number; script: string }[] = [];
  const presses = pagePresses();
  const frames = new Set<string>();
  const tell = (news: ViewNews) => around.tell(id, news);

  let running: Running | undefined;
  let opening: Promise<Running> | undefined;
  let url = '';
  let destroyed = false;
  let focused = false;
  /** The page is being closed, and may ask. */
  let leaving = false;
  let menuPoint = { x: 0, y: 0 };

  const questions = browserQuestions();
  const links = linksAway({
    tab: (link) => windowRequest.emit({ url: link }),
    program: (link) => navigationRequest.emit({ url: link, cancel: () => undefined }),
  });
  const queue = inputQueue({
    clipboard: around.clipboard,
    presses,
    shown: () => place.shown,
    permitKey: (press) => permitted(keyDown, press),
  });
  const place = viewSize({ running: () => running, holdInput: queue.hold });

  /** The page, in a browser that is started again when it has died. */
  function current(): Promise<Running> {
    if (running) return Promise.resolve(running);
    opening ??= open().finally(() => (opening = undefined));
    return opening;
  }

  async function open(): Promise<Running> {
    const use = await around.browser.use();
    try {
      const screen = await around.screen(use);
      const page = new TabPage(use.devTools, await use.openPage());
      const { session, targetId } = page;
      frames.add(targetId);
      const widgets = viewWidgets(session, { view: id, ...around });
      const opened: Running = {
        use,
        page,
        screen,
        widgets,
        pictures: viewPictures(
          session,
          () => screen.factor,
          (picture) => tell({ kind: 'picture', ...picture, factor: screen.factor }),
        ),
        inputs: viewInputs(session),
        reporter: pageReporter((news) => hear(opened, news)),
        scripts: isolatedScripts(session, targetId),
        stopWatching: freeWhenHung(session, () => widgets.asking),
      };
      listen(opened);
      opened.reporter.focused(focused);
      const chooseFiles = async (choice: FileChoice) =>
        presses.mayAskForFiles() ? await around.chooseFiles(choice) : [];
      const serve = async (frame: Session) => {
        links.follow(frame);
        frame.on('Page.frameAttached', ({ frameId }) => frames.add(frameId));
        frame.on('Page.frameNavigated', (event) => frames.add(event.frame.id));
        await Promise.all([opened.reporter.watch(frame), answerFileChoosers(frame, chooseFiles)]);
      };
      await Promise.all([
        page.follow({
          file: (file) => permitted(fileRequest, { url: file }),
          login: (site) => questions.logIn(opened, site),
        }),
        serve(session),
        prepareFrames(use.devTools, session, async (frame) => {
          frame.on('Page.windowOpen', (request) => page.askForWindow(request));
          await Promise.all([frame.send('Page.enable'), serve(frame)]);
        }),
        tellTheme(opened),
        ...installed.map(({ world, script }) => opened.scripts.install(world, script)),
      ]);
      if (destroyed) throw new Error('The tab has been closed');
      running = opened;
      place.renew();
      return opened;
    } catch (error) {
      use.release();
      throw error;
    }
  }

  function listen({ use, page, pictures, widgets, stopWatching }: Running): void {
    page.change.on((what) => {
      url = page.url || url;
      change.emit(what);
    });
    page.loadFailed.on((event) => loadFailed.emit(event));
    page.newDocument.on(() => {
      url = page.url;
      links.forget();
      frames.clear();
      frames.add(page.targetId);
      widgets.drop();
      newDocument.emit();
    });
    page.navigationRequest.on((event) => navigationRequest.emit(event));
    page.windowRequest.on((event) => windowRequest.emit(event));
    page.processGone.on(() => processGone.emit());
    page.closed.on(() => {
      stopWatching();
      pictures.stop();
      widgets.drop();
      if (running?.page === page) running = undefined;
      use.release();
      if (!destroyed && !leaving) processGone.emit();
    });
    use.ended.then(
      () => page.end(),
      () => page.end(),
    );
  }

  async function leave({ page, widgets }: Running, asks: () => void): Promise<boolean> {
    // The user is being asked already.
    if (leaving) return false;
    leaving = true;
    widgets.drop();
    const left = await leavePage(page, asks);
    leaving = false;
    if (left) view.close();
    return left;
  }

  /** The second browser knows no system whose colours it could follow. */
  async function tellTheme({ page }: Running): Promise<void> {
    const value = around.dark() ? 'dark' : 'light';
    const features = [{ name: 'prefers-color-scheme', value }];
    await page.insist(() => page.session.send('Emulation.setEmulatedMedia', { features }));
  }
  const stopTheme = around.onThemeChange(() => running && void tellTheme(running));

  function hear(from: Running, news: ReportedNews): void {
    const { page, use, inputs } = from;
    if (news.kind === 'title') page.retitle(news.title);
    else if (news.kind === 'menu') {
      menuPoint = { x: news.menu.x, y: news.menu.y };
      contextMenu.emit(news.menu);
    } else if (news.kind === 'copied') {
      if (presses.copiesForUser()) void around.clipboard.passOn(around.keepCopied).catch(console.error);
    } else if (news.kind === 'full-screen') void leaveFullScreen(use, page.targetId);
    else if (news.kind === 'zoomed') inputs.zoom(news.closer);
    else if (news.kind === 'tabbed') void goOn(from, news.backwards).catch(() => undefined);
    // What an agent selects is not the user's.
    else if (news.kind !== 'pressed' && (news.kind !== 'selected' || focused)) tell(news);
  }

  /** Behind the last field nothing has the focus; from there it goes on in the interface. */
  async function goOn({ page }: Running, backwards: boolean): Promise<void> {
    // Not "hasFocus": the unseen browser moves on to its own buttons, or comes back to the page.
    const expression = '!document.activeElement || document.activeElement === document.body';
    const { result } = await page.session.send('Runtime.evaluate', { expression });
    if (result.value === true && focused) tell({ kind: 'leave', backwards });
  }

  const view: TabView = {
    get url() {
      return running?.page.url || url;
    },
    get title() {
      return running?.page.title ?? '';
    },
    get loading() {
      return running?.page.loading ?? false;
    },
    get canGoBack() {
      return running?.page.canGoBack ?? false;
    },
    get canGoForward() {
      return running?.page.canGoForward ?? false;
    },
    get visible() {
      return place.shown;
    },
    get focused() {
      return focused && place.shown;
    },
    get destroyed() {
      return destroyed;
    },
    get size() {
      return place.size;
    },
    onChange: change.on,
    onLoadFailed: loadFailed.on,
    onNewDocument: newDocument.on,
    onNavigationRequest: navigationRequest.on,
    onFileRequest: fileRequest.on,
    onWindowRequest: windowRequest.on,
    onContextMenu: contextMenu.on,
    onDownload: downloaded.on,
    onProcessGone: processGone.on,
    onKeyDown: keyDown.on,

    photograph: place.photograph,
    place(bounds) {
      if (!bounds || destroyed) return place.hide();
      if (!place.shown) running?.widgets.redraw();
      place.show(bounds);
    },
    async load(address, login) {
      url = address;
      questions.typed(address, login);
      presses.sent();
      const { page } = await current();
      // Why it failed is told by an event.
      await page.load(address).catch(() => undefined);
    },
    back: () => running?.page.back(),
    forward: () => running?.page.forward(),
    reload(ignoreCache) {
      if (running) void questions.reload(running, ignoreCache);
      else view.load(url).catch(console.error);
    },
    stop: () => running?.page.stop(),
    leave: async (asks) => !running || (await leave(running, asks)),
    unasked: questions.unasked,
    focus: () => tell({ kind: 'focus' }),
    edit(command) {
      presses.byUser();
      if (command === 'paste') around.askForPaste();
      else running?.page.edit(command);
    },
    async copyImageAt(x, y) {
      const { page } = await current();
      await around.keepCopied({ 'image/png': await imageAt(page.session, x, y) });
    },
    async installIsolated(world, script) {
      installed.push({ world, script });
      await running?.scripts.install(world, script);
    },
    runIsolated: async (world, script) => await (await current()).scripts.run(world, script),
    async capture(area, longest) {
      const { page, screen } = await current();
      return await captureArea(page.session, area, screen.factor, longest);
    },
    async devTools() {
      const { page, use } = await current();
      const { targetId } = page;
      const { sessionId } = await use.devTools.browser.send('Target.attachToTarget', { targetId, flatten: true });
      const { send, onEvent } = untyped(use.devTools.session(sessionId));
      return {
        onEvent,
        async send(method, params) {
          if (params && isPress(params)) {
            // Else what the user has just cut would pass for the agent's.
            if (running && presses.copiesForUser()) await queue.copiesTold(running);
            presses.byAgent();
          }
          return await send(method, params);
        },
      };
    },
    close() {
      if (destroyed) return;
      destroyed = true;
      place.hide();
      stopTheme();
      running?.page.close();
    },

    get menuPoint() {
      return menuPoint;
    },
    take(input) {
      const to = running;
      if (input.kind === 'shown') to?.pictures.shown();
      else if (input.kind === 'focused') {
        focused = input.focused;
        to?.reporter.focused(focused);
      } else if (to) queue.take(to, input);
    },
    rescale: place.renew,
    holds: (frameId) => frames.has(frameId),
    beginDownload: () => (presses.mayDownload() ? downloaded.emit : undefined),
  };
  await current();
  return view;
}

const PRESSES = new Set<unknown>(['mousePressed', 'keyDown', 'rawKeyDown']);
/** Agents also move the pointer and scroll, which leads to nothing by itself; their scripts may count as a press. */
const isPress = (params: object) =>
  ('type' in params && PRESSES.has(params.type)) || ('userGesture' in params && params.userGesture === true);

/** A permission like others, but one that can't be denied. */
async function leaveFullScreen({ devTools }: HeadlessUse, targetId: string): Promise<void> {
  const { windowId } = await devTools.browser.send('Browser.getWindowForTarget', { targetId });
  await devTools.browser.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'normal' } });
}
