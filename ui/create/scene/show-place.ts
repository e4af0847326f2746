import { prefersReducedMotion } from '@varnok/shell/lib/use-reduced-motion';
import type { Point } from '../graph/graph-records';
import type { Size } from './bubble-shape';
import { easeOut } from './frame-loop';
import type { CreateView, Scene } from './scene';
import { viewShowing } from './stage-view';

const MOVE_MS = 240;
/** Units from the middle of a bubble to the far side of its choices. */
export const RING_REACH = 187;

/** Moves the view until a part of the world is in sight; `half` is half of its size. */
export function showPlace(scene: Scene, centre: Point, half: Size): void {
  const from = scene.view;
  const to = viewShowing(from, centre, half, scene.size);
  if (to === from) return;
  let elapsed = 0;
  let shown = from;
  scene.move((_, passed) => {
    // Whoever moves the view meanwhile has it.
    if (isMoved(scene.view, shown)) return false;
    elapsed += passed;
    const progress = prefersReducedMotion() ? 1 : Math.min(1, elapsed / MOVE_MS);
    const share = easeOut(progress);
    shown = { ...from, x: from.x + (to.x - from.x) * share, y: from.y + (to.y - from.y) * share };
    scene.setView(shown);
    return progress < 1;
  });
}

/** Coming to rest, a view moves by less than a pixel. */
const isMoved = (view: CreateView, shown: CreateView) =>
  view.scale !== shown.scale || Math.max(Math.abs(view.x - shown.x), Math.abs(view.y - shown.y)) >= 1;
