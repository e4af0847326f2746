import discoverFonts from './in-page/discover-fonts.ts?script';

/** Evaluated in a page with a rendered frame; its value is the list of families that the frame uses. */
export const DOM_DISCOVER_FONTS_SCRIPT: string = discoverFonts;
