import discoverFonts from './in-page/discover-fonts.ts?script';
import renderedMetrics from './in-page/rendered-metrics.ts?script';

/** Evaluated in a page with a rendered frame; its value is the list of families that the frame uses. */
export const DOM_DISCOVER_FONTS_SCRIPT: string = discoverFonts;

/** Evaluated in a page with rendered items; its value is a list with the `RenderedMetrics` of each. */
export const DOM_CAPTURE_AUDIT_SCRIPT: string = renderedMetrics;
