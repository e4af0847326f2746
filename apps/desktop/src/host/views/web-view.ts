import { setTimeout as delay } from 'node:timers/promises';
import type {
  Cancelable,
  ContextMenu,
  Download,
  FileChoice,
  KeyPress,
  Listen,
  Login,
  Size,
  WebView,
} from '../application-host';
import { type Session, untyped } from '../chromium/devtools-pipe';
import { freeWhenHung } from '../chromium/hung-page';
import { prepareFrames } from '../chromium/page-guards';
import { permitted, signal } from '../signal';
import type { CallWorld } from '../window/call-hidden-world';
import type { KeyInput, ViewInput, ViewNews } from '../window/view-client';
import type { HeadlessBrowser, HeadlessUse } from './headless-browser';
import { imageAt } from './image-at';
import { captureArea, type IsolatedScripts, isolatedScripts } from './isolated-scripts';
import { type PageReporter, pageReporter, type ReportedNews } from './page-news';
import { pagePresses } from './page-presses';
import { type PageChange, TabPage } from './tab-page';
import type { ClipboardContent, ViewClipboard } from './view-clipboard';
import { type ViewInputs, viewInputs } from './view-input';
import { type ViewPictures, viewPictures } from './view-pictures';
import type { ViewScreen } from './view-screen';
import { answerFileChoosers, siteOf, type ViewWidgets, viewWidgets } from './view-widgets';
import wholePageScript from './whole-page.ts?script';

type PasteInput = Extract<ViewInput, { kind: 'paste' }>;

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
  let shown = false;
  let focused = false;
  /** The page is being closed, and may ask. */
  let leaving = false;
  /** What agents do with it at the moment. */
  let unasked = 0;
  let size: Size = { width: 0, height: 0 };
  let menuPoint = { x: 0, y: 0 };
  /** What comes from the user waits while the clipboard is filled. */
  let ready: Promise<unknown> = Promise.resolve();
  /** The page has seen the last key. */
  let pressed: Promise<unknown> = Promise.resolve();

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
        followLinks(frame);
        frame.on('Page.frameAttached', ({ frameId }) => frames.add(frameId));
        frame.on('Page.frameNavigated', (event) => frames.add(event.frame.id));
        await Promise.all([opened.reporter.watch(frame), answerFileChoosers(frame, chooseFiles)]);
      };
      await Promise.all([
        page.follow({
          file: (file) => permitted(fileRequest, { url: file }),
          login: (site) => logIn(opened, site),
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
      if (shown) fit();
      return opened;
    } catch (error) {
      use.release();
      throw error;
    }
  }

  /** An address for another program, and the frame that goes there: no document will tell of it. */
  let outside: { frameId: string; link: string } | undefined;
  /** Also needed for each frame that has a process of its own. */
  function followLinks(session: Session): void {
    session.on('Page.frameRequestedNavigation', ({ frameId, url: link, disposition }) => {
      // Chromium opens such links in a tab of its own, which is closed at once.
      if (disposition !== 'currentTab') windowRequest.emit({ url: link });
      else outside = OWN_ADDRESS.test(link) ? undefined : { frameId, link };
    });
    session.on('Page.frameStoppedLoading', ({ frameId }) => {
      if (outside?.frameId !== frameId) return;
      navigationRequest.emit({ url: outside.link, cancel: () => undefined });
      outside = undefined;
    });
  }

  function listen({ use, page, pictures, widgets, stopWatching }: Running): void {
    page.change.on((what) => {
      url = page.url || url;
      change.emit(what);
    });
    page.loadFailed.on((event) => loadFailed.emit(event));
    page.newDocument.on(() => {
      url = page.url;
      outside = undefined;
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

  async function reload({ page, widgets }: Running, ignoreCache?: boolean): Promise<void> {
    if (page.sendsForm && unasked === 0) {
      const answer = await widgets.ask({ type: 'resend', site: siteOf(page.url), message: '', text: '' });
      if (!answer?.accept) return;
    }
    page.reload(ignoreCache);
  }

  /** Once: a site that asks again wants another password. */
  let typedLogin: { site: string; login: Login } | undefined;
  async function logIn({ page, widgets }: Running, site: string): Promise<Login | undefined> {
    const typed = typedLogin;
    typedLogin = undefined;
    if (typed?.site === site) return typed.login;
    if (unasked > 0) return undefined;
    // One that is still open is about a page that the user has given up.
    widgets.drop();
    // The user may stop it instead.
    const stop = page.change.on((change) => change === 'loaded' && widgets.drop());
    const answer = await widgets.ask({ type: 'login', site: siteOf(site), message: '', text: '' });
    stop();
    const [username = '', password = ''] = answer?.texts ?? [];
    return answer?.accept ? { username, password } : undefined;
  }

  async function leave({ page, widgets }: Running, asks: () => void): Promise<boolean> {
    // The user is being asked already.
    if (leaving) return false;
    leaving = true;
    let stops: (() => void)[] = [];
    const left = await new Promise<boolean>((resolve) => {
      let isAsking = false;
      const timer = setTimeout(() => resolve(true), ANSWER_MS);
      stops = [
        () => clearTimeout(timer),
        page.closed.on(() => resolve(true)),
        page.session.on('Page.javascriptDialogOpening', ({ type }) => {
          if (type !== 'beforeunload') return;
          isAsking = true;
          clearTimeout(timer);
          asks();
        }),
        page.session.on('Page.javascriptDialogClosed', ({ result }) => isAsking && resolve(result)),
      ];
      widgets.drop();
      page.session.send('Page.close').catch(() => undefined);
    });
    for (const stop of stops) stop();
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

  /** One size at a time: the next is asked for when a picture of the last has come. */
  let fitting = false;
  let fitted: Promise<void> | undefined;
  let photographed: Promise<unknown> | undefined;
  function fit(): void {
    if (!fitting) fitted = fitAll();
  }
  async function fitAll(): Promise<void> {
    fitting = true;
    let done: Size | undefined;
    while (shown && running && done !== size) {
      await photographed;
      if (!running) break;
      done = size;
      const { page, screen, pictures } = running;
      const placed = await screen.place(page, size).then(
        () => true,
        () => false,
      );
      let timer: NodeJS.Timeout | undefined;
      const late = new Promise<void>((resolve) => {
        timer = setTimeout(resolve, SIZE_MS);
      });
      if (shown) await Promise.race([pictures.start(size), late]);
      clearTimeout(timer);
      if (!placed) done = undefined;
    }
    fitting = false;
  }

  async function restore({ page: { session }, scripts }: Running): Promise<void> {
    // After a picture of the whole page the browser leaves out its scroll bars until it has another size.
    const other = { width: size.width, height: size.height + 1, deviceScaleFactor: 0, mobile: false };
    await session.send('Emulation.setDeviceMetricsOverride', other);
    await session.send('Emulation.clearDeviceMetricsOverride');
    await scripts.run(WHOLE_PAGE, 'globalThis.varnokScrollBack?.()');
  }

  async function press(to: Running, input: KeyInput): Promise<void> {
    if (input.action === 'down' && !permitted(keyDown, input.press)) return;
    // The browser's own list of suggestions, which nobody sees, would take this key.
    if (input.action === 'down' && input.press.key === 'ArrowDown' && !input.modifiers && to.reporter.suggest()) return;
    pressed = to.inputs.key(input);
    await pressed;
  }

  /** Behind the last field nothing has the focus; from there it goes on in the interface. */
  async function goOn({ page }: Running, backwards: boolean): Promise<void> {
    // Not "hasFocus": the unseen browser moves on to its own buttons, or comes back to the page.
    const expression = '!document.activeElement || document.activeElement === document.body';
    const { result } = await page.session.send('Runtime.evaluate', { expression });
    if (result.value === true && focused) tell({ kind: 'leave', backwards });
  }

  /** What the user's keys have copied is told by then. */
  async function copiesTold(to: Running): Promise<void> {
    const last = pressed;
    await Promise.race([last.then(to.reporter.heard), delay(COPIED_MS, undefined, { ref: false })]);
    if (last !== pressed) await copiesTold(to);
  }

  async function paste(to: Running, { items, key }: PasteInput, copies: number): Promise<void> {
    await copiesTold(to);
    await around.clipboard.write(items, copies);
    if (key) await press(to, key);
    else to.page.edit('paste');
  }

  /** `copies`: those that the user's clipboard knew when the input came. */
  function takeNow(to: Running, input: ViewInput, copies: number): void {
    const { inputs, reporter } = to;
    if (!shown) return;
    switch (input.kind) {
      case 'mouse':
        // A button acts when it is let go, and an agent may have pressed something meanwhile.
        if (input.action !== 'move') presses.byUser();
        if (input.action === 'down') reporter.pressed(input.x, input.y);
        return inputs.mouse(input);
      case 'wheel':
        return inputs.wheel(input);
      case 'key':
        if (input.action === 'down') presses.byUser(input.text !== '');
        return void press(to, input).catch(() => undefined);
      case 'compose':
        return inputs.compose(input.text);
      case 'text':
        return inputs.type(input.text);
      case 'drop':
        return inputs.drop(input);
      case 'chosen':
        return reporter.choose(input.value);
      case 'paste':
        ready = paste(to, input, copies).catch(console.error);
    }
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
      return shown && !destroyed;
    },
    get focused() {
      return focused && shown;
    },
    get destroyed() {
      return destroyed;
    },
    get size() {
      return size;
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

    async photograph(take) {
      while (fitting || photographed) await (photographed ?? fitted);
      const to = running;
      if (!to) return await take();
      // The browser lays the page out in other sizes for it, which nobody shall see, nor click into.
      to.pictures.stop();
      const taken = to.scripts
        .run(WHOLE_PAGE, `${wholePageScript}; varnokShowAll()`)
        .catch(() => undefined)
        .then(take);
      const restored = Promise.allSettled([taken]).then(() => restore(to));
      // A page that is busy for longer may get a wrong picture, but the user isn't kept waiting.
      photographed = Promise.race([restored, delay(PHOTOGRAPH_MS, undefined, { ref: false })])
        .catch(() => undefined)
        .then(() => {
          photographed = undefined;
          // It may have been given another size meanwhile.
          size = { ...size };
          if (shown) fit();
        });
      ready = Promise.all([ready, photographed]);
      await photographed;
      return await taken;
    },

    place(bounds) {
      const before = shown;
      shown = bounds !== null && !destroyed;
      if (!bounds || !shown) {
        running?.pictures.stop();
        return;
      }
      const { width, height } = bounds;
      if (before && width === size.width && height === size.height) return;
      // A new record each time: it tells that there is something to do.
      size = { width, height };
      if (!before) running?.widgets.redraw();
      fit();
    },
    async load(address, login) {
      url = address;
      typedLogin = login && { site: new URL(address).origin, login };
      presses.sent();
      const { page } = await current();
      // Why it failed is told by an event.
      await page.load(address).catch(() => undefined);
    },
    back: () => running?.page.back(),
    forward: () => running?.page.forward(),
    reload(ignoreCache) {
      if (running) void reload(running, ignoreCache);
      else view.load(url).catch(console.error);
    },
    stop: () => running?.page.stop(),
    leave: async (asks) => !running || (await leave(running, asks)),
    async unasked(act) {
      unasked += 1;
      try {
        return await act();
      } finally {
        unasked -= 1;
      }
    },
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
            if (running && presses.copiesForUser()) await copiesTold(running);
            presses.byAgent();
          }
          return await send(method, params);
        },
      };
    },
    close() {
      if (destroyed) return;
      destroyed = true;
      shown = false;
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
      } else if (to) {
        const copies = around.clipboard.passedOn;
        ready.then(() => takeNow(to, input, copies)).catch(console.error);
      }
    },
    rescale() {
      size = { ...size };
      if (shown) fit();
    },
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

/** After this a page is too busy to be drawn in the size that was asked for. */
const SIZE_MS = 300;

/** A page that hangs does not keep its tab open, but on a busy machine every page takes its time. */
const ANSWER_MS = 3000;

const PHOTOGRAPH_MS = 10_000;
/** The world of the script for it. */
const WHOLE_PAGE = 1208;

/** A page that is busy for longer may paste what was copied before. */
const COPIED_MS = 300;

/** What the browser loads itself; all else is for other programs, such as "tel:". */
const OWN_ADDRESS = /^(https?|file|about|data|blob|filesystem|javascript|view-source|chrome[\w-]*):/i;

/** A permission like others, but one that can't be denied. */
async function leaveFullScreen({ devTools }: HeadlessUse, targetId: string): Promise<void> {
  const { windowId } = await devTools.browser.send('Browser.getWindowForTarget', { targetId });
  await devTools.browser.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'normal' } });
}
