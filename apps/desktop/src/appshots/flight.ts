import type { Display, Overlay, Rect, WindowsOnly } from '../host/application-host';
import { overlayPage } from '../overlay-page';
import type { FlightPage } from './flight-page';
import flightScript from './flight-page.ts?script';

const STYLE = `
  .flash { position: absolute; border-radius: 8px; background: #fff; opacity: 0; }
  .flight { position: absolute; top: 0; left: 0; box-sizing: border-box; overflow: hidden; visibility: hidden; background: #fff;
    box-shadow: 0 0 0 1px rgb(255 255 255 / 60%), 0 0 0 2px rgb(0 0 0 / 12%), 0 18px 50px rgb(0 0 0 / 35%); will-change: translate, width, height; }
  .flight canvas { width: 100%; height: 100%; object-fit: cover; object-position: top; }`;

const FLASH_MS = 380;
/** Time for all displays to hear of it, so that they begin together. */
const FLASH_LEAD_MS = 30;
const FLIGHT_LEAD_MS = 40;
const HIDE_MS = 180;
/** Nobody would see where it comes from. */
const SMALLEST = 8;

type Windows = Pick<
  WindowsOnly,
  'reducedMotion' | 'displays' | 'openOverlay' | 'onDisplayRemoved' | 'onDisplayChanged'
>;

/** Ties a picture of another application's window to the place where it lands. Places are pixels of the desktop. */
export interface AppshotFlight {
  /** Makes the windows ahead of the flash. */
  prepare(): void;
  flash(rect: Rect): Promise<void>;
  fly(from: Rect, to: Rect, image: Uint8Array): Promise<void>;
  close(): void;
}

export function createAppshotFlight(windows: Windows): AppshotFlight {
  const overlays = new Map<number, { overlay: Overlay; display: Display }>();
  let busy = 0;
  let lastFlight = 0;

  function close(): void {
    for (const { overlay } of overlays.values()) overlay.close();
    overlays.clear();
  }
  windows.onDisplayRemoved(close);
  windows.onDisplayChanged(({ id }) => {
    overlays.get(id)?.overlay.close();
    overlays.delete(id);
  });

  function overlayOn(display: Display): { overlay: Overlay; display: Display } {
    const known = overlays.get(display.id);
    if (known && !known.overlay.destroyed && sameArea(known.display.bounds, display.bounds)) return known;
    known?.overlay.close();
    const overlay = windows.openOverlay({
      title: 'Varnok appshot',
      html: overlayPage(STYLE, flightScript),
      bounds: display.bounds,
      hiddenFromCapture: false,
    });
    const made = { overlay, display };
    overlays.set(display.id, made);
    return made;
  }

  /** Runs an animation on all displays that the area touches, at one time. */
  async function animate(
    area: Rect,
    lead: number,
    rest: number,
    expression: (moment: { origin: Rect; start: number }) => string,
    ready?: (overlay: Overlay) => Promise<unknown>,
  ): Promise<void> {
    const touched = windows
      .displays()
      .filter(({ bounds }) => overlap(bounds, area))
      .map(overlayOn);
    busy += 1;
    try {
      if (ready) await Promise.allSettled(touched.map(({ overlay }) => ready(overlay)));
      for (const { overlay, display } of touched) {
        if (overlay.destroyed) continue;
        overlay.setBounds(display.bounds);
        overlay.show();
      }
      const start = Date.now() + lead;
      await Promise.allSettled(
        touched.map(({ overlay, display }) => overlay.run(expression({ origin: display.bounds, start }))),
      );
    } finally {
      busy -= 1;
      setTimeout(hideAll, rest);
    }
  }
  function hideAll(): void {
    if (busy > 0) return;
    for (const { overlay } of overlays.values()) if (!overlay.destroyed) overlay.hide();
  }

  const call = <K extends keyof FlightPage>(name: K, ...values: Parameters<FlightPage[K]>) =>
    `${name}(${values.map((value) => JSON.stringify(value)).join()})`;
  const isSeen = ({ width, height }: Rect) => !windows.reducedMotion && width >= SMALLEST && height >= SMALLEST;

  return {
    prepare() {
      if (!windows.reducedMotion) windows.displays().forEach(overlayOn);
    },
    async flash(rect) {
      if (!isSeen(rect)) return;
      await animate(rect, FLASH_LEAD_MS, 0, (moment) => call('flash', { ...moment, rect, duration: FLASH_MS }));
    },
    async fly(from, to, image) {
      if (!isSeen(from)) return;
      const flight = ++lastFlight;
      const picture = Buffer.from(image).toString('base64');
      const duration = flightMs(from, to);
      await animate(
        union(from, to),
        FLIGHT_LEAD_MS,
        HIDE_MS,
        (moment) => call('fly', { ...moment, flight, from, to, duration }),
        (overlay) => overlay.run(call('prepare', flight, picture)),
      );
    },
    close,
  };
}

/** Far ones take longer, within limits. */
export function flightMs(from: Rect, to: Rect): number {
  const across = from.x + from.width / 2 - to.x - to.width / 2;
  const down = from.y + from.height / 2 - to.y - to.height / 2;
  return Math.round(Math.min(1050, Math.max(620, 520 + 0.35 * Math.hypot(across, down))));
}

const sameArea = (a: Rect, b: Rect) => a.x === b.x && a.y === b.y && a.width === b.width && a.height === b.height;
const overlap = (a: Rect, b: Rect) =>
  a.x < b.x + b.width && b.x < a.x + a.width && a.y < b.y + b.height && b.y < a.y + a.height;

function union(a: Rect, b: Rect): Rect {
  const [x, y] = [Math.min(a.x, b.x), Math.min(a.y, b.y)];
  const right = Math.max(a.x + a.width, b.x + b.width);
  const bottom = Math.max(a.y + a.height, b.y + b.height);
  return { x, y, width: right - x, height: bottom - y };
}
