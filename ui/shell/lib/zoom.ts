import { clampNumber } from '@varnok/desktop/shared/values';

export interface Offset {
  x: number;
  y: number;
}

/** How large something is drawn, and where. */
export interface ZoomedPlace extends Offset {
  zoom: number;
}

const LINE = 16;

/** Vertical distance of a turn of the wheel, in pixels. Some devices tell it in pages, which are `page` pixels high. */
export function wheelDistance({ deltaY, deltaMode }: Pick<WheelEvent, 'deltaY' | 'deltaMode'>, page: number): number {
  return deltaY * ([1, LINE, page][deltaMode] ?? 1);
}

interface WheelZoomOptions {
  /** How much a pixel changes the zoom; about 0.002. */
  factor: number;
  /** One event counts for no more pixels than this. */
  most?: number;
}

/** The zoom after a turn of the wheel. The same distance back leads to the same zoom again. */
export function wheelZoom(zoom: number, distance: number, { factor, most = Infinity }: WheelZoomOptions): number {
  return zoom * Math.exp(-clampNumber(distance, -most, most) * factor);
}

/** Zooms so that what lies under a point stays there. Point and place are measured from the same origin. */
export function zoomAbout(
  { zoom, x, y }: ZoomedPlace,
  wanted: number,
  point: Offset,
  { least, most }: { least: number; most: number },
): ZoomedPlace {
  const to = clampNumber(wanted, least, most);
  const moved = (offset: number, about: number) => about + ((offset - about) * to) / zoom;
  return { zoom: to, x: moved(x, point.x), y: moved(y, point.y) };
}
