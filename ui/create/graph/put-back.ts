import type { CreateEdge, CreateGraph, CreateNode } from '@varnok/desktop/shared/service-records';
import { edgeKey, isSameRecord } from './graph-records';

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
    return isSameRecord(withoutLost(node), withoutLost(left)) ? [] : node;
  });
  const nodes = [...kept, ...before.nodes.filter((old) => !find(after, old) && !find(graph, old))];
  const isThere = ({ from, to }: CreateEdge) => [from, to].every((end) => nodes.some(({ id }) => id === end));

  const sameIn = (all: readonly CreateEdge[], edge: CreateEdge) => all.find((each) => edgeKey(each) === edgeKey(edge));
  const edges = graph.edges.filter(isThere).flatMap((edge) => {
    const [old, left] = [sameIn(before.edges, edge), sameIn(after.edges, edge)];
    return !left || isSameRecord(old, left) || !isSameRecord(edge, left) ? edge : (old ?? []);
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

/** A request that got lost was no change. */
const withoutLost = ({ lost: _, ...node }: CreateNode) => node;

const hasSamePicture = (a: CreateNode, b: CreateNode) => a.key === b.key && isSameRecord(a.attachment, b.attachment);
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
      : !isSameRecord(was?.[field], is?.[field]) && isSameRecord(now[field], is?.[field]),
  );
  return fields.length === 0 ? node : { ...node, ...Object.fromEntries(fields.map((field) => [field, was?.[field]])) };
}
