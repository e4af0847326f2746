import type { GlassBody } from '../bubbles/bubble-shape';
import { type MeasuredCurve, pointAtLength, visibleSpan } from './connection-curve';

/** An arrow head goes from one bubble to the next in this time. */
const TRAVEL_MS = 4800;
export const ARROWS = [0, 1, 2];
/** Points of the way that are told to the animation. */
const POINTS = 12;
/** Less room than this shows no arrows. */
const SHORTEST = 16;
/** Units on which they come and go. */
const COMING = 18;
const GOING = 24;
const INSETS = { source: 0, target: -14 };

/**
 * Lets a connection's arrow heads drift along it. Nothing but places and opacity is animated,
 * so that the browser moves them without the page.
 */
export function layArrows(
  arrows: readonly HTMLElement[],
  measured: MeasuredCurve,
  source: GlassBody,
  target: GlassBody,
  isStill: boolean,
): void {
  const { start, end } = visibleSpan(measured, source, target, INSETS);
  const length = end - start;
  const isShown = length > SHORTEST;
  const placeAt = placesAlong(measured, start, end);
  for (const [at, arrow] of arrows.entries()) {
    arrow.style.display = isShown && (!isStill || at === 0) ? '' : 'none';
    if (!isShown) continue;
    const [running] = arrow.getAnimations();
    if (isStill) {
      running?.cancel();
      arrow.style.transform = placeAt(0.5);
      arrow.style.opacity = '1';
      continue;
    }
    const keyframes = [
      ...Array.from({ length: POINTS + 1 }, (_, point) => ({
        offset: point / POINTS,
        transform: placeAt(point / POINTS),
      })),
      { offset: 0, opacity: 0 },
      { offset: Math.min(0.2, COMING / length), opacity: 1 },
      { offset: 1 - Math.min(0.2, GOING / length), opacity: 1 },
      { offset: 1, opacity: 0 },
    ].toSorted((a, b) => a.offset - b.offset);
    if (running?.effect instanceof KeyframeEffect) {
      running.effect.setKeyframes(keyframes);
    } else {
      arrow.animate(keyframes, { duration: TRAVEL_MS, iterations: Infinity, iterationStart: at / arrows.length });
    }
  }
}

/** Places between two lengths of the way, each turned into its direction. */
function placesAlong(measured: MeasuredCurve, start: number, end: number) {
  let last = 0;
  return (share: number) => {
    const way = start + (end - start) * share;
    const { x, y } = pointAtLength(measured, way);
    const [before, after] = [pointAtLength(measured, way - 2), pointAtLength(measured, way + 2)];
    const angle = Math.atan2(after.y - before.y, after.x - before.x);
    // The short way round from one point to the next.
    last += Math.atan2(Math.sin(angle - last), Math.cos(angle - last));
    return `translate(${x.toFixed(2)}px, ${y.toFixed(2)}px) rotate(${last.toFixed(3)}rad) scale(0.25)`;
  };
}
