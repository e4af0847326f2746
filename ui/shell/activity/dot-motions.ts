/** x to the right, y upwards, in radii of the mark; z towards the viewer. */
export type Point = readonly [x: number, y: number, z: number];
export type Dots = readonly [Point, Point];
/** Two dots at a time in seconds. */
export type Motion = (s: number) => Dots;

export type Situation =
  | 'working'
  | 'thinking'
  | 'reading'
  | 'searching'
  | 'editing'
  | 'running'
  | 'responding'
  | 'waiting'
  | 'delegating'
  | 'compacting'
  | 'retrying';

const { abs, cos, floor, max, PI, sin, sqrt } = Math;

/** Slow, fast, slow; from 0 to 1. */
export function ease(x: number): number {
  return x < 0.5 ? 4 * x ** 3 : 1 - (2 - 2 * x) ** 3 / 2;
}

export function mix(a: Point, b: Point, u: number): Point {
  return [a[0] + (b[0] - a[0]) * u, a[1] + (b[1] - a[1]) * u, a[2] + (b[2] - a[2]) * u];
}

/** A body on an ellipse around its sun; with `drift` the ellipse itself turns. */
function orbit(s: number, period: number, eccentricity: number, drift = 0): [number, number] {
  const mean = (2 * PI * s) / period;
  let angle = mean;
  for (let step = 0; step < 5; step += 1) {
    angle -= (angle - eccentricity * sin(angle) - mean) / (1 - eccentricity * cos(angle));
  }
  const x = cos(angle) - eccentricity;
  const y = sqrt(1 - eccentricity ** 2) * sin(angle);
  const turned = drift * s;
  return [x * cos(turned) - y * sin(turned), x * sin(turned) + y * cos(turned)];
}

/** Along one line of text, then back to the beginning of the next. */
function scan(s: number, offset: number, lines: readonly [number, number]): Point {
  const at = s / 1.6 + offset;
  const line = floor(at);
  const share = at - line;
  const here = lines[line % 2 === 0 ? 0 : 1];
  const next = lines[line % 2 === 0 ? 1 : 0];
  if (share < 0.75) return [-0.65 + (1.3 * share) / 0.75, here, 0];
  const back = ease((share - 0.75) / 0.25);
  return [0.65 - 1.3 * back, here + (next - here) * back, 0];
}

function pair(x: number, y: number, k: number): Dots {
  return [
    [k * x, k * y, 0],
    [-k * x, -k * y, 0],
  ];
}

/** Tilts the flat pattern by `tilt` about the axis through its centre that points to `azimuth`. */
function turn([x, y]: Point, tilt: number, azimuth: number): Point {
  const axis = [cos(azimuth), sin(azimuth)] as const;
  const along = x * axis[0] + y * axis[1];
  const flat = [along * axis[0], along * axis[1]] as const;
  return [
    flat[0] + (x - flat[0]) * cos(tilt),
    flat[1] + (y - flat[1]) * cos(tilt),
    (axis[0] * y - axis[1] * x) * sin(tilt),
  ];
}

function turnPair([a, b]: Dots, tilt: number, azimuth: number): Dots {
  return [turn(a, tilt, azimuth), turn(b, tilt, azimuth)];
}

function bump(r: number): number {
  return r > 0 && r < 1 ? sin(PI * r) ** 2 : 0;
}

export const dotMotions: Record<Situation, Motion> = {
  working: (s) => turnPair(pair(...orbit(s, 1.7, 0.55), 0.5), 1.05, s / 4),
  thinking: (s) => turnPair(pair(...orbit(s, 3.6, 0.35, 0.5), 0.55), 0.7, s / 6),
  reading: (s) => [scan(s, 0, [0.62, 0.32]), scan(s, 0.5, [-0.12, -0.42])],
  searching: (s) => {
    const angle = (2 * PI * s) / 1.4;
    return [[0.06 * cos(3 * s), 0.06 * sin(3 * s), 0], turn([0.82 * cos(angle), 0.82 * sin(angle), 0], 1, 0.4)];
  },
  editing: (s) => {
    const a = sin(4.2 * s);
    const b = cos(4.2 * s);
    return [
      [0.65 * a, 0.16 * b, b],
      [-0.65 * a, -0.16 * b, -b],
    ];
  },
  running: (s) => turnPair(pair(cos(10 * s), sin(10 * s), 0.36), 0.9 + 0.3 * sin(s), s),
  responding: (s) => {
    const eight = (angle: number): Point => [0.75 * sin(angle), 0.38 * sin(2 * angle), cos(angle)];
    return [eight(2.6 * s), eight(2.6 * s + PI)];
  },
  // One dot knocks twice on the other; they take turns.
  waiting: (s) => {
    const u = s % 1.6;
    const knock = 0.2 * (bump(u / 0.34) + bump((u - 0.42) / 0.34));
    const isOdd = floor(s / 1.6) % 2 === 1;
    return [
      [isOdd ? -0.32 + knock : -0.32, 0, 0],
      [isOdd ? 0.32 : 0.32 - knock, 0, 0],
    ];
  },
  delegating: (s) => {
    const angle = 4.5 * s;
    const throwOut = max(0, sin((2 * PI * s) / 2.2)) ** 2;
    const reach = 0.3 + 0.6 * throwOut;
    return [[0.3 * cos(angle), 0.3 * sin(angle), 0], turn([-reach * cos(angle), -reach * sin(angle), 0], 0.5, 0)];
  },
  compacting: (s) => {
    const k = 0.08 + 0.72 * abs(cos((PI * s) / 2.4));
    const angle = 3 * s + 1.2 / k;
    return pair(cos(angle), sin(angle), k);
  },
  retrying: (s) => {
    const angle = 3.2 * s + 0.7 * sin(6.4 * s);
    return turnPair(pair(cos(angle), sin(angle), 0.5), 0.8, 0.3);
  },
};
