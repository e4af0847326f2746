import type { CreateNode } from '@varnok/desktop/shared/service-records';
import { isLocked } from '../actions/node-actions';
import { centreOf, isPicture, isVideo, NODE_WIDTH, type Point, resultOf, VIDEO_HEIGHT } from '../graph/graph-records';
import { BUBBLE_RADIUS, bodyDistance, roundBody } from '../scene/bubble-shape';
import type { NearPull, Scene } from '../scene/scene';
import type { OpenSession, StudioState } from '../studio';

/** Stage pixels in which a bubble feels the pointer, and a clip its port. */
const FEELS = 240;
const PORT_FEELS = 54;

const centreIn = ({ centres }: Scene, node: CreateNode) => centres.get(node.id) ?? centreOf(node);
const bodyIn = (scene: Scene, node: CreateNode) => scene.bodies.get(node.id) ?? roundBody(centreIn(scene, node));
const distance = (a: Point, b: Point) => Math.hypot(a.x - b.x, a.y - b.y);

/** Pictures and texts have a shape of their own, also while they grow. */
const isShaped = (session: OpenSession, node: CreateNode) =>
  node.kind === 'instruction' || isPicture(resultOf(session, node));

/** Clips have a port instead. */
export const hasRim = (session: OpenSession, node: CreateNode) => !isVideo(resultOf(session, node));

/** A press here draws a connection out of the bubble. */
export function rimHit(scene: Scene, session: OpenSession, node: CreateNode, point: Point): boolean {
  const { scale } = scene.view;
  if (isShaped(session, node)) {
    const body = bodyIn(scene, node);
    const beside = bodyDistance(point, { ...body, strength: 0 });
    return beside >= -12 && beside <= body.strength + 4 / scale;
  }
  const far = distance(point, centreIn(scene, node));
  const bulge = 20 * Math.max(0, 1 - (Math.abs(far - 72) * scale) / FEELS);
  return far >= 60 && far <= BUBBLE_RADIUS + bulge + 4 / scale;
}

/** The nearest other bubble, if it is no farther away than so many pixels of the stage. */
export function nearestNode(scene: Scene, session: OpenSession, point: Point, excluded: string, pixels: number) {
  let limit = pixels / scene.view.scale;
  let nearest: { node: CreateNode; distance: number } | undefined;
  for (const node of session.graph.nodes) {
    if (node.id === excluded) continue;
    const far = hasRim(session, node)
      ? Math.max(0, bodyDistance(point, bodyIn(scene, node)))
      : distanceToCard(centreIn(scene, node), point);
    if (far > limit) continue;
    limit = far;
    nearest = { node, distance: far };
  }
  return nearest;
}

/** A clip's card begins where a bubble would and reaches further down. */
function distanceToCard(centre: Point, { x, y }: Point): number {
  const lower = centre.y + (VIDEO_HEIGHT - 144) / 2;
  return Math.hypot(
    Math.max(0, Math.abs(x - centre.x) - NODE_WIDTH / 2),
    Math.max(0, Math.abs(y - lower) - VIDEO_HEIGHT / 2),
  );
}

/** The bubble that leans toward a pointer, and how much: a connection can be drawn out of it. */
export function pullToward(scene: Scene, state: StudioState, point: Point): NearPull | undefined {
  const { session } = state;
  if (!session) return undefined;
  const { scale } = scene.view;
  let pull: NearPull | undefined;
  for (const node of session.graph.nodes) {
    const centre = centreIn(scene, node);
    let strength: number;
    if (!hasRim(session, node)) {
      strength = 1 - (distance(point, { x: centre.x + NODE_WIDTH / 2, y: centre.y }) * scale) / PORT_FEELS;
    } else if (isShaped(session, node)) {
      strength = 1 - (Math.abs(bodyDistance(point, { ...bodyIn(scene, node), strength: 0 })) * scale) / FEELS;
    } else {
      strength = 1 - (Math.abs(distance(point, centre) - 72) * scale) / FEELS;
    }
    if (strength > (pull?.strength ?? 0) && !isLocked(state, node.id)) pull = pullAt(node.id, centre, point, strength);
  }
  return pull;
}

export const pullAt = (id: string, centre: Point, point: Point, strength: number): NearPull => ({
  id,
  strength,
  angle: Math.atan2(point.y - centre.y, point.x - centre.x),
});
