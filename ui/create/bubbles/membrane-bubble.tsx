/*
 * Draws an empty bubble as an SVG outline filled and edged with gradients. The body reports the
 * direction and strength of a pull, and each report writes a new path straight into the element,
 * so the skin moves without React rendering.
 */
import { useId, useLayoutEffect, useRef } from 'react';
import { BUBBLE_RADIUS } from '../scene/bubble-shape';
import type { BubbleBody } from './bubble-body';
import './membrane-bubble.css';

/**
 * Half of the 144 units of the view box.
 */
const MIDDLE = 72;
const POINTS = 32;
/** Units that the skin gives at full pull. */
const GIVES = 22;

/** The face of an empty bubble where the canvas has no glass: a thin skin that leans toward the hand. */
export function MembraneBubble({ body }: { body: BubbleBody }) {
  const skin = useRef<SVGPathElement>(null);
  // Gradients are found by id in the whole document, so each bubble needs its own.
  const id = useId();
  useLayoutEffect(
    () =>
      body.follow(({ angle, strength }) => {
        // A strength of 20 is a full pull.
        skin.current?.setAttribute('d', membranePath(angle, strength / 20));
      }),
    [body],
  );
  return (
    <svg className="create-membrane" viewBox="0 0 144 144" aria-hidden="true">
      <defs>
        <radialGradient id={`${id}-face`} cx="36%" cy="28%" r="77%">
          <stop offset="0" stopColor="#fff" stopOpacity="0.22" />
          <stop offset="0.55" stopColor="#fff" stopOpacity="0.04" />
          <stop offset="0.84" stopColor="#fff" stopOpacity="0.07" />
          <stop offset="1" stopColor="#fff" stopOpacity="0.27" />
        </radialGradient>
        <linearGradient id={`${id}-rim`} x2="78%" y2="100%">
          <stop offset="0" stopColor="#fff" stopOpacity="0.83" />
          <stop offset="0.35" stopColor="#fff" stopOpacity="0.13" />
          <stop offset="0.66" stopColor="currentcolor" stopOpacity="0.12" />
          <stop offset="1" stopColor="#fff" stopOpacity="0.58" />
        </linearGradient>
      </defs>
      <path ref={skin} fill={`url(#${id}-face)`} stroke={`url(#${id}-rim)`} strokeWidth="1.4" />
      <path className="create-membrane-highlight" d="M24 43 Q39 18 69 15" />
    </svg>
  );
}

/** A soft outline through the middles between its points. `pull` is from 0 to 1. */
function membranePath(angle: number, pull: number): string {
  const points = Array.from({ length: POINTS }, (_, at) => {
    const turn = (at * 2 * Math.PI) / POINTS;
    // The power keeps the bulge narrow: at full pull the skin gives 22 units toward the hand, but
    // 45 degrees aside only 22 / 64, about 0.34. Negative cosines are cut to 0 first, as an even
    // power would raise a second bulge on the far side.
    const radius = BUBBLE_RADIUS + pull * GIVES * Math.max(0, Math.cos(turn - angle)) ** 12;
    return { x: MIDDLE + radius * Math.cos(turn), y: MIDDLE + radius * Math.sin(turn) };
  });
  // The remainder joins the last point to the first.
  const middleAfter = (at: number) => {
    const [a = { x: 0, y: 0 }, b = a] = [points[at % POINTS], points[(at + 1) % POINTS]];
    return `${((a.x + b.x) / 2).toFixed(2)} ${((a.y + b.y) / 2).toFixed(2)}`;
  };
  // Each point only bends its curve, which ends halfway to the next point. Neighbouring curves
  // share their direction there, so no corner shows.
  const curves = points.map(({ x, y }, at) => `Q${x.toFixed(2)} ${y.toFixed(2)} ${middleAfter(at)}`);
  // Starts between the last point and the first, exactly where the last curve ends.
  return `M${middleAfter(POINTS - 1)} ${curves.join(' ')} Z`;
}
