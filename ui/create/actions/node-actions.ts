import {
  type CreateEdge,
  type CreateGraph,
  type CreateNode,
  isPendingState,
} from '@varnok/desktop/shared/service-records';
import { bendEdge, changeNode, disconnect, removeNodes } from '../graph/edit-graph';
import { takeBackFailed } from '../graph/generations';
import { type Point, runOf } from '../graph/graph-records';
import { settingsOf } from '../graph/settings';
import { saveGraph, saveSession } from '../session/save-session';
import { canAct, type Studio, type StudioState } from '../studio';
import { saveStep } from './undo';

type Locks = Pick<StudioState, 'locked'>;

export const nodeOf = ({ session }: Pick<StudioState, 'session'>, id: string | undefined) =>
  session?.graph.nodes.find((node) => node.id === id);

/** A node rests while something is made of it or in it. */
export const isLocked = ({ locked }: Locks, id: string) => locked.has(id);
export const isEdgeLocked = (state: Locks, { from, to }: CreateEdge) => isLocked(state, from) || isLocked(state, to);

/** Something is being made in a node, or has just been asked for: then the service has no run with its key yet. */
export function isBeingMade({ session, isRunning, locked }: StudioState, node: CreateNode): boolean {
  const run = session && runOf(session, node);
  return run ? isPendingState(run.status) : isRunning && node.key !== undefined && locked.has(node.id);
}

/** Saves where a node lies. It may also be moved while something is made of it. */
export const moveNode = (studio: Studio, id: string, { x, y }: Point) =>
  saveStep(studio, (graph) => changeNode(graph, id, (node) => ({ ...node, x, y })));

/** Saves an instruction. Whoever leaves it tells what it was `before`: all that was written is one change. */
export function saveText(studio: Studio, id: string, text: string, before?: Pick<CreateNode, 'prompt'>): void {
  const write = (prompt: string | undefined) => (graph: CreateGraph) =>
    changeNode(graph, id, (node) => (node.prompt === prompt ? node : { ...node, prompt }));
  if (before) void saveStep(studio, write(text), { was: write(before.prompt) });
  else void saveGraph(studio, write(text));
}

/** Opens the ring of actions of a bubble; `contextual` is that of a right click. */
export function openActionsOf(studio: Studio, id: string, contextual: boolean): void {
  if (!canAct(studio)) return;
  const { session } = studio.store.getState();
  studio.store.setState({ orbit: { node: id, contextual }, inspected: undefined, selection: undefined });
  // Whoever presses a failed bubble has read why.
  const node = nodeOf({ session }, id);
  if (session && node && takeBackFailed(session, node) !== node) {
    void saveGraph(studio, (graph) => changeNode(graph, id, (each) => takeBackFailed(session, each)));
  }
}

export async function deleteNode(studio: Studio, id: string): Promise<boolean> {
  const { store } = studio;
  if (isLocked(store.getState(), id)) return false;
  store.setState(({ selection, inspected }) => ({
    orbit: undefined,
    selection: selection && [selection.edge.from, selection.edge.to].includes(id) ? undefined : selection,
    inspected: inspected === id ? undefined : inspected,
  }));
  return await saveStep(studio, (graph) => removeNodes(graph, new Set([id])));
}

export function removeEdge(studio: Studio, edge: CreateEdge): Promise<boolean> {
  studio.store.setState({ selection: undefined });
  return saveStep(studio, (graph) => disconnect(graph, edge));
}

/** Stores another way for a connection; without one it takes its own again. */
export function commitBend(studio: Studio, edge: CreateEdge, bend: CreateEdge['bend']): Promise<boolean> {
  studio.store.setState({ selection: undefined });
  return saveStep(studio, (graph) => bendEdge(graph, edge, bend));
}

export async function changeNodeSetting(studio: Studio, id: string, key: string, value: unknown): Promise<void> {
  if (isLocked(studio.store.getState(), id)) return;
  const change = (node: CreateNode) => {
    const settings = settingsOf({ kind: node.kind, settings: { ...node.settings, [key]: value } });
    return { ...node, settings };
  };
  await saveStep(studio, (graph) => changeNode(graph, id, change), { kind: 'settings' });
}

export async function renameSession(studio: Studio, name: string): Promise<void> {
  const title = name.trim();
  if (title) await saveSession(studio, (session) => (session.title === title ? session : { ...session, title }));
}
