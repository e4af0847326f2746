import type { CreateEdge, CreateGraph, CreateNode } from '@varnok/desktop/shared/service-records';
import { shareEqual } from '@varnok/shell/lib/share-equal';
import { edgeKey, isPlace, NODE_WIDTH, onWholeUnits, type Point } from './graph-records';

/** The graph with one node changed; the same graph when the node is as it was, or gone. */
export function changeNode(graph: CreateGraph, id: string, change: (node: CreateNode) => CreateNode): CreateGraph {
  const node = graph.nodes.find((each) => each.id === id);
  const changed = node && change(node);
  if (!changed || changed === node) return graph;
  return { ...graph, nodes: graph.nodes.map((each) => (each === node ? changed : each)) };
}

/** Replaces nodes that are there already and adds the others. */
export function putNodes(graph: CreateGraph, nodes: readonly CreateNode[]): CreateGraph {
  const put = new Map(nodes.map((node) => [node.id, node]));
  const known = graph.nodes.map((node) => put.get(node.id) ?? node);
  return { ...graph, nodes: [...known, ...nodes.filter(({ id }) => !graph.nodes.some((node) => node.id === id))] };
}

/** Takes nodes out with all their connections. */
export function removeNodes(graph: CreateGraph, ids: ReadonlySet<string>): CreateGraph {
  const nodes = graph.nodes.filter(({ id }) => !ids.has(id));
  if (nodes.length === graph.nodes.length) return graph;
  return { nodes, edges: graph.edges.filter(({ from, to }) => !ids.has(from) && !ids.has(to)) };
}

/**
 * Takes a change back, as far as the graph is still as it left it; the same graph when nothing of it is. What has been
 * made in place of an attached picture since stays, and the one before returns beside it.
 */
export function putBack(graph: CreateGraph, before: CreateGraph, after: CreateGraph): CreateGraph {
  const back = formerNodes(graph, before, after);
  const { nodes } = putNodes(graph, back);
  const isThere = (id: string) => nodes.some((node) => node.id === id);

  const sameIn = (all: readonly CreateEdge[], edge: CreateEdge) => all.find((each) => edgeKey(each) === edgeKey(edge));
  const edges = graph.edges.flatMap((edge) => {
    const [old, left] = [sameIn(before.edges, edge), sameIn(after.edges, edge)];
    if (!left) return edge;
    // Drawn.
    if (!old) return [];
    return isBentLike(old, left) || !isBentLike(edge, left) ? edge : old;
  });
  // Each at its old place: their order is that of what flows in.
  const placeOf = (edge: CreateEdge) => before.edges.findIndex((each) => edgeKey(each) === edgeKey(edge));
  for (const [at, edge] of before.edges.entries()) {
    const isLost = !sameIn(after.edges, edge) && !sameIn(edges, edge);
    if (!isLost || !isThere(edge.from) || !isThere(edge.to)) continue;
    const next = edges.findIndex((each) => placeOf(each) > at);
    edges.splice(next === -1 ? edges.length : next, 0, edge);
  }
  const isSame = edges.length === graph.edges.length && edges.every((edge, at) => edge === graph.edges[at]);
  return back.length === 0 && isSame ? graph : { nodes, edges };
}

const isBentLike = (a: CreateEdge, b: CreateEdge) => shareEqual(a.bend, b.bend) === a.bend;

function formerNodes(graph: CreateGraph, before: CreateGraph, after: CreateGraph): CreateNode[] {
  return before.nodes.flatMap((old) => {
    const left = after.nodes.find(({ id }) => id === old.id);
    const now = graph.nodes.find(({ id }) => id === old.id);
    // Deleted; an empty bubble is no loss.
    if (!left) return now || !old.kind ? [] : [old];
    const hadPicture = old.key !== undefined || old.attachment !== undefined;
    if (hadPicture && !hasSamePicture(old, left)) {
      if (!now) return [old];
      if (hasSamePicture(now, left)) return [{ ...old, x: now.x, y: now.y }];
      // One that was only not chosen is still among the versions.
      const isReplaced = left.key === undefined && left.attachment?.id !== old.attachment?.id;
      return isReplaced ? [{ ...old, id: crypto.randomUUID(), ...placeBeside(now, graph.nodes) }] : [];
    }
    const isMoved = !isAt(old, left) && now && isAt(now, left);
    return isMoved ? [{ ...now, x: old.x, y: old.y }] : [];
  });
}

const isAt = (node: Point, { x, y }: Point) => node.x === x && node.y === y;
const hasSamePicture = (a: CreateNode, b: CreateNode) => a.key === b.key && a.attachment?.id === b.attachment?.id;

/** Two nodes have one connection in each direction at most. One with a node that has gone meanwhile nobody could see. */
export function connect(graph: CreateGraph, edge: CreateEdge): CreateGraph {
  const ends = graph.nodes.filter(({ id }) => id === edge.from || id === edge.to);
  if (ends.length < 2 || graph.edges.some((each) => edgeKey(each) === edgeKey(edge))) return graph;
  return { ...graph, edges: [...graph.edges, edge] };
}

/** Leads the newest instruction that flows nowhere yet into a node. */
export function connectInstruction(graph: CreateGraph, to: string): CreateGraph {
  const isFree = ({ id }: CreateNode) => !graph.edges.some(({ from }) => from === id);
  const free = graph.nodes.findLast((node) => node.kind === 'instruction' && isFree(node));
  return free ? connect(graph, { from: free.id, to }) : graph;
}

export function disconnect(graph: CreateGraph, edge: CreateEdge): CreateGraph {
  const edges = graph.edges.filter((each) => edgeKey(each) !== edgeKey(edge));
  return edges.length === graph.edges.length ? graph : { ...graph, edges };
}

/** Gives a connection another way, or its own one again. */
export function bendEdge(graph: CreateGraph, edge: CreateEdge, bend: CreateEdge['bend']): CreateGraph {
  const bent = ({ bend: _, ...rest }: CreateEdge): CreateEdge => (bend ? { ...rest, bend } : rest);
  return { ...graph, edges: graph.edges.map((each) => (edgeKey(each) === edgeKey(edge) ? bent(each) : each)) };
}

const BESIDE = 280;
const BELOW = 230;
const LINES = [0, 1, -1, 2, -2, 3, -3];

/** How far the next one stands from a node: to the right and below, or away from the world's edge. */
export const stepFrom = ({ x, y }: Point): Point => ({
  x: isPlace({ x: x + BESIDE, y: 0 }) ? BESIDE : -BESIDE,
  y: isPlace({ x: 0, y: y + BELOW }) ? BELOW : -BELOW,
});

/** A free place beside a node, as level with it as can be. */
export function placeBeside(node: Point, others: readonly Point[]): Point {
  const { x, y } = onWholeUnits({ x: node.x + stepFrom(node).x, y: node.y });
  const places = LINES.map((line) => ({ x, y: y + line * BELOW })).filter(isPlace);
  return places.find((place) => isFree(place, others)) ?? places[0] ?? { x, y };
}

/** This place, or one beside it when something lies there. */
export const freePlace = (place: Point, others: readonly Point[]): Point =>
  isFree(place, others) ? place : placeBeside(place, others);

const isFree = (place: Point, others: readonly Point[]) =>
  !others.some((other) => Math.abs(other.x - place.x) < NODE_WIDTH + 20 && Math.abs(other.y - place.y) < 210);
