import type { PathPrimitive } from '@varnok/canvas-core/interface';
import svgpath from 'svgpath';
import type { Point } from '../stage/viewport';

/** A point of a path. The handles say where the curves on its two sides head for; without one a side is straight. */
export interface PathPoint extends Point {
  readonly before?: Point;
  readonly after?: Point;
}

/** Neighbouring points that belong together; the end is not in it. */
export interface Contour {
  readonly start: number;
  readonly end: number;
  readonly closed: boolean;
}

/** A shape as points that can be moved, in the shape's own units. */
export interface Outline {
  readonly points: readonly PathPoint[];
  readonly contours: readonly Contour[];
}

/** What leads from one point to the next. */
export interface Segment {
  readonly from: number;
  readonly to: number;
}

/** Nobody edits longer texts by hand, and reading them takes seconds. */
const LONGEST = 200_000;

const outlines = new WeakMap<PathPrimitive, Outline | undefined>();

/** The points of a shape; nothing for one that can't be read, or has too many. */
export function outlineOf(shape: PathPrimitive): Outline | undefined {
  if (!outlines.has(shape)) outlines.set(shape, readOutline(shape));
  return outlines.get(shape);
}

function readOutline(shape: PathPrimitive): Outline | undefined {
  const data = pathDataOf(shape);
  if (!data || data.length > LONGEST) return undefined;
  const path = svgpath(data).abs().unshort().unarc();
  if (path.err) return undefined;
  const points: PathPoint[] = [];
  const contours: Contour[] = [];
  let start = 0;
  const end = (closed: boolean) => {
    if (points.length > start) contours.push({ start, end: points.length, closed });
    start = points.length;
  };
  const add = (x: number, y: number, before?: Point) => points.push({ x, y, ...(before && { before }) });
  const leave = (after: Point) => {
    const last = points.pop();
    if (last) points.push({ ...last, after });
  };
  path.iterate((segment, _index, x, y) => {
    // After the end of a contour the next one may begin where it began, without saying so.
    if (segment[0] !== 'M' && segment[0] !== 'Z' && segment[0] !== 'z' && points.length === start) add(x, y);
    switch (segment[0]) {
      case 'M':
        end(false);
        add(segment[1], segment[2]);
        break;
      case 'L':
        add(segment[1], segment[2]);
        break;
      case 'H':
        add(segment[1], y);
        break;
      case 'V':
        add(x, segment[1]);
        break;
      case 'C':
        leave({ x: segment[1], y: segment[2] });
        add(segment[5], segment[6], { x: segment[3], y: segment[4] });
        break;
      case 'Q': {
        const [, aboutX, aboutY, toX, toY] = segment;
        const toward = (one: number, other: number) => one + ((other - one) * 2) / 3;
        leave({ x: toward(x, aboutX), y: toward(y, aboutY) });
        add(toX, toY, { x: toward(toX, aboutX), y: toward(toY, aboutY) });
        break;
      }
      case 'Z':
      case 'z':
        joinEnds(points, start);
        end(true);
        break;
      default:
    }
  });
  end(false);
  return { points, contours };
}

/** A contour that returns to its first point before it is closed has that point once. */
function joinEnds(points: PathPoint[], start: number) {
  const [first, last] = [points[start], points.at(-1)];
  if (!first || !last || points.length - start < 2) return;
  if (Math.hypot(first.x - last.x, first.y - last.y) > 1e-6) return;
  points.pop();
  points[start] = { ...first, ...(last.before && { before: last.before }) };
}

const GEOMETRY = 'x y width height rx ry cx cy r x1 y1 x2 y2 points'.split(' ');

/** The shape as the text of a path. */
function pathDataOf({ tag, d, attrs }: PathPrimitive): string | undefined {
  const number = (name: string) => Number.parseFloat(attrs[name] ?? '0') || 0;
  const [x, y, width, height] = ['x', 'y', 'width', 'height'].map(number) as [number, number, number, number];
  switch (tag) {
    case 'path':
      return d ?? attrs.d;
    case 'line':
      return `M${number('x1')} ${number('y1')}L${number('x2')} ${number('y2')}`;
    case 'polyline':
    case 'polygon':
      return attrs.points && `M${attrs.points}${tag === 'polygon' ? 'Z' : ''}`;
    case 'rect': {
      const rx = Math.min(width / 2, number('rx') || number('ry'));
      const ry = Math.min(height / 2, number('ry') || number('rx'));
      if (!rx || !ry) return `M${x} ${y}h${width}v${height}h${-width}Z`;
      const corner = (dx: number, dy: number) => `a${rx} ${ry} 0 0 1 ${dx} ${dy}`;
      const across = width - 2 * rx;
      const down = height - 2 * ry;
      return `M${x + rx} ${y}h${across}${corner(rx, ry)}v${down}${corner(-rx, ry)}h${-across}${corner(-rx, -ry)}v${-down}${corner(rx, -ry)}Z`;
    }
    default: {
      const rx = number('rx') || number('r');
      const ry = number('ry') || number('r');
      const [cx, cy] = [number('cx'), number('cy')];
      return rx && ry ? `M${cx} ${cy - ry}a${rx} ${ry} 0 0 1 0 ${2 * ry}a${rx} ${ry} 0 0 1 0 ${-2 * ry}Z` : undefined;
    }
  }
}

/** The shape with other points: a path from now on. Coordinates are written to the given number of decimals. */
export function withOutline({ attrs }: PathPrimitive, outline: Outline, decimals: number): PathPrimitive {
  const kept = Object.entries(attrs).filter(([name]) => name !== 'd' && !GEOMETRY.includes(name));
  const shape: PathPrimitive = { tag: 'path', d: dataOf(outline, decimals), attrs: Object.fromEntries(kept) };
  outlines.set(shape, outline);
  return shape;
}

export function dataOf({ points, contours }: Outline, decimals: number): string {
  const text = ({ x, y }: Point) => `${Number(x.toFixed(decimals))} ${Number(y.toFixed(decimals))}`;
  return contours
    .map((contour) => {
      const first = points[contour.start];
      const steps = segmentsOf([contour]).map(({ from, to }) => {
        const [a, b] = [points[from], points[to]] as [PathPoint, PathPoint];
        if (a.after || b.before) return `C${text(a.after ?? a)} ${text(b.before ?? b)} ${text(b)}`;
        // The end of a closed contour draws its last straight line.
        return to === contour.start ? '' : `L${text(b)}`;
      });
      return first ? `M${text(first)}${steps.join('')}${contour.closed ? 'Z' : ''}` : '';
    })
    .join('');
}

/** A petal has a single point, from which a curve leads back to it. */
export function segmentsOf(contours: readonly Contour[]): Segment[] {
  return contours.flatMap(({ start, end, closed }) => {
    const steps = Array.from({ length: end - start - 1 }, (_, at) => ({ from: start + at, to: start + at + 1 }));
    return closed ? [...steps, { from: end - 1, to: start }] : steps;
  });
}

const plus = ({ x, y }: Point, by: Point): Point => ({ x: x + by.x, y: y + by.y });

/** A point and its handles somewhere else. */
function moved(point: PathPoint, by: Point): PathPoint {
  const { before, after } = point;
  return { ...plus(point, by), ...(before && { before: plus(before, by) }), ...(after && { after: plus(after, by) }) };
}

export function movePoints(outline: Outline, chosen: ReadonlySet<number>, by: Point): Outline {
  return { ...outline, points: outline.points.map((point, at) => (chosen.has(at) ? moved(point, by) : point)) };
}

function replacePoint(outline: Outline, index: number, change: (point: PathPoint) => PathPoint): Outline {
  return { ...outline, points: outline.points.map((point, at) => (at === index ? change(point) : point)) };
}

/** Both sides of the point go on in one line. */
export function isSmooth({ x, y, before, after }: PathPoint): boolean {
  if (!before || !after) return false;
  const [ax, ay, bx, by] = [x - before.x, y - before.y, after.x - x, after.y - y];
  const lengths = Math.hypot(ax, ay) * Math.hypot(bx, by);
  return lengths > 0 && (ax * bx + ay * by) / lengths > 0.999;
}

/** Moves one handle. With `smooth` the other one turns with it. */
export function moveHandle(outline: Outline, index: number, side: 'before' | 'after', to: Point, smooth: boolean) {
  return replacePoint(outline, index, (point) => {
    const other = side === 'before' ? 'after' : 'before';
    const opposite = point[other];
    const length = Math.hypot(point.x - to.x, point.y - to.y);
    if (!smooth || !opposite || length === 0) return { ...point, [side]: to };
    const share = Math.hypot(opposite.x - point.x, opposite.y - point.y) / length;
    const turned = { x: point.x + (point.x - to.x) * share, y: point.y + (point.y - to.y) * share };
    return { ...point, [side]: to, [other]: turned };
  });
}

type Curve = readonly [from: Point, leave: Point, arrive: Point, to: Point];

/** A straight line is a curve whose handles lie on it. */
function curveOf({ points }: Outline, { from, to }: Segment): Curve {
  const [a, b] = [points[from], points[to]] as [PathPoint, PathPoint];
  if (!a.after && !b.before) return [a, between(a, b, 1 / 3), between(a, b, 2 / 3), b];
  return [a, a.after ?? a, b.before ?? b, b];
}

const between = (a: Point, b: Point, share: number): Point => ({
  x: a.x + (b.x - a.x) * share,
  y: a.y + (b.y - a.y) * share,
});

/** The curve in two at a share of its way. */
function split([from, leave, arrive, to]: Curve, share: number) {
  const [first, middle, last] = [
    between(from, leave, share),
    between(leave, arrive, share),
    between(arrive, to, share),
  ];
  const [before, after] = [between(first, middle, share), between(middle, last, share)];
  return { first, before, point: between(before, after, share), after, last };
}

export interface Nearest {
  readonly segment: Segment;
  /** Of the way from one point to the next. */
  readonly share: number;
  readonly point: Point;
  readonly distance: number;
}

const STEPS = 16;

/** Where the outline comes nearest to a point; distances are measured by `measure`, such as on screen. */
export function nearestOn(outline: Outline, to: Point, measure: (a: Point, b: Point) => number): Nearest | undefined {
  let nearest: Nearest | undefined;
  for (const segment of segmentsOf(outline.contours)) {
    const curve = curveOf(outline, segment);
    const look = (share: number) => {
      const { point } = split(curve, share);
      const distance = measure(point, to);
      if (!nearest || distance < nearest.distance) nearest = { segment, share, point, distance };
    };
    for (let step = 0; step <= STEPS; step += 1) look(step / STEPS);
    if (nearest?.segment !== segment) continue;
    for (let width = 1 / STEPS; width > 1e-3; width /= 2) {
      const { share }: Nearest = nearest;
      look(Math.max(0, share - width / 2));
      look(Math.min(1, share + width / 2));
    }
  }
  return nearest;
}

/** A new point on a segment, which keeps its course. */
export function addPoint(outline: Outline, { from, to }: Segment, share: number): { outline: Outline; index: number } {
  const { points, contours } = outline;
  const [a, b] = [points[from], points[to]] as [PathPoint, PathPoint];
  const isCurve = Boolean(a.after || b.before);
  const { first, before, point, after, last } = split(curveOf(outline, { from, to }), share);
  const index = from + 1;
  const next = points.map((one, at) => {
    if (!isCurve || (at !== from && at !== to)) return one;
    return { ...one, ...(at === from && { after: first }), ...(at === to && { before: last }) };
  });
  return {
    index,
    outline: {
      points: next.toSpliced(index, 0, isCurve ? { ...point, before, after } : point),
      contours: contours.map(({ start, end, closed }) => ({
        start: start >= index ? start + 1 : start,
        end: end >= index ? end + 1 : end,
        closed,
      })),
    },
  };
}

/** The outline without some points; what is left of a contour with less than two is gone too. */
export function removePoints({ points, contours }: Outline, chosen: ReadonlySet<number>): Outline {
  const left: PathPoint[] = [];
  const kept = contours.flatMap(({ start, end, closed }): Contour[] => {
    const rest = points.slice(start, end).filter((_, at) => !chosen.has(start + at));
    if (rest.length < Math.min(2, end - start)) return [];
    const from = left.length;
    left.push(...rest);
    return [{ start: from, end: left.length, closed }];
  });
  return { points: left, contours: kept };
}

/** Pulls the course between two points after the pointer; the points stay. */
export function bendSegment(outline: Outline, { from, to }: Segment, share: number, by: Point): Outline {
  const [, leave, arrive] = curveOf(outline, { from, to });
  // Near its ends a curve could only follow with endless handles.
  const t = Math.min(0.85, Math.max(0.15, share));
  const [near, far] = [3 * (1 - t) ** 2 * t, 3 * (1 - t) * t ** 2];
  const pull = (handle: Point, weight: number) =>
    plus(handle, { x: (by.x * weight) / (near ** 2 + far ** 2), y: (by.y * weight) / (near ** 2 + far ** 2) });
  const bent = replacePoint(outline, from, (point) => ({ ...point, after: pull(leave, near) }));
  return replacePoint(bent, to, (point) => ({ ...point, before: pull(arrive, far) }));
}

/** A corner becomes round, a round point a corner. */
export function turnCorner(outline: Outline, index: number): Outline {
  const point = outline.points[index];
  const contour = outline.contours.find(({ start, end }) => index >= start && index < end);
  if (!point || !contour) return outline;
  if (point.before || point.after) return replacePoint(outline, index, ({ x, y }) => ({ x, y }));
  const around = segmentsOf([contour]);
  const previous = outline.points[around.find(({ to }) => to === index)?.from ?? index] ?? point;
  const next = outline.points[around.find(({ from }) => from === index)?.to ?? index] ?? point;
  const reach = { x: (next.x - previous.x) / 6, y: (next.y - previous.y) / 6 };
  return replacePoint(outline, index, ({ x, y }) => ({
    x,
    y,
    before: { x: x - reach.x, y: y - reach.y },
    after: { x: x + reach.x, y: y + reach.y },
  }));
}

/** Leads from a shape's own units to those of the drawing: a, b, c, d, e, f as in CSS. */
export type Matrix = readonly [number, number, number, number, number, number];

/** What a transform does, told by what becomes of three points. */
export function matrixOf(transform = ''): Matrix {
  const seen: Point[] = [];
  svgpath('M0 0L1 0L0 1')
    .transform(transform)
    .iterate((segment) => {
      if (segment[0] === 'M' || segment[0] === 'L') seen.push({ x: segment[1], y: segment[2] });
    });
  const [o, a, b] = seen as [Point, Point, Point];
  return [a.x - o.x, a.y - o.y, b.x - o.x, b.y - o.y, o.x, o.y];
}

export const applied = ([a, b, c, d, e, f]: Matrix, { x, y }: Point): Point => ({
  x: a * x + c * y + e,
  y: b * x + d * y + f,
});

/** Undoes a matrix. What is flattened to a line can't be undone, and stays where it is. */
export function inverted([a, b, c, d, e, f]: Matrix): Matrix {
  const area = a * d - b * c;
  if (Math.abs(area) < 1e-9) return [0, 0, 0, 0, 0, 0];
  return [d / area, -b / area, -c / area, a / area, (c * f - d * e) / area, (b * e - a * f) / area];
}
