import type { Point } from '../graph/graph-records';

/** A rounded rectangle about its centre; a circle is one whose three lengths are equal. World units. */
export interface BodyShape {
  halfWidth: number;
  halfHeight: number;
  cornerRadius: number;
}
/** A drop about to part: the outline reaches `strength` units further toward `angle` (radians, y down). */
interface Bulge {
  angle: number;
  strength: number;
}
export interface BulgingShape extends BodyShape, Bulge {}
/** A body of glass in the world. */
export interface GlassBody extends Point, BulgingShape {}

export const BUBBLE_RADIUS = 71;
const GROWN = 176;
const LARGEST = 360;
const LARGEST_CORNER = 44;

export interface Size {
  width: number;
  height: number;
}

export const circle = (radius: number): BodyShape => ({ halfWidth: radius, halfHeight: radius, cornerRadius: radius });
export const roundBody = ({ x, y }: Point, radius = BUBBLE_RADIUS): GlassBody => ({
  x,
  y,
  ...circle(radius),
  angle: 0,
  strength: 0,
});

/** A body on its way from the circle (growth 0) to a picture of this aspect, or to a size (growth 1). */
export function bubbleBodyMetrics(growth: number, aspect: number, size?: Size): BodyShape {
  const width = size?.width ?? Math.min(LARGEST, GROWN * Math.max(1, aspect));
  const height = size?.height ?? width / aspect;
  const fit = Math.min(1, LARGEST / height);
  const blend = (length: number) => BUBBLE_RADIUS + (length - BUBBLE_RADIUS) * growth;
  return {
    halfWidth: blend((width * fit) / 2),
    halfHeight: blend((height * fit) / 2),
    cornerRadius: blend(Math.min(LARGEST_CORNER, Math.min(width, height) * fit * 0.24)),
  };
}

/** Signed distance from a point beside the centre to the outline, negative inside. */
function roundedRectDistance(x: number, y: number, { halfWidth, halfHeight, cornerRadius }: BodyShape): number {
  const qx = Math.abs(x) - halfWidth + cornerRadius;
  const qy = Math.abs(y) - halfHeight + cornerRadius;
  return Math.min(Math.max(qx, qy), 0) + Math.hypot(Math.max(qx, 0), Math.max(qy, 0)) - cornerRadius;
}

/** How far the bulge reaches in the direction of a point: narrow, hence the tenth power of the cosine. */
function reachOf(x: number, y: number, { angle, strength }: Bulge): number {
  const along = (x * Math.cos(angle) + y * Math.sin(angle)) / Math.max(0.0001, Math.hypot(x, y));
  return strength * Math.max(0, along) ** 10;
}

/** Signed distance from a world point to a body's outline, negative inside. The shader measures the same. */
export function bodyDistance({ x, y }: Point, body: GlassBody): number {
  const dx = x - body.x;
  const dy = y - body.y;
  if (body.strength === 0) return roundedRectDistance(dx, dy, body);
  const reach = reachOf(dx, dy, body);
  return roundedRectDistance(dx - Math.cos(body.angle) * reach, dy - Math.sin(body.angle) * reach, body);
}

/** Moves a point beside the centre outward by the bulge: what `bodyDistance` pulls back again. */
function pullDeform({ x, y }: Point, bulge: Bulge): Point {
  if (bulge.strength === 0) return { x, y };
  const moved = { x, y };
  for (let round = 0; round < 8; round += 1) {
    const reach = reachOf(moved.x, moved.y, bulge);
    moved.x = x + Math.cos(bulge.angle) * reach;
    moved.y = y + Math.sin(bulge.angle) * reach;
  }
  return moved;
}

/** Where a ray from the centre leaves the shape. */
export function roundedRectBoundaryPoint({ halfWidth, halfHeight, cornerRadius }: BodyShape, angle: number): Point {
  const cos = Math.cos(angle);
  const sin = Math.sin(angle);
  const x = Math.abs(cos);
  const y = Math.abs(sin);
  const a = halfWidth - cornerRadius;
  const b = halfHeight - cornerRadius;
  let reach = Math.min(halfWidth / Math.max(1e-9, x), halfHeight / Math.max(1e-9, y));
  if (x * reach > a && y * reach > b) {
    const k = x * a + y * b;
    reach = k + Math.sqrt(Math.max(0, k * k - a * a - b * b + cornerRadius * cornerRadius));
  }
  return { x: cos * reach, y: sin * reach };
}

const CORNERS = 128;

/** Paint ends so many units inside the edge, or it would show outside the glass. */
const INSET = 1.5;

const shrink = ({ halfWidth, halfHeight, cornerRadius }: BodyShape, inset: number): BodyShape => ({
  halfWidth: Math.max(0, halfWidth - inset),
  halfHeight: Math.max(0, halfHeight - inset),
  cornerRadius: Math.max(0, cornerRadius - inset),
});

/** The outline as points about the centre, so many units inside the edge. */
export function outlinePoints(shape: BulgingShape, inset = INSET): Point[] {
  const inner = shrink(shape, inset);
  return Array.from({ length: CORNERS }, (_, at) =>
    pullDeform(roundedRectBoundaryPoint(inner, (at * 2 * Math.PI) / CORNERS), shape),
  );
}

export function bubbleOutline(shape: BulgingShape, inset = INSET): Path2D {
  const path = new Path2D();
  if (shape.strength === 0) {
    // Few of the points would lie in the corners of a wide shape.
    const { halfWidth, halfHeight, cornerRadius } = shrink(shape, inset);
    path.roundRect(-halfWidth, -halfHeight, 2 * halfWidth, 2 * halfHeight, cornerRadius);
    return path;
  }
  for (const { x, y } of outlinePoints(shape, inset)) path.lineTo(x, y);
  path.closePath();
  return path;
}

/** Place `slot` of `slots` around a bubble. */
export const orbitAngle = (slot: number, slots: number, offset: number) => offset + (slot * 2 * Math.PI) / slots;

interface Landing extends Point {
  /** Unit vector away from the body's centre. */
  dx: number;
  dy: number;
}

/** Where the one item of several that come from `point` touches the body: they fan out, each beside the last. */
export function landingPoint(body: GlassBody, point: Point, item: number, items: number): Landing {
  const facing = Math.atan2(point.y - body.y, point.x - body.x);
  const angle = facing + (item - (items - 1) / 2) * Math.min(0.45, 1.5 / Math.max(1, items));
  const dx = Math.cos(angle);
  const dy = Math.sin(angle);
  let inside = 0;
  let outside = Math.hypot(body.halfWidth, body.halfHeight) + body.strength + 32;
  for (let step = 0; step < 24; step += 1) {
    const middle = (inside + outside) / 2;
    if (bodyDistance({ x: body.x + dx * middle, y: body.y + dy * middle }, body) < 0) inside = middle;
    else outside = middle;
  }
  const reach = (inside + outside) / 2;
  return { x: body.x + dx * reach, y: body.y + dy * reach, dx, dy };
}
