import { NODE_HEIGHT, type Point, VIDEO_HEIGHT } from './graph/graph-records';
import { type Scene, toStage } from './scene/scene';

/** Pixels between the panel and its bubble, or the stage's edge. */
const GAP = 12;
/** Below the panel the zoom buttons stay in reach. */
const BELOW = 64;
const NARROW = 560;

/** Where the settings stand on the stage, and how high they may be: below their bubble, else above it, else at the bottom. */
export function inspectorPlace(
  { view, size, origin }: Scene,
  centre: Point,
  isCard: boolean,
  panel: HTMLElement,
): Point & { height: number } {
  const seen = window.visualViewport;
  const top = Math.max(0, (seen?.offsetTop ?? 0) - origin.y);
  const bottom = Math.min(size.height, (seen?.offsetTop ?? 0) + (seen?.height ?? innerHeight) - origin.y);

  const { x, y } = toStage(view, { x: centre.x, y: centre.y - NODE_HEIGHT / 2 });
  const end = y + (isCard ? VIDEO_HEIGHT : NODE_HEIGHT) * view.scale;
  const { offsetWidth: width, offsetHeight: height } = panel;
  const lowest = bottom - height - BELOW;
  const isOut = end <= top || y >= bottom;
  const beside = end + GAP <= lowest ? end + GAP : y - height - GAP;
  const wanted = size.width < NARROW || isOut ? lowest : beside;
  return {
    x: Math.max(GAP, Math.min(x - width / 2, size.width - width - GAP)),
    y: Math.max(top + GAP, Math.min(wanted, lowest)),
    height: Math.max(64, bottom - top - BELOW - GAP),
  };
}
