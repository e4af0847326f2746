import { join } from 'node:path';
import type { FileChoice, Listen, MenuItem, WebView } from '../application-host';
import type { DevToolsPipe } from '../chromium/devtools-pipe';
import { grantOnly } from '../chromium/page-guards';
import type { Notice } from '../system/notices';
import type { CallWorld } from '../window/call-hidden-world';
import type { ViewInput, ViewNews } from '../window/view-client';
import type { HeadlessBrowser, HeadlessUse } from './headless-browser';
import { type ClipboardContent, viewClipboard } from './view-clipboard';
import { keepDownloads } from './view-downloads';
import { type ScreenShape, type ViewScreen, viewScreen } from './view-screen';
import { type TabView, tabView } from './web-view';

export interface WindowViewsOptions {
  browser: HeadlessBrowser;
  /** Of the browser; downloads wait there until they are complete. */
  profile: string;
  tell: (id: string, news: ViewNews) => void;
  hiddenWorld: CallWorld;
  keepCopied: (content: ClipboardContent) => Promise<void>;
  askForPaste: () => void;
  chooseFiles: (choice: FileChoice) => Promise<string[]>;
  notify: (notice: Notice, click: () => void) => void;
  showInFolder: (path: string) => void;
  dark: () => boolean;
  onThemeChange: Listen;
}
export interface WindowViews {
  add(id: string): Promise<WebView>;
  /** What the interface tells of a tab. */
  take(id: string, input: ViewInput): void;
  /** A menu in a tab, where its last context menu was asked for. */
  popup(view: WebView, items: readonly (MenuItem | 'separator')[]): Promise<void>;
  /** The screen on which the window lies. */
  setScreen(shape: ScreenShape): void;
  /** The interface has been loaded anew and shows no tab yet. */
  hideAll(): void;
  closeAll(): void;
}

/** The browser tabs of the window. */
export function windowViews(options: WindowViewsOptions): WindowViews {
  const { browser, profile, notify, showInFolder } = options;
  const views = new Map<string, TabView>();
  const prepared = new WeakMap<DevToolsPipe, Promise<ViewScreen>>();
  let shape: ScreenShape = { width: 1920, height: 1080, factor: 1 };
  let current: ViewScreen | undefined;

  /** Once for each run of the browser. */
  async function prepare({ devTools }: HeadlessUse): Promise<ViewScreen> {
    const [screen] = await Promise.all([
      viewScreen(devTools, shape),
      // Pages get none, and nobody is asked.
      grantOnly({ devTools }, 'https://none.invalid', []),
      keepDownloads(devTools, {
        staging: join(profile, 'Unfinished downloads'),
        begin: beginDownload,
        notify,
        show: showInFolder,
      }),
    ]);
    current = screen;
    void devTools.ended.then(() => current === screen && (current = undefined));
    return screen;
  }
  function beginDownload(frameId: string) {
    const all = Array.from(views.values());
    // A frame may be gone when its download begins.
    const view = all.find((each) => each.holds(frameId)) ?? all.find(({ visible }) => visible);
    return view?.beginDownload();
  }
  const surroundings = {
    ...options,
    clipboard: viewClipboard(browser),
    screen(use: HeadlessUse) {
      const known = prepared.get(use.devTools) ?? prepare(use);
      prepared.set(use.devTools, known);
      return known;
    },
  };

  return {
    async add(id) {
      const view = await tabView(id, surroundings);
      views.get(id)?.close();
      for (const [known, { destroyed }] of views) if (destroyed) views.delete(known);
      views.set(id, view);
      return view;
    },
    take: (id, input) => views.get(id)?.take(input),
    async popup(view, items) {
      const [id] = [...views].find(([, known]) => known === view) ?? [];
      const at = id === undefined ? undefined : views.get(id)?.menuPoint;
      if (id === undefined || !at) return;
      const drawn = items.map((item) =>
        item === 'separator' ? item : { label: item.label ?? '', enabled: item.enabled !== false },
      );
      const chosen = items[(await options.hiddenWorld('popup', id, drawn, at.x, at.y)) ?? -1];
      if (chosen && chosen !== 'separator') chosen.run?.();
    },
    setScreen(next) {
      if (next.factor === shape.factor && next.width === shape.width && next.height === shape.height) return;
      shape = next;
      const rescale = () => {
        for (const view of views.values()) view.rescale();
      };
      current?.change(next).then(rescale, console.error);
    },
    hideAll() {
      for (const view of views.values()) view.place(null);
    },
    closeAll() {
      for (const view of views.values()) view.close();
      views.clear();
      surroundings.clipboard.close();
    },
  };
}
