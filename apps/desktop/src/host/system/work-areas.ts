import type { Rect } from '../application-host';
import type { Session } from '../chromium/devtools-pipe';

/** The page's own words for the display that it is on. */
const OWN_DISPLAY = `({ x: screen.availLeft, y: screen.availTop, width: screen.availWidth, height: screen.availHeight })`;

/** What each display leaves to windows; older browsers know only that of the window. */
export async function workAreas(page: Session): Promise<Rect[]> {
  try {
    const { screenInfos } = await page.send('Emulation.getScreenInfos');
    return screenInfos.map(({ availLeft, availTop, availWidth, availHeight }) => ({
      x: availLeft,
      y: availTop,
      width: availWidth,
      height: availHeight,
    }));
  } catch {
    const { result } = await page.send('Runtime.evaluate', { expression: OWN_DISPLAY, returnByValue: true });
    return [result.value];
  }
}
