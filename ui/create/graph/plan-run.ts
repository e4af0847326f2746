import type { CreateEdge, CreateGraph, CreateNode, CreateReference } from '@varnok/desktop/shared/service-records';
import { edgeKey } from './graph-records';
import { type CreatePayload, hasPayload, mergePayloads, payloadOf, withNodePrompt } from './payloads';
import {
  type InputContract,
  inputContractFor,
  splitPayload,
  validateInputs,
  withNodeAttachment,
} from './run-contracts';

/** The part of a graph that feeds one node. */
export interface GraphWalk {
  target: string;
  /** Each after all that feed it. */
  nodes: readonly CreateNode[];
  edges: readonly CreateEdge[];
}

/** The content a node has already. */
export type AssetOf = (node: CreateNode) => CreateReference | undefined;

export interface ContractPlan {
  /** Of the nodes that something could be made in. */
  contracts: ReadonlyMap<string, InputContract>;
  /** What each node will get, in the order in which it uses it. */
  orders: ReadonlyMap<string, CreatePayload>;
  generating: ReadonlySet<string>;
}

/** All that the target is made of: what is seen is used as it is, and nothing behind it is looked at. */
export function walkGraph({ nodes, edges }: CreateGraph, target: string, asset: AssetOf): GraphWalk {
  const table = new Map(nodes.map((node) => [node.id, asMaker(node)]));
  const finished = new Map<string, CreateNode>();
  const walked = new Map<string, CreateEdge>();
  const visit = (id: string, path: ReadonlySet<string>) => {
    if (path.has(id)) throw new Error('Remove the circular connection before generating.');
    if (finished.has(id)) return;
    const node = table.get(id);
    if (!node?.kind) throw new Error('Choose an action for every connected bubble first.');
    const onPath = new Set([...path, id]);
    for (const edge of id === target || !asset(node) ? edges : []) {
      if (edge.to !== id) continue;
      visit(edge.from, onPath);
      walked.set(edgeKey(edge), edge);
    }
    finished.set(id, node);
  };
  visit(target, new Set());
  return { target, nodes: [...finished.values()], edges: [...walked.values()] };
}

/** A node and all that it is made of, whether or not that could be made again. */
export function sourcesOf({ nodes, edges }: CreateGraph, target: string, asset: AssetOf): ReadonlySet<string> {
  const found = new Set([target]);
  // This also comes to those that are added meanwhile.
  for (const id of found) {
    const node = nodes.find((each) => each.id === id);
    if (id !== target && node && asset(node)) continue;
    for (const { from, to } of edges) if (to === id) found.add(from);
  }
  return found;
}

/** Older sessions have a kind of their own for attached pictures. */
const asMaker = (node: CreateNode): CreateNode => (node.kind === 'attachment' ? { ...node, kind: 'image' } : node);

export const edgesInto = ({ edges }: Pick<GraphWalk, 'edges'>, { id }: CreateNode) =>
  edges.filter(({ to }) => to === id);

/** Who makes something out of what. Throws what has to be changed before anything can move. */
export function planContracts(walk: GraphWalk, asset: AssetOf): ContractPlan {
  const contracts = new Map<string, InputContract>();
  const orders = new Map<string, CreatePayload>();
  const generating = new Set<string>();
  const outputs = new Map<string, CreatePayload>();

  const outputOf = (node: CreateNode, input: CreatePayload): CreatePayload => {
    if (node.kind === 'instruction') {
      const output = withNodePrompt(node, input);
      if (!hasPayload(output)) throw new Error('Connect an instruction with text before sending.');
      return output;
    }
    // Something is made only where something flows in.
    if (edgesInto(walk, node).length === 0) {
      const own = asset(node);
      if (!own) throw new Error('Attach an image or connect an instruction before generating.');
      return payloadOf(own);
    }
    const contract = inputContractFor(node, input);
    contracts.set(node.id, contract);
    const { accepted, passing } = splitPayload(input, contract);
    if (!hasPayload(accepted) && hasPayload(passing)) return mergePayloads([passing, payloadOf(asset(node))]);
    const complete = withNodeAttachment(node, accepted, contract);
    validateInputs(node, complete, contract);
    generating.add(node.id);
    return mergePayloads([passing, payloadOf(placeholderOf(node, contract))]);
  };

  for (const node of walk.nodes) {
    const input = mergePayloads(edgesInto(walk, node).map(({ from }) => outputs.get(from) ?? payloadOf()));
    orders.set(node.id, input);
    outputs.set(node.id, outputOf(node, input));
  }
  return { contracts, orders, generating };
}

/** Stands for what a node will make. */
export const placeholderOf = ({ id }: CreateNode, { output }: InputContract): CreateReference => ({ kind: output, id });
