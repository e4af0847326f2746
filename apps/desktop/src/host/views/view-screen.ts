import type { Size } from '../application-host';
import type { DevToolsPipe } from '../chromium/devtools-pipe';
import type { FirstPage } from '../chromium/page-guards';

/** The screen on which the window lies, in CSS pixels, and how many real ones each of these has. */
export interface ScreenShape extends Size {
  factor: number;
}

/** Beside the screen that the browser begins with, where render pages stay. */
const LEFT = 20_000;

/**
 * The tabs' own screen. A page that is told another scale factor is drawn blurred; one whose
 * screen has that factor is as sharp as the interface.
 */
export interface ViewScreen {
  /** The factor that pages on it have: 1 where the browser can't add screens. */
  readonly factor: number;
  change(shape: ScreenShape): Promise<void>;
  /** Gives the page's window a place there and this size. */
  place(page: FirstPage, size: Size): Promise<void>;
}

export async function viewScreen(devTools: DevToolsPipe, first: ScreenShape): Promise<ViewScreen> {
  const { browser } = devTools;
  let shape = first;
  const real = ({ width, height, factor }: ScreenShape) => ({
    width: Math.round(width * factor),
    height: Math.round(height * factor),
    devicePixelRatio: factor,
  });
  const added = await browser
    .send('Emulation.addScreen', { left: LEFT, top: 0, ...real(shape) })
    .catch(() => undefined);
  const screenId = added?.screenInfo.id;
  return {
    get factor() {
      return screenId ? shape.factor : 1;
    },
    async change(next) {
      shape = next;
      if (screenId) await browser.send('Emulation.updateScreen', { screenId, ...real(shape) });
    },
    async place({ session, targetId }, { width, height }) {
      if (!screenId) {
        const override = { width, height, deviceScaleFactor: 0, mobile: false };
        await session.send('Emulation.setDeviceMetricsOverride', override);
        return;
      }
      const { windowId, bounds } = await browser.send('Browser.getWindowForTarget', { targetId });
      if (bounds.left !== LEFT)
        await browser.send('Browser.setWindowBounds', { windowId, bounds: { left: LEFT, top: 0 } });
      await browser.send('Browser.setContentsSize', { windowId, width, height });
    },
  };
}
