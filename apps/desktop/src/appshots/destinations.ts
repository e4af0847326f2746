import type { Desktop, MainWindow, Rect, WindowsOnly } from '../host/application-host';
import type { Appshot } from '../shared/desktop-records';
import type { Preferences } from '../shared/preferences';
import { isRecord } from '../shared/values';
import type { CaptureReport } from './appshots';
import type { AppshotFlight } from './flight';

/** The page lays out the card within a moment; one that never does keeps no picture here. */
const KEPT_MS = 60_000;
/** Of a picture that is seen for a second, in motion. */
const LONGEST_SIDE = 1600;
const JPEG_QUALITY = 85;

export interface DestinationsOptions {
  windows: Pick<WindowsOnly, 'toDip'>;
  flight: Pick<AppshotFlight, 'fly'>;
  toJpeg: Desktop['toJpeg'];
  window: () => Pick<MainWindow, 'contentBounds'> | undefined;
  preferences: () => Preferences['appshots'];
  openCode: () => void;
  send: (capture: Appshot | { error: string }) => void;
}
/** Brings what was captured into the conversation, and its picture to the card there. */
export interface AppshotDestinations {
  captured(report: CaptureReport): void;
  /** The card of this flight lies here in the page; without a place the picture stays where it is. */
  land(flight: unknown, card: unknown): Promise<void>;
}

export function appshotDestinations(options: DestinationsOptions): AppshotDestinations {
  const { windows, flight, toJpeg, window, preferences, openCode, send } = options;
  const flights = new Map<unknown, { from: Rect; picture: Promise<Uint8Array> }>();
  let lastFlight = 0;
  return {
    captured(report) {
      const owner = window();
      if (!owner) return;
      if (!report.current) openCode();
      if ('error' in report) return send({ error: report.error });
      const { appshot, current } = report;
      const { sound, destination } = preferences();
      if (current) return send({ ...appshot, sound, destination: 'current' });
      const { x, y, width, height, image } = appshot;
      const from = windows.toDip({ x, y, width, height });
      const id = ++lastFlight;
      // Made small while the page lays out the card: all displays get it, and have it ready at once.
      const longest = Math.min(LONGEST_SIDE, Math.max(width, height, 1));
      const picture = toJpeg(Buffer.from(image, 'base64'), Math.round(longest), JPEG_QUALITY);
      picture.catch(() => undefined);
      flights.set(id, { from, picture });
      setTimeout(() => flights.delete(id), KEPT_MS).unref();
      const { contentBounds: content } = owner;
      send({
        ...appshot,
        from: { ...from, x: from.x - content.x, y: from.y - content.y },
        flight: id,
        sound,
        destination,
      });
    },
    async land(id, card) {
      const waiting = flights.get(id);
      flights.delete(id);
      const content = window()?.contentBounds;
      const { x, y, width, height } = isRecord(card) ? card : {};
      const place = [x, y, width, height].map(Number);
      if (!waiting || !content || !isRecord(card) || !place.every(Number.isFinite)) return;
      const [left = 0, top = 0, wide = 0, high = 0] = place;
      const to = { x: left + content.x, y: top + content.y, width: wide, height: high };
      await flight.fly(waiting.from, to, await waiting.picture);
    },
  };
}
