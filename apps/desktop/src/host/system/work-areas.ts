import type { Rect } from '../application-host';
import type { Session } from '../chromium/devtools-pipe';

/** What each display leaves to windows. */
export async function workAreas(page: Session): Promise<Rect[]> {
  const { screenInfos } = await page.send('Emulation.getScreenInfos');
  return screenInfos.map(({ availLeft, availTop, availWidth, availHeight }) => ({
    x: availLeft,
    y: availTop,
    width: availWidth,
    height: availHeight,
  }));
}
