import { type MeasuredCurve, pointAtLength, type Span } from '../scene/connection-curve';

/** From one bubble to the next, again and again. */
const TRAVEL = { duration: 4800, iterations: Infinity };
export const ARROWS = [0, 1, 2];
/** Points of the way that are told to the animation. */
const POINTS = 12;
/** Less room than this shows no arrows. */
const SHORTEST = 16;
/** Units on which they come and go. */
const COMING = 18;
const GOING = 24;

/**
 * A connection's arrow heads, which drift along it. Nothing but places and opacity is animated,
 * so that the browser moves them without the page.
 */
export class ArrowFlow {
  readonly #arrows: readonly HTMLElement[];
  /** The browser would lay out the page to tell which ones there are. */
  #animations: Animation[] = [];
  readonly #isStill: boolean;

  constructor(arrows: readonly HTMLElement[], isStill: boolean) {
    this.#arrows = arrows;
    this.#isStill = isStill;
  }

  /** Puts them away; even those that can't be seen would keep the page busy. */
  end(): void {
    for (const animation of this.#animations) animation.cancel();
    this.#animations = [];
    for (const { style } of this.#arrows) style.display = 'none';
  }

  lay(measured: MeasuredCurve, { start, end }: Span): void {
    const length = end - start;
    const isShown = length > SHORTEST;
    for (const [at, { style }] of this.#arrows.entries()) {
      style.display = isShown && (!this.#isStill || at === 0) ? 'block' : 'none';
    }
    if (!isShown) return this.end();
    const placeAt = placesAlong(measured, start, end);
    if (this.#isStill) {
      const [first] = this.#arrows;
      if (first) Object.assign(first.style, { transform: placeAt(0.5), opacity: '1' });
      return;
    }
    const keyframes = keyframesOf(placeAt, length);
    for (const [at, arrow] of this.#arrows.entries()) {
      const effect = this.#animations[at]?.effect;
      if (effect instanceof KeyframeEffect) effect.setKeyframes(keyframes);
      else this.#animations[at] = arrow.animate(keyframes, { ...TRAVEL, iterationStart: at / this.#arrows.length });
    }
  }
}

const keyframesOf = (placeAt: (share: number) => string, length: number): Keyframe[] =>
  [
    ...Array.from({ length: POINTS + 1 }, (_, at) => ({ offset: at / POINTS, transform: placeAt(at / POINTS) })),
    { offset: 0, opacity: 0 },
    { offset: Math.min(0.2, COMING / length), opacity: 1 },
    { offset: 1 - Math.min(0.2, GOING / length), opacity: 1 },
    { offset: 1, opacity: 0 },
  ].toSorted((a, b) => a.offset - b.offset);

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
