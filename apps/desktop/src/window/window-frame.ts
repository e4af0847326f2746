import type { Frame } from '../host/application-host';

/** Height of the title bar over the splash and the sign-in page. */
export const INTRO_TITLE_BAR = 56;
/** Its height over the products and settings. */
export const INTERFACE_TITLE_BAR = 40;

/** Colours around the page: black during the intro, then those of the interface. */
export function windowFrame(titleBarHeight: number, dark: boolean): Frame {
  if (titleBarHeight === INTRO_TITLE_BAR) return { background: '#000000', symbols: '#ebebeb', titleBarHeight };
  return dark
    ? { background: '#1b1b1b', symbols: '#ebebeb', titleBarHeight }
    : { background: '#fafafa', symbols: '#252525', titleBarHeight };
}
