import awaitDrawn from './in-page/await-drawn.ts?script';
import discoverFonts from './in-page/discover-fonts.ts?script';
import extractLayers from './in-page/extract-layers.ts?script';
import measureCapture from './in-page/measure-capture.ts?script';
import placeSections from './in-page/place-sections.ts?script';
import putFonts from './in-page/put-fonts.ts?script';
import renderedMetrics from './in-page/rendered-metrics.ts?script';
import rootBoxes from './in-page/root-boxes.ts?script';

/** Evaluated in a page with a rendered frame; its value is the list of families that the frame uses. */
export const DOM_DISCOVER_FONTS_SCRIPT: string = discoverFonts;

/** Evaluated in a page with placed sections; its value is a list with the `ExtractedSection` of each. */
export const DOM_EXTRACT_LAYERS_SCRIPT: string = extractLayers;

/** Evaluated in a page with rendered items; its value is a list with the `RenderedMetrics` of each. */
export const DOM_CAPTURE_AUDIT_SCRIPT: string = renderedMetrics;

/** Its value, a promise, is there once everything is drawn. */
export const DOM_AWAIT_DRAWN_SCRIPT: string = awaitDrawn;

/** Its value are the `RootBoxes`. */
export const DOM_ROOT_BOXES_SCRIPT: string = rootBoxes;

type PageFunction<F extends (...values: never[]) => unknown> = (...values: Parameters<F>) => string;

/** Expressions that call a script's function with these values. */
export const placeSectionsCall: PageFunction<typeof import('./in-page/place-sections').default> = callOf(placeSections);
export const putFontsCall: PageFunction<typeof import('./in-page/put-fonts').default> = callOf(putFonts);
export const measureCaptureCall: PageFunction<typeof import('./in-page/measure-capture').default> =
  callOf(measureCapture);

function callOf(script: string): (...values: unknown[]) => string {
  const expression = script.trim().replace(/;$/, '');
  return (...values) => `(${expression})(${values.map((value) => JSON.stringify(value)).join(', ')})`;
}
