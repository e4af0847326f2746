import { clampNumber } from '@varnok/desktop/shared/values';
import { type Offset, zoomAbout } from '@varnok/shell/lib/zoom';
import type { ImageSize } from './marks-record';

/** How the picture stands on the stage. */
export interface LightboxView {
  /** Screen pixels for one of the picture's; without it the picture fits. */
  zoom?: number;
  /** Screen pixels from where the picture's centre rests. */
  x: number;
  y: number;
}

/** What zooming and panning depend on. */
export interface LightboxFrame {
  /** Of the picture, in its own pixels; absent until it is loaded. */
  natural: ImageSize | undefined;
  /** Room on the stage between its margins. */
  viewport: ImageSize;
}

export const DEFAULT_LIGHTBOX_VIEW: LightboxView = { x: 0, y: 0 };
const LIGHTBOX_ZOOM_STEPS = [0.1, 0.25, 0.5, 0.75, 1, 1.25, 1.5, 2, 3, 4];
const LEAST_ZOOM = 0.1;
const MOST_ZOOM = 4;
/** A zoom within this distance counts as the same. */
const NEAR = 0.001;

const MARGIN = { side: 72, top: 8, bottom: 76 };
/** The picture rests this much above the middle of the stage. */
export const REST_ABOVE_CENTRE = (MARGIN.bottom - MARGIN.top) / 2;

export function viewportOf(stage: ImageSize): ImageSize {
  return {
    width: Math.max(0, stage.width - 2 * MARGIN.side),
    height: Math.max(0, stage.height - MARGIN.top - MARGIN.bottom),
  };
}

export function stageOf(viewport: ImageSize): ImageSize {
  return { width: viewport.width + 2 * MARGIN.side, height: viewport.height + MARGIN.top + MARGIN.bottom };
}

/** The whole picture, never larger than it is. */
export function fitZoom({ natural, viewport }: LightboxFrame): number {
  if (!natural) return 1;
  return clampNumber(Math.min(viewport.width / natural.width, viewport.height / natural.height), 0.01, 1);
}

export function zoomOf(view: LightboxView, frame: LightboxFrame): number {
  return view.zoom ?? fitZoom(frame);
}

function leastZoom(frame: LightboxFrame): number {
  return Math.min(fitZoom(frame), LEAST_ZOOM);
}

function displayedSize({ natural }: LightboxFrame, zoom: number): ImageSize {
  const { width = 0, height = 0 } = natural ?? {};
  return { width: Math.max(1, Math.round(width * zoom)), height: Math.max(1, Math.round(height * zoom)) };
}

/** How far a picture may be moved along one axis. */
export function panLimit(content: number, viewport: number): number {
  if (content <= 0 || viewport <= 0) return 0;
  const free = (viewport - content) / 2;
  const margin = Math.min(0.2 * viewport, 0.25 * content);
  return Math.max(-free, Math.max(0, free) + margin);
}

/** Where the picture stands on the stage, in whole pixels so that it stays sharp. */
export function pictureBox(view: LightboxView, frame: LightboxFrame): Offset & ImageSize {
  const size = displayedSize(frame, zoomOf(view, frame));
  const { viewport } = frame;
  return {
    ...size,
    x: Math.round(MARGIN.side + (viewport.width - size.width) / 2 + view.x),
    y: Math.round(MARGIN.top + (viewport.height - size.height) / 2 + view.y),
  };
}

/** The view with offsets that keep the picture in sight. */
export function clampView(view: LightboxView, frame: LightboxFrame): LightboxView {
  const { width, height } = displayedSize(frame, zoomOf(view, frame));
  const across = panLimit(width, frame.viewport.width);
  const down = panLimit(height, frame.viewport.height);
  const x = clampNumber(view.x, -across, across);
  const y = clampNumber(view.y, -down, down);
  return x === view.x && y === view.y ? view : { ...view, x, y };
}

/** Zooms about a point, given from where the picture's centre rests. */
export function zoomTo(
  view: LightboxView,
  frame: LightboxFrame,
  wanted: number,
  anchor: Offset = { x: 0, y: 0 },
): LightboxView {
  const { natural, viewport } = frame;
  if (!natural) return view;
  const from = zoomOf(view, frame);
  const limits = { least: leastZoom(frame), most: MOST_ZOOM };
  const near = zoomAbout({ zoom: from, x: view.x, y: view.y }, wanted, anchor, limits);
  const to = near.zoom;
  if (to === from) return view;
  const fit = fitZoom(frame);
  if (to <= fit) return { zoom: to, x: 0, y: 0 };

  const isOnPicture =
    Math.abs(anchor.x - view.x) <= (natural.width * from) / 2 &&
    Math.abs(anchor.y - view.y) <= (natural.height * from) / 2;
  // On the way out it glides back to the centre.
  const back = (offset: number) => (offset * (to - fit)) / (from - fit);
  const moved = to < from ? { x: back(view.x), y: back(view.y) } : isOnPicture ? near : view;
  const across = Math.abs(Math.round(natural.width * to) - viewport.width) / 2;
  const down = Math.abs(Math.round(natural.height * to) - viewport.height) / 2;
  return {
    zoom: to,
    x: clampNumber(moved.x, -across, across),
    y: clampNumber(moved.y, -down, down),
  };
}

/** The next step of the zoom buttons, if there is one. */
export function nextZoomStep(view: LightboxView, frame: LightboxFrame, direction: 1 | -1): number | undefined {
  const zoom = zoomOf(view, frame);
  const steps = [...LIGHTBOX_ZOOM_STEPS, fitZoom(frame)].sort((a, b) => a - b);
  return direction > 0 ? steps.find((step) => step > zoom + NEAR) : steps.findLast((step) => step < zoom - NEAR);
}

export function canZoom(view: LightboxView, frame: LightboxFrame, direction: 1 | -1): boolean {
  const zoom = zoomOf(view, frame);
  return direction > 0 ? zoom < MOST_ZOOM - NEAR : zoom > leastZoom(frame) + NEAR;
}

/** Under which name a picture is saved. */
export function downloadFileName(name: string, mime = 'image/png'): string {
  if (/\.[a-z\d]+$/i.test(name)) return name;
  const extension = mime.split('/')[1]?.replace('jpeg', 'jpg') ?? 'png';
  return `${name.replace(/[^\p{L}\p{N} ._-]+/gu, ' ').trim() || 'image'}.${extension}`;
}
