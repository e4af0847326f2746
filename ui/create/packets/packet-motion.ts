import type { Point } from '../graph/graph-records';

/** Milliseconds in which a packet that stays comes to rest at its target. */
export const packetSettleMs = 1400;
/** Units that a packet which doesn't stay goes into its target. */
export const packetTargetInset = 52;

/** Units a second. */
const SPEED = 130;
const SHORTEST_MS = 2200;
const LONGEST_MS = 12_000;
/** After a pause longer than this, nothing is made up for. */
const PAUSE_MS = 2000;
const STEP_MS = 1000 / 120;
/** Units that a packet may lag behind. */
const LEASH = 16;
const STIFFNESS = 26;
const DAMPING = 7.5;

export const travelTime = (length: number) => Math.max(SHORTEST_MS, Math.min(LONGEST_MS, (length / SPEED) * 1000));

/** The share of its way after a time: at full speed until near the end, then gently to a stop. */
export function travelProgress(elapsed: number, duration: number): number {
  const share = Math.max(0, Math.min(1, elapsed / duration));
  if (share <= 0.8) return share;
  const rest = (share - 0.8) / 0.2;
  return 0.8 + 0.2 * (rest + rest ** 2 - rest ** 3);
}

/** What is passed on gets a push as it leaves; what sinks in hangs back before it does. */
export function packetEasing(progress: number, length: number, isForwarded: boolean, sinksIn: boolean): number {
  const bump = (share: number, distance: number, amount: number) => {
    const reach = Math.min(0.35, distance / Math.max(1, length));
    const part = Math.min(1, share / reach);
    return reach * amount * part * (1 - part) ** 2;
  };
  return progress + (isForwarded ? bump(progress, 55, 0.8) : 0) - (sinksIn ? bump(1 - progress, 120, 1.2) : 0);
}

/** Something on a spring that follows its ideal place. Velocity in units a second. */
export interface PacketSpringState {
  time: number;
  position: Point;
  velocity: Point;
}
/** Where it would be without the spring, after so many milliseconds. */
export type Ideal = (elapsed: number) => Point;

const speedOf = (ideal: Ideal, time: number): Point => {
  const [before, after] = [Math.max(0, time - STEP_MS), time + STEP_MS];
  const [from, to] = [ideal(before), ideal(after)];
  const seconds = (after - before) / 1000;
  return { x: (to.x - from.x) / seconds, y: (to.y - from.y) / seconds };
};

export const initialPacketState = (ideal: Ideal): PacketSpringState => ({
  time: 0,
  position: ideal(0),
  velocity: speedOf(ideal, 0),
});

/** Brings the spring up to a time, in even steps whatever the frames were. */
export function springStep(state: PacketSpringState, time: number, ideal: Ideal): Point {
  if (time - state.time > PAUSE_MS) Object.assign(state, { time, position: ideal(time), velocity: { x: 0, y: 0 } });
  const seconds = STEP_MS / 1000;
  while (state.time + STEP_MS <= time + 0.00001) {
    const goal = ideal(state.time);
    const speed = speedOf(ideal, state.time);
    const { position, velocity } = state;
    for (const axis of ['x', 'y'] as const) {
      const pull = STIFFNESS * (goal[axis] - position[axis]) + DAMPING * (speed[axis] - velocity[axis]);
      velocity[axis] += pull * seconds;
      position[axis] += velocity[axis] * seconds;
    }
    state.time += STEP_MS;
    keepOnLeash(state, ideal(state.time), speed);
  }
  return { ...state.position };
}

function keepOnLeash({ position, velocity }: PacketSpringState, goal: Point, speed: Point): void {
  const [x, y] = [position.x - goal.x, position.y - goal.y];
  const far = Math.hypot(x, y);
  if (far <= LEASH) return;
  const [dx, dy] = [x / far, y / far];
  position.x = goal.x + dx * LEASH;
  position.y = goal.y + dy * LEASH;
  const outward = Math.max(0, (velocity.x - speed.x) * dx + (velocity.y - speed.y) * dy);
  velocity.x -= dx * outward;
  velocity.y -= dy * outward;
}
