import { clampNumber } from '@varnok/desktop/shared/values';
import { zoomAbout } from '@varnok/shell/lib/zoom';
import { NODE_WIDTH, type Point, VIDEO_HEIGHT, worldHalfHeight, worldHalfWidth } from '../graph/graph-records';
import type { Size } from './bubble-shape';
import type { CreateView } from './scene';

const LEAST = 0.25;
const MOST = 2.5;
export const isZoom = (scale: number) => scale >= LEAST && scale <= MOST;
/** Pixels between what is to be seen and the stage's edge. */
const EDGE = 4;
/** Below there are the zoom buttons. */
const LOWER_EDGE = 48;
/** Pixels that may show beyond the world's edge. */
const BEYOND = 32;

/** The view, moved so that the world covers the stage. */
export function clampStageView(view: CreateView, { width, height }: Size): CreateView {
  const clampAxis = (value: number, size: number, half: number) => {
    const edge = half * view.scale;
    const low = size - edge - BEYOND;
    const high = edge + BEYOND;
    if (size === 0) return value;
    return low > high ? size / 2 : clampNumber(value, low, high);
  };
  const x = clampAxis(view.x, width, worldHalfWidth);
  const y = clampAxis(view.y, height, worldHalfHeight);
  return x === view.x && y === view.y ? view : { ...view, x, y };
}

/** The view on whole pixels of the screen, or words and icons would be soft. A zoom under way would slide off the pointer. */
export function restingView(view: CreateView): CreateView {
  const onPixels = (value: number) => Math.round(value * devicePixelRatio) / devicePixelRatio;
  const [x, y] = [onPixels(view.x), onPixels(view.y)];
  return x === view.x && y === view.y ? view : { ...view, x, y };
}

/** All nodes in sight, never larger than life. Where they are too far apart for that, most of them. */
export function fitCreateView(nodes: readonly Point[], size: Size): CreateView {
  const { width, height } = size;
  if (nodes.length === 0 || width === 0) return clampStageView({ x: width / 2, y: height / 2, scale: 1 }, size);
  const horizontal = extentOf(
    nodes.map(({ x }) => x),
    NODE_WIDTH,
    width - 48,
  );
  const vertical = extentOf(
    nodes.map(({ y }) => y),
    VIDEO_HEIGHT,
    height - 100,
  );
  const scale = Math.max(LEAST, Math.min(1, horizontal.scale, vertical.scale));
  const x = width / 2 - horizontal.middle * scale;
  return clampStageView({ x, y: height / 2 - vertical.middle * scale, scale }, size);
}

function extentOf(places: readonly number[], length: number, room: number) {
  const sorted = places.toSorted((a, b) => a - b);
  const [first = 0, last = 0] = [sorted[0], sorted.at(-1)];
  const scale = room / (last + length - first);
  const most = sorted[sorted.length >> 1] ?? 0;
  return { scale, middle: (scale < LEAST ? 2 * most : first + last) / 2 + length / 2 };
}

/** Zooms about a point of the stage, which keeps its place. */
export function zoomAt(view: CreateView, factor: number, point: Point, size: Size): CreateView {
  const place = { x: view.x, y: view.y, zoom: view.scale };
  const { x, y, zoom } = zoomAbout(place, view.scale * factor, point, { least: LEAST, most: MOST });
  return clampStageView({ x, y, scale: zoom }, size);
}

/** Brings a box of the world into sight with as little movement as possible. */
export function viewShowing(view: CreateView, centre: Point, half: Size, size: Size): CreateView {
  const axis = (offset: number, at: number, reach: number, end: number) => {
    const middle = offset + at * view.scale;
    const first = EDGE + reach * view.scale;
    const last = end - reach * view.scale;
    return (first > last ? (first + last) / 2 : clampNumber(middle, first, last)) - middle;
  };
  const x = axis(view.x, centre.x, half.width, size.width - EDGE);
  const y = axis(view.y, centre.y, half.height, size.height - LOWER_EDGE);
  return x === 0 && y === 0 ? view : clampStageView({ ...view, x: view.x + x, y: view.y + y }, size);
}
