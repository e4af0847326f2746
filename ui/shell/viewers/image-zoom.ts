import { clampNumber } from '@varnok/desktop/shared/values';
import { type Offset, wheelDistance, wheelZoom, type ZoomedPlace, zoomAbout } from '../lib/zoom';

/** Offsets in pixels of the picture's centre from the middle of its viewport. */
export interface ImageViewState extends ZoomedPlace {
  /** The whole picture, also when the viewport changes its size. */
  fit: boolean;
}

export interface Size {
  width: number;
  height: number;
}

/** The picture in its own pixels, and the room for it. */
export interface ImageFrame {
  natural: Size;
  viewport: Size;
}

export const ZOOM_LIMITS = { least: 0.05, most: 8 };
export const ZOOM_STEP = 1.25;
const MARGINS = 32;
const KEY_MOVE = 40;
const WHEEL = { factor: 0.002, most: 200 };

export const START_VIEW: ImageViewState = { zoom: 1, x: 0, y: 0, fit: true };

/** The whole picture, never larger than it is. */
export function fitImage({ natural, viewport }: ImageFrame): ImageViewState {
  const share = (room: number, length: number) => Math.max(1, room - MARGINS) / length;
  const zoom = Math.min(1, share(viewport.width, natural.width), share(viewport.height, natural.height));
  return { zoom, x: 0, y: 0, fit: true };
}

/** Keeps some of the picture in sight. */
export function clampImage(view: ImageViewState, { natural, viewport }: ImageFrame): ImageViewState {
  const limit = (length: number, room: number) => Math.max(length * view.zoom, room) / 2;
  const [across, down] = [limit(natural.width, viewport.width), limit(natural.height, viewport.height)];
  return { ...view, x: clampNumber(view.x, -across, across), y: clampNumber(view.y, -down, down) };
}

/** Zooms about a point, given from the middle of the viewport. */
export function zoomImage(view: ImageViewState, frame: ImageFrame, zoom: number, point: Offset = { x: 0, y: 0 }) {
  return clampImage({ ...zoomAbout(view, zoom, point, ZOOM_LIMITS), fit: false }, frame);
}

export function moveImage(view: ImageViewState, frame: ImageFrame, { x, y }: Offset): ImageViewState {
  return clampImage({ ...view, x: view.x + x, y: view.y + y, fit: false }, frame);
}

export function turnWheel(
  view: ImageViewState,
  frame: ImageFrame,
  event: Pick<WheelEvent, 'deltaY' | 'deltaMode'>,
  point: Offset,
): ImageViewState {
  const distance = wheelDistance(event, frame.viewport.height);
  return zoomImage(view, frame, wheelZoom(view.zoom, distance, WHEEL), point);
}

const MOVES: Readonly<Record<string, Offset>> = {
  ArrowLeft: { x: KEY_MOVE, y: 0 },
  ArrowRight: { x: -KEY_MOVE, y: 0 },
  ArrowUp: { x: 0, y: KEY_MOVE },
  ArrowDown: { x: 0, y: -KEY_MOVE },
};

/** What a key does to the view; nothing for all others. */
export function pressImageKey(view: ImageViewState, frame: ImageFrame, key: string): ImageViewState | undefined {
  const move = MOVES[key];
  if (move) return moveImage(view, frame, move);
  if (key === '+' || key === '=') return zoomImage(view, frame, view.zoom * ZOOM_STEP);
  if (key === '-') return zoomImage(view, frame, view.zoom / ZOOM_STEP);
  return key === '0' ? fitImage(frame) : undefined;
}
