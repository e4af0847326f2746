import type { CreateNode } from '@varnok/desktop/shared/service-records';
import type { Studio } from '../studio';
import { saveGraph } from './save-session';

/** The nodes with their instructions as they are being written. */
export const withTexts = (nodes: CreateNode[], texts: Readonly<Record<string, string>>) =>
  nodes.map((node) => {
    const text = node.kind === 'instruction' ? texts[node.id] : undefined;
    return text === undefined || text === (node.prompt ?? '') ? node : { ...node, prompt: text };
  });

/** Stores all instructions that are not stored yet; answers whether none is left. */
export function flushInstructionDrafts(studio: Studio): Promise<boolean> {
  const { texts } = studio.store.getState();
  return saveGraph(studio, (graph) => {
    const nodes = withTexts(graph.nodes, texts);
    return nodes.every((node, at) => node === graph.nodes[at]) ? graph : { ...graph, nodes };
  });
}
