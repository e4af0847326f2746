import type { Box } from '@varnok/canvas-core/interface';
import type { Point } from '../stage/viewport';

export const AGENT_PRIMARY_COLOR = '#3b82f6';
const AGENT_CURSOR_COLORS = ['#f97316', '#9461f7', '#10b981', '#fa5168', '#0891b2', '#db9d10'];
/** Degrees; hues that follow each other so never come close. */
const GOLDEN_ANGLE = 137.508;

/** The colour of the n-th subagent, counted from 0. */
export function agentColor(index: number): string {
  return AGENT_CURSOR_COLORS[index] ?? `hsl(${Number(((index * GOLDEN_ANGLE) % 360).toFixed(3))} 75% 50%)`;
}

/** Where an agent points: inside the thing, near its beginning. In world units, like the box. */
export function tipOf({ x, y, width, height }: Box, isFrame: boolean): Point {
  const inset = Math.min(height / 2, 2);
  return { x: x + Math.min(0.75 * width, 28), y: isFrame ? y + inset : y + height - inset };
}

/** Milliseconds that a pointer takes for a way of so many pixels on screen. */
export function glideTime(distance: number): number {
  return distance < 1 ? 0 : Math.min(450, 150 + 0.35 * distance);
}
