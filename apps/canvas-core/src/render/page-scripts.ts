import awaitDrawn from './in-page/await-drawn.ts?script';
import compilePage from './in-page/compile-page.ts?script';
import discoverFonts from './in-page/discover-fonts.ts?script';
import measureCapture from './in-page/measure-capture.ts?script';
import putFonts from './in-page/put-fonts.ts?script';
import renderedMetrics from './in-page/rendered-metrics.ts?script';
import rootBoxes from './in-page/root-boxes.ts?script';
import unknownCss from './in-page/unknown-css.ts?script';

/** Evaluated in a page with rendered items; its value is a list with the `RenderedMetrics` of each. */
export const DOM_CAPTURE_AUDIT_SCRIPT: string = renderedMetrics;

type PageFunction<F extends (...values: never[]) => unknown> = (...values: Parameters<F>) => string;

/** Each gives the expression that calls a script's function with these values. */
export const compilePageCall: PageFunction<typeof import('./in-page/compile-page').default> = callOf(compilePage);
export const putFontsCall: PageFunction<typeof import('./in-page/put-fonts').default> = callOf(putFonts);
export const awaitDrawnCall: PageFunction<typeof import('./in-page/await-drawn').default> = callOf(awaitDrawn);
export const rootBoxesCall: PageFunction<typeof import('./in-page/root-boxes').default> = callOf(rootBoxes);
export const measureCaptureCall: PageFunction<typeof import('./in-page/measure-capture').default> =
  callOf(measureCapture);
export const unknownCssCall: PageFunction<typeof import('./in-page/unknown-css').default> = callOf(unknownCss);

/** Evaluated in a page with a rendered frame; its value is the list of families that the frame uses. */
export const DOM_DISCOVER_FONTS_SCRIPT: string = callOf(discoverFonts)();

function callOf(script: string): (...values: unknown[]) => string {
  const expression = script.trim().replace(/;$/, '');
  return (...values) => `(${expression})(${values.map((value) => JSON.stringify(value)).join(', ')})`;
}
