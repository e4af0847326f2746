import type { Display, Overlay, Rect, WindowsOnly } from '@varnok/desktop/host/application-host';
import { signal } from '@varnok/desktop/host/signal';
import { type Browser, chromium, type Page } from 'playwright';
import { chromiumPath } from '../../scripts/chromium.js';

/** What only Windows has, as far as a test can have it: the windows over the desktop are real pages. */
export interface TestWindows extends WindowsOnly {
  reducedMotion: boolean;
  /** Presses a shortcut that the application holds; false when it holds none. */
  press(chord: string): boolean;
  /** Chords that another application has taken. */
  readonly taken: Set<string>;
  readonly screens: TestDisplay[];
  changeDisplay(display: TestDisplay): void;
  /** Pages of the windows that are open now, by title; each is as large as its display. */
  overlays(title: string): { page: Page; visible: boolean; bounds: Rect }[];
  end(): Promise<void>;
}
/** `bounds` count in device-independent pixels, `screen` in real ones. */
export interface TestDisplay extends Display {
  readonly factor: number;
  readonly screen: Rect;
}

const DISPLAYS: TestDisplay[] = [
  {
    id: 1,
    factor: 1,
    bounds: { x: 0, y: 0, width: 1280, height: 800 },
    screen: { x: 0, y: 0, width: 1280, height: 800 },
  },
  {
    id: 2,
    factor: 1.5,
    bounds: { x: 1280, y: 0, width: 1280, height: 720 },
    screen: { x: 1280, y: 0, width: 1920, height: 1080 },
  },
];

export function testWindows(windowProcess: number): TestWindows {
  let browser: Promise<Browser> | undefined;
  const shortcuts = new Map<string, () => void>();
  const removed = signal<Display>();
  const changed = signal<Display>();
  const open = new Set<OpenOverlay>();
  const windows: TestWindows = {
    windowProcess,
    reducedMotion: false,
    screens: [...DISPLAYS],
    taken: new Set(),
    onDisplayRemoved: removed.on,
    onDisplayChanged: changed.on,
    setApplicationId: () => undefined,
    openTray: () => ({ close: () => undefined }),
    holdShortcut(chord, run) {
      if (windows.taken.has(chord) || shortcuts.has(chord)) return false;
      shortcuts.set(chord, run);
      return true;
    },
    dropShortcut: (chord) => void shortcuts.delete(chord),
    press(chord) {
      const run = shortcuts.get(chord);
      run?.();
      return run !== undefined;
    },
    displays: () => windows.screens,
    displayFor: (area) => most(windows.screens, ({ bounds }) => shared(bounds, area)),
    toDip({ x, y, width, height }) {
      const { bounds, screen, factor } = most(windows.screens, (display) =>
        shared(display.screen, { x, y, width: Math.max(1, width), height: Math.max(1, height) }),
      );
      return {
        x: bounds.x + (x - screen.x) / factor,
        y: bounds.y + (y - screen.y) / factor,
        width: width / factor,
        height: height / factor,
      };
    },
    changeDisplay(display) {
      windows.screens.splice(
        windows.screens.findIndex(({ id }) => id === display.id),
        1,
        display,
      );
      changed.emit(display);
    },
    openOverlay(options) {
      const factor = windows.screens.find(({ bounds }) => bounds === options.bounds)?.factor ?? 1;
      browser ??= chromium.launch({ executablePath: chromiumPath() });
      const overlay = openOverlay(browser, options, factor, windows.reducedMotion, () => open.delete(overlay));
      open.add(overlay);
      return overlay;
    },
    overlays: (title) =>
      Array.from(open)
        .filter((overlay) => overlay.title === title)
        .flatMap(({ shown, visible, bounds }) => (shown() ? [{ page: shown() as Page, visible, bounds }] : [])),
    end: async () => await (await browser)?.close(),
  };
  return windows;
}

interface OpenOverlay extends Overlay {
  title: string;
  bounds: Rect;
  /** Once it has loaded. */
  shown(): Page | undefined;
}

function openOverlay(
  browser: Promise<Browser>,
  { title, html, bounds }: { title: string; html: string; bounds: Rect },
  deviceScaleFactor: number,
  still: boolean,
  closed: () => void,
): OpenOverlay {
  let page: Page | undefined;
  const loaded = (async () => {
    const opened = await (await browser).newPage({
      viewport: { width: bounds.width, height: bounds.height },
      deviceScaleFactor,
      reducedMotion: still ? 'reduce' : 'no-preference',
    });
    await opened.setContent(html);
    page = opened;
    return opened;
  })();
  loaded.catch(() => undefined);
  const overlay = {
    title,
    bounds,
    visible: false,
    destroyed: false,
    shown: () => page,
    setBounds: (next: Rect) => void (overlay.bounds = next),
    show: () => void (overlay.visible = true),
    hide: () => void (overlay.visible = false),
    run: async (expression: string) => await (await loaded).evaluate(expression),
    close() {
      overlay.destroyed = true;
      closed();
      loaded.then((open) => open.close()).catch(() => undefined);
    },
  };
  return overlay;
}

function most<T>(list: readonly T[], measure: (entry: T) => number): T {
  const [first] = list.toSorted((a, b) => measure(b) - measure(a));
  if (!first) throw new Error('There is no display');
  return first;
}

/** How much of the area lies there. */
function shared(a: Rect, b: Rect): number {
  const width = Math.min(a.x + a.width, b.x + b.width) - Math.max(a.x, b.x);
  const height = Math.min(a.y + a.height, b.y + b.height) - Math.max(a.y, b.y);
  return Math.max(0, width) * Math.max(0, height);
}
