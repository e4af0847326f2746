import type { CreateEdge, CreateGraph, CreateNode } from '@varnok/desktop/shared/service-records';
import { shareEqual } from '@varnok/shell/lib/share-equal';
import { edgeKey, isMaker, isPlace, NODE_WIDTH, onWholeUnits, type Point } from './graph-records';
import type { AssetOf } from './plan-run';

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
 * Takes a change back, field by field, where the graph is still as that left it; the same graph when it is so nowhere.
 * Given the other way round, it makes the change again.
 */
export function putBack(graph: CreateGraph, before: CreateGraph, after: CreateGraph): CreateGraph {
  const find = ({ nodes }: CreateGraph, { id }: CreateNode) => nodes.find((node) => node.id === id);
  const kept = graph.nodes.flatMap((node) => {
    const [old, left] = [find(before, node), find(after, node)];
    if (!left || old === left) return node;
    if (old) return formerNode(node, old, left);
    return isSame(withoutLost(node), withoutLost(left)) ? [] : node;
  });
  const nodes = [...kept, ...before.nodes.filter((old) => !find(after, old) && !find(graph, old))];
  const isThere = ({ from, to }: CreateEdge) => [from, to].every((end) => nodes.some(({ id }) => id === end));

  const sameIn = (all: readonly CreateEdge[], edge: CreateEdge) => all.find((each) => edgeKey(each) === edgeKey(edge));
  const edges = graph.edges.filter(isThere).flatMap((edge) => {
    const [old, left] = [sameIn(before.edges, edge), sameIn(after.edges, edge)];
    return !left || isSame(old, left) || !isSame(edge, left) ? edge : (old ?? []);
  });
  // Each at its old place: their order is that of what flows in.
  const placeOf = (edge: CreateEdge) => before.edges.findIndex((each) => edgeKey(each) === edgeKey(edge));
  for (const [at, edge] of before.edges.entries()) {
    if (sameIn(after.edges, edge) || sameIn(edges, edge) || !isThere(edge)) continue;
    const next = edges.findIndex((each) => placeOf(each) > at);
    edges.splice(next === -1 ? edges.length : next, 0, edge);
  }
  return isSameList(nodes, graph.nodes) && isSameList(edges, graph.edges) ? graph : { nodes, edges };
}

const isSameList = <T>(a: readonly T[], b: readonly T[]) =>
  a.length === b.length && a.every((item, at) => item === b[at]);

/** As the service would tell them, without members that are undefined. */
function isSame(a: unknown, b: unknown): boolean {
  const [one, other]: unknown[] = JSON.parse(JSON.stringify([a, b]));
  return shareEqual(one, other) === one;
}

/** A request that got lost was no change. */
const withoutLost = ({ lost: _, ...node }: CreateNode) => node;

const hasSamePicture = (a: CreateNode, b: CreateNode) => a.key === b.key && isSame(a.attachment, b.attachment);
/** All that tells of one picture changes together. */
const PICTURE: ReadonlySet<string> = new Set<keyof CreateNode>([
  'key',
  'prompt',
  'settings',
  'refs',
  'before',
  'attachment',
  'name',
]);

function formerNode(node: CreateNode, old: CreateNode, left: CreateNode): CreateNode {
  const isOtherPicture = !hasSamePicture(old, left);
  const now: Record<string, unknown> = { ...node };
  const [was, is]: Record<string, unknown>[] = [withoutLost(old), withoutLost(left)];
  const fields = Object.keys({ ...was, ...is }).filter((field) =>
    isOtherPicture && PICTURE.has(field)
      ? hasSamePicture(node, left)
      : !isSame(was?.[field], is?.[field]) && isSame(now[field], is?.[field]),
  );
  return fields.length === 0 ? node : { ...node, ...Object.fromEntries(fields.map((field) => [field, was?.[field]])) };
}

/**
 * Connects two nodes. Where a connection leads back already, it turns: in a circle nothing could be made. Only of two
 * that have something each can be made out of the other. One with a node that has gone meanwhile nobody could see.
 */
export function connect(graph: CreateGraph, drawn: CreateEdge, asset: AssetOf = () => undefined): CreateGraph {
  const edge = leadWords(graph, drawn, asset);
  const ends = graph.nodes.filter(({ id }) => id === edge.from || id === edge.to);
  if (ends.length < 2 || graph.edges.some((each) => edgeKey(each) === edgeKey(edge))) return graph;
  const isCircle = !ends.every((node) => asset(node));
  const others = graph.edges.filter(({ from, to }) => !isCircle || from !== edge.to || to !== edge.from);
  return { ...graph, edges: [...others, edge] };
}

/** Has all connections of a node lead as they should, now that its kind is known. */
export const leadAllWords = (graph: CreateGraph, id: string, asset: AssetOf): CreateGraph => ({
  ...graph,
  edges: graph.edges.map((edge) => ([edge.from, edge.to].includes(id) ? leadWords(graph, edge, asset) : edge)),
});

/** An instruction drawn out of a bubble that is empty and has no other one is meant for it: there is nothing to get. */
function leadWords({ nodes, edges }: CreateGraph, edge: CreateEdge, asset: AssetOf): CreateEdge {
  const isInstruction = (id: string) => nodes.some((node) => node.id === id && node.kind === 'instruction');
  const source = nodes.find(({ id }) => id === edge.from);
  if (!source || !isMaker(source) || asset(source) || !isInstruction(edge.to)) return edge;
  const hasOther = edges.some(({ from, to }) => to === source.id && from !== edge.to && isInstruction(from));
  return hasOther ? edge : { from: edge.to, to: edge.from };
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
