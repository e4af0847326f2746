import type { CreateEdge, CreateGraph, CreateNode } from '@varnok/desktop/shared/service-records';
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
