/*
 * Keeps at most one overlay window, on the display that holds the area being worked on, and paints
 * words and a pointer into it. `show` reuses the overlay or replaces it when the display changes,
 * sends the state to the page's `paint` as JSON, and makes the window visible only after that.
 * `clear` closes it, and may be called while a `show` is still waiting.
 */
import { readFileSync } from 'node:fs';
import type { Overlay, Rect, WindowsOnly } from '../host/application-host';
import { overlayPage } from '../overlay-page';
import type { IndicatorState } from './indicator-page';
import indicatorScript from './indicator-page.ts?script';

/**
 * The border turns by animating `--turn`, which can move smoothly only because it is registered as
 * an angle. From 23deg to 383deg is exactly one turn of 360, so the loop has no jump. The page
 * script sets `data-paused` and `data-shown` and looks up `text` and `pointer`, so these names
 * must agree with it.
 */
const STYLE = `
  @property --turn { syntax: '<angle>'; inherits: false; initial-value: 23deg; }
  @keyframes turn { to { --turn: 383deg; } }
  #frame { position: absolute; inset: 0; transition: opacity 340ms; }
  #frame::before { position: absolute; inset: 0; border: 2px solid transparent; border-radius: 10px; content: '';
    background: conic-gradient(from var(--turn), #fff, #8f8f8f 18%, #f2f2f2 34%, #777 52%, #fff 68%, #9a9a9a 84%, #fff) border-box;
    mask: linear-gradient(#000 0 0) padding-box exclude, linear-gradient(#000 0 0); animation: turn 19s linear infinite; }
  #frame::after { position: absolute; inset: 0; border-radius: 10px; content: '';
    box-shadow: inset 0 0 0 3px rgb(0 0 0 / 18%), inset 0 0 22px rgb(255 255 255 / 42%); }
  [data-paused] #frame { opacity: 0; }
  [data-paused] #frame::before { animation: none; }
  #pill { position: absolute; top: 12px; left: 50%; display: flex; align-items: center; gap: 8px; box-sizing: border-box;
    max-width: calc(100% - 40px); margin: 0; padding: 6px 14px 6px 11px; border-radius: 15px; background: #1b1b1b; color: #ebebeb;
    box-shadow: 0 0 0 1px rgb(255 255 255 / 18%), 0 4px 16px rgb(0 0 0 / 30%); font: 500 12px/18px system-ui, sans-serif; translate: -50%; }
  #pill img { flex: none; width: 14px; height: 14px; }
  #text { overflow: hidden; text-overflow: ellipsis; white-space: nowrap; }
  #pointer { position: absolute; top: 0; left: 0; width: 22px; height: 22px; margin: -1px 0 0 -1px; opacity: 0;
    filter: drop-shadow(0 2px 3px rgb(0 0 0 / 35%)); transition: opacity 160ms; }
  #pointer[data-shown] { opacity: 1; }
  @media (prefers-reduced-motion: reduce) {
    #frame, #pointer { transition: none; }
    #frame::before { animation: none; }
  }`;
/**
 * The tip is drawn at 1.2, 1.2; the margin of -1px in the styles brings it almost exactly onto the
 * point.
 */
const POINTER = `<svg id="pointer" viewBox="0 0 22 22"><path fill="#fff" stroke="#000" stroke-width="1.5" stroke-linejoin="round"
  d="M1.2 1.2 18.5 10.6 10.7 12.5 6.8 19.5z"/></svg>`;

export interface IndicatorOptions {
  windows: Pick<WindowsOnly, 'toDip' | 'displayFor' | 'openOverlay'>;
  /** The brand mark, white, as SVG; without it the pill has only words. */
  mark: string;
}
/** Shows over the desktop that Computer is at work, and where. */
export interface Indicator {
  /** Places are screen pixels. Completes when the pointer is at the point. */
  show(area: Rect, text: string, paused: boolean, point?: { x: number; y: number }): Promise<void>;
  clear(): void;
}

export function createIndicator({ windows, mark }: IndicatorOptions): Indicator {
  let current: { overlay: Overlay; display: number } | undefined;
  function clear(): void {
    current?.overlay.close();
    current = undefined;
  }
  return {
    async show(area, text, paused, point) {
      const display = windows.displayFor(windows.toDip(area));
      // Without an overlay the left side is undefined and differs from the display's id, so
      // `current` is set wherever `destroyed` is read.
      if (current?.display !== display.id || current.overlay.destroyed) {
        clear();
        const overlay = windows.openOverlay({
          title: 'Varnok Computer indicator',
          html: indicatorHtml(mark),
          bounds: display.bounds,
          hiddenFromCapture: true,
        });
        current = { overlay, display: display.id };
      }
      // Painting lasts as long as the glide, and a `clear` or another `show` may replace `current`
      // meanwhile. This copy lets the check after it notice that.
      const shown = current;
      const { overlay } = shown;
      // Needed for a reused overlay too: a display can keep its id while its size or place
      // changes.
      overlay.setBounds(display.bounds);
      const state: IndicatorState = { text, paused, point: point && relative(point) };
      // As JSON the words are a quoted literal, so quotes in them can't break the call. A missing
      // point is left out.
      await overlay.run(`paint(${JSON.stringify(state)})`);
      // An overlay that was closed or replaced during the wait must not be shown any more.
      if (current === shown && !overlay.destroyed && !overlay.visible) overlay.show();

      function relative({ x, y }: { x: number; y: number }) {
        // The conversion takes a rectangle, so the point goes in without a size. Taking off the
        // display's origin gives page pixels: 1580 on a display that begins at 1280 becomes 300.
        const dip = windows.toDip({ x, y, width: 0, height: 0 });
        return { x: dip.x - display.bounds.x, y: dip.y - display.bounds.y };
      }
    },
    clear,
  };
}

function indicatorHtml(mark: string): string {
  return overlayPage(
    STYLE,
    indicatorScript,
    `<div id="frame"></div><p id="pill">${brandMark(mark)}<span id="text"></span></p>${POINTER}`,
  );
}

function brandMark(file: string): string {
  // A mark that can't be read costs only the image, not the indicator.
  try {
    return `<img alt="" src="data:image/svg+xml;base64,${readFileSync(file, 'base64')}">`;
  } catch {
    return '';
  }
}
