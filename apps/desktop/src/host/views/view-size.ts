import { setTimeout as delay } from 'node:timers/promises';
import type { Size } from '../application-host';
import type { IsolatedScripts } from './isolated-scripts';
import type { TabPage } from './tab-page';
import type { ViewPictures } from './view-pictures';
import type { ViewScreen } from './view-screen';
import wholePageScript from './whole-page.ts?script';

/** After this a page is too busy to be drawn in the size that was asked for. */
const SIZE_MS = 300;

/** So long the user may be kept from the page. */
const PHOTOGRAPH_MS = 10_000;
/** The world of the script that has a page show all of itself. */
const WHOLE_PAGE = 1208;

interface Drawn {
  page: TabPage;
  screen: ViewScreen;
  pictures: ViewPictures;
  scripts: IsolatedScripts;
}
interface ViewSizeOptions {
  running: () => Drawn | undefined;
  /** Keeps the user's input from the page until then. */
  holdInput: (until: Promise<unknown>) => void;
}

/** Whether a tab is shown, and how large; its page follows. */
export interface ViewSize {
  readonly shown: boolean;
  readonly size: Size;
  show(size: Size): void;
  hide(): void;
  /** The page or its screen is another one. */
  renew(): void;
  /** Has the page show all that it holds while `take` makes a picture of it. */
  photograph<T>(take: () => Promise<T>): Promise<T>;
}

export function viewSize({ running, holdInput }: ViewSizeOptions): ViewSize {
  let shown = false;
  /** A new record each time: it tells that there is something to do. */
  let size: Size = { width: 0, height: 0 };
  let fitting = false;
  let fitted: Promise<void> | undefined;
  let photographed: Promise<unknown> | undefined;

  function fit(next: Size): void {
    size = { width: next.width, height: next.height };
    if (!fitting) fitted = fitAll();
  }

  /** One size at a time: the next is asked for when a picture of the last has come. */
  async function fitAll(): Promise<void> {
    fitting = true;
    let done: Size | undefined;
    while (shown && running() && done !== size) {
      await photographed;
      const to = running();
      if (!to) break;
      done = size;
      const placed = await to.screen.place(to.page, size).then(
        () => true,
        () => false,
      );
      let timer: NodeJS.Timeout | undefined;
      const late = new Promise<void>((resolve) => {
        timer = setTimeout(resolve, SIZE_MS);
      });
      if (shown) await Promise.race([to.pictures.start(size), late]);
      clearTimeout(timer);
      if (!placed) done = undefined;
    }
    fitting = false;
  }

  async function restore({ page: { session }, scripts }: Drawn): Promise<void> {
    // After a picture of the whole page the browser leaves out its scroll bars until it has another size.
    const other = { width: size.width, height: size.height + 1, deviceScaleFactor: 0, mobile: false };
    await session.send('Emulation.setDeviceMetricsOverride', other);
    await session.send('Emulation.clearDeviceMetricsOverride');
    await scripts.run(WHOLE_PAGE, 'globalThis.varnokScrollBack?.()');
  }

  return {
    get shown() {
      return shown;
    },
    get size() {
      return size;
    },
    show(next) {
      if (shown && next.width === size.width && next.height === size.height) return;
      shown = true;
      fit(next);
    },
    hide() {
      shown = false;
      running()?.pictures.stop();
    },
    renew: () => fit(size),
    async photograph(take) {
      while (fitting || photographed) await (photographed ?? fitted);
      const to = running();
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
          fit(size);
        });
      holdInput(photographed);
      await photographed;
      return await taken;
    },
  };
}
