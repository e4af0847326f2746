import type { Frame } from '../host/application-host';
import type { DesktopSettings } from '../settings/settings-file';

/** Height of the title bar over the splash and the sign-in page. */
export const INTRO_TITLE_BAR = 56;
/** Its height over the products and settings. */
export const INTERFACE_TITLE_BAR = 40;

const GROUND = { light: '#fafafa', dark: '#1b1b1b' };

/** Colours around the page: black where somebody signs in, else those of the interface. */
export function windowFrame(titleBarHeight: number, dark: boolean, signedIn: boolean): Frame {
  if (titleBarHeight === INTRO_TITLE_BAR && !signedIn)
    return { background: '#000000', symbols: '#ebebeb', titleBarHeight };
  return dark
    ? { background: GROUND.dark, symbols: '#ebebeb', titleBarHeight }
    : { background: GROUND.light, symbols: '#252525', titleBarHeight };
}

/** The same before there is a page that could tell whether the system is dark, as a colour of CSS. */
export function startGround({ theme, signedIn }: Pick<DesktopSettings, 'theme' | 'signedIn'>): string {
  if (!signedIn) return 'black';
  return theme === 'system' ? `light-dark(${GROUND.light}, ${GROUND.dark})` : GROUND[theme];
}
