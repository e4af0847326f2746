import { clampNumber, isRecord } from '@varnok/desktop/shared/values';
import { perWindow } from '@varnok/shell/lib/storage';
import { zoomAbout } from '@varnok/shell/lib/zoom';
import type { Size } from '../bubbles/bubble-shape';
import { NODE_WIDTH, type Point, VIDEO_HEIGHT, worldHalfHeight, worldHalfWidth } from '../graph/graph-records';
import type { CreateView } from './scene';

const LEAST = 0.25;
const MOST = 2.5;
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

/** All nodes in sight, never larger than life. */
export function fitCreateView(nodes: readonly Point[], size: Size): CreateView {
  const { width, height } = size;
  if (nodes.length === 0 || width === 0) return clampStageView({ x: width / 2, y: height / 2, scale: 1 }, size);
  const left = Math.min(...nodes.map(({ x }) => x));
  const right = Math.max(...nodes.map(({ x }) => x)) + NODE_WIDTH;
  const top = Math.min(...nodes.map(({ y }) => y));
  const bottom = Math.max(...nodes.map(({ y }) => y)) + VIDEO_HEIGHT;
  const scale = Math.max(LEAST, Math.min(1, (width - 48) / (right - left), (height - 100) / (bottom - top)));
  const x = (width - (left + right) * scale) / 2;
  return clampStageView({ x, y: (height - (top + bottom) * scale) / 2, scale }, size);
}

/** Zooms about a point of the stage, which keeps its place. */
export function zoomAt(view: CreateView, factor: number, point: Point, size: Size): CreateView {
  const place = { x: view.x, y: view.y, zoom: view.scale };
  const { x, y, zoom } = zoomAbout(place, view.scale * factor, point, { least: LEAST, most: MOST });
  return clampStageView({ x, y, scale: zoom }, size);
}

/** Brings a box of the world into sight with as little movement as possible. */
export function viewShowing(view: CreateView, centre: Point, half: Size, size: Size): CreateView {
  const MARGIN = 24;
  const axis = (offset: number, at: number, reach: number, length: number) => {
    const middle = offset + at * view.scale;
    const room = reach * view.scale + MARGIN;
    return room * 2 > length ? length / 2 - middle : clampNumber(middle, room, length - room) - middle;
  };
  const x = axis(view.x, centre.x, half.width, size.width);
  const y = axis(view.y, centre.y, half.height, size.height);
  return x === 0 && y === 0 ? view : clampStageView({ ...view, x: view.x + x, y: view.y + y }, size);
}

const memoryKey = (session: string) => `varnok-create-view:${session}`;

export const rememberView = (session: string, { x, y, scale }: CreateView) =>
  perWindow.writeJson(memoryKey(session), { x, y, scale });

/** Where this window last looked at a session. */
export function rememberedView(session: string): CreateView | undefined {
  const stored = perWindow.readJson(memoryKey(session));
  if (!isRecord(stored)) return undefined;
  const { x, y, scale } = stored;
  const isView = typeof x === 'number' && typeof y === 'number' && typeof scale === 'number';
  return isView && Number.isFinite(x + y) && scale >= LEAST && scale <= MOST ? { x, y, scale } : undefined;
}
