import type { CreateEdge, CreateGraph, CreateNode } from '@varnok/desktop/shared/service-records';
import {
  changeNode,
  connect,
  connectInstruction,
  freePlace,
  leadAllWords,
  placeBeside,
  removeNodes,
} from '../graph/edit-graph';
import { isInWorld, type Point, placeAround, resultOf } from '../graph/graph-records';
import type { AssetOf } from '../graph/plan-run';
import { toWorld } from '../scene/scene';
import { saveGraph } from '../session/save-session';
import { canAct, type Studio, type StudioState } from '../studio';
import { isLocked, nodeOf } from './node-actions';
import { saveStep } from './undo';

const assetIn =
  ({ session }: Pick<StudioState, 'session'>): AssetOf =>
  (node) =>
    session && resultOf(session, node);

/** Adds a bubble at a point of the stage and offers what it may become. */
export async function addNodeAt(studio: Studio, point: Point): Promise<void> {
  const { view } = studio.scene;
  if (!isInWorld(toWorld(view, point))) return;
  await addNode(studio, placeAround(toWorld(view, withRoomForActions(studio, point))));
}

/** Adds a bubble in the middle of the stage, or beside what lies there. */
export async function addNodeInMiddle(studio: Studio): Promise<void> {
  const { view, size } = studio.scene;
  const middle = placeAround(toWorld(view, { x: size.width / 2, y: size.height / 2 }));
  await addNode(studio, freePlace(middle, studio.store.getState().session?.graph.nodes ?? []), true);
}

async function addNode(studio: Studio, place: Point, byKey = false): Promise<void> {
  if (!canAct(studio)) return;
  studio.store.setState({ inspected: undefined, selection: undefined });
  const node: CreateNode = { id: crypto.randomUUID(), ...place };
  await addWithActions(studio, node, (graph) => ({ ...graph, nodes: [...graph.nodes, node] }), byKey);
}

/** Stage pixels around a bubble that its ring takes. */
function withRoomForActions({ scene }: Studio, { x, y }: Point): Point {
  const reach = Math.max(124, 71 * scene.view.scale + 64) + 56;
  const inside = (value: number, size: number) => {
    const margin = Math.min(reach, size / 2 - 4);
    return Math.max(margin, Math.min(size - margin, value));
  };
  return { x: inside(x, scene.size.width), y: inside(y, scene.size.height) };
}

/** The ring opens at once: a bubble without one would be taken away again. */
async function addWithActions(
  studio: Studio,
  { id }: CreateNode,
  add: (graph: CreateGraph) => CreateGraph,
  byKey = false,
): Promise<void> {
  const { store } = studio;
  // First in turn: the bubble that a connection comes from may have had the ring.
  const saving = saveGraph(studio, add);
  store.setState({ orbit: { node: id, contextual: true, byKey } });
  if (await saving) return;
  store.setState(({ orbit }) => (orbit?.node === id ? { orbit: undefined } : {}));
}

/** Makes something of a bubble that was nothing yet. */
export async function chooseNodeKind(
  studio: Studio,
  id: string,
  kind: 'instruction' | 'image' | 'video',
): Promise<void> {
  const { store } = studio;
  const isInstruction = kind === 'instruction';
  // Without a pointer nobody draws a connection: what has been written flows into what is chosen next.
  const takesText = !isInstruction && store.getState().orbit?.byKey;
  const saving = saveStep(studio, (graph) => {
    const known = changeNode(graph, id, (node) => ({ ...node, kind, instructionInput: !isInstruction }));
    const chosen = leadAllWords(known, id, assetIn(store.getState()));
    return takesText ? connectInstruction(chosen, id) : chosen;
  });
  // Only now: a bubble without ring and kind would be taken away. Who writes doesn't wait for the service.
  store.setState({ orbit: undefined, attachTo: undefined, ...(isInstruction ? { edited: id } : {}) });
  const isSaved = await saving;
  const state = store.getState();
  if (isInstruction) {
    // What was written meanwhile shows again with the next try.
    if (isSaved) return;
    if (state.edited === id) store.setState({ edited: undefined });
    if (nodeOf(state, id) && !state.orbit) store.setState({ orbit: { node: id, contextual: true } });
    return;
  }
  // Who has gone on meanwhile isn't called back, or a bubble just begun elsewhere would lose its ring and go.
  if (!isSaved || !nodeOf(state, id) || state.orbit || state.edited || state.inspected || state.selection) return;
  store.setState({ orbit: { node: id, contextual: false } });
}

/** Ends a connection that was drawn out of a bubble: at another one, or at a new one in the free. */
export async function connectTo(
  studio: Studio,
  from: CreateNode,
  to: CreateNode | undefined,
  point: Point,
): Promise<void> {
  const state = studio.store.getState();
  if (!state.session || !isInWorld(point) || (to && isLocked(state, to.id))) return;
  const reference = resultOf(state.session, from);
  const edgeTo = (id: string): CreateEdge => ({ from: from.id, to: id, ...(reference ? { reference } : {}) });
  if (to) {
    await saveStep(studio, (graph) => connect(graph, edgeTo(to.id), assetIn(state)));
    return;
  }
  const node: CreateNode = { id: crypto.randomUUID(), ...placeAround(point) };
  await addWithActions(studio, node, (graph) => connect({ ...graph, nodes: [...graph.nodes, node] }, edgeTo(node.id)));
}

/** Leads a clip on to a new bubble beside it. */
export async function connectResult(studio: Studio, from: CreateNode): Promise<void> {
  const state = studio.store.getState();
  const reference = state.session && resultOf(state.session, from);
  if (!state.session || !reference || isLocked(state, from.id) || !canAct(studio)) return;
  const node: CreateNode = { id: crypto.randomUUID(), ...placeBeside(from, state.session.graph.nodes) };
  await addWithActions(studio, node, (graph) =>
    connect({ ...graph, nodes: [...graph.nodes, node] }, { from: from.id, to: node.id, reference }),
  );
}

/**
 * Nothing was made of it, and nothing begins there: whoever leads it on will choose later. One that
 * couldn't be stored as an instruction may have words already.
 */
const isUnchosen = ({ session, texts }: StudioState, { id, kind, prompt }: CreateNode) =>
  !kind && !prompt && !texts[id] && !session?.graph.edges.some(({ from }) => from === id);

/** Takes away bubbles of which nothing was made, once nobody asks any more what they are to be. */
export function sweepUnchosen(studio: Studio): () => void {
  const { store, work } = studio;
  const swept = new Set<string>();
  return store.subscribe((state) => {
    const { session, isLoading, saving, orbit, edited, attaching, attachTo, placement } = state;
    if (!session || isLoading || saving || work.busy || attaching || placement) return;
    const left = session.graph.nodes.filter(
      (node) => isUnchosen(state, node) && ![orbit?.node, edited, attachTo].includes(node.id) && !swept.has(node.id),
    );
    if (left.length === 0) return;
    for (const { id } of left) swept.add(id);
    void saveGraph(studio, (graph) => {
      const isLeft = (node: CreateNode) => isUnchosen(store.getState(), node) && left.some(({ id }) => id === node.id);
      const gone = new Set(graph.nodes.filter(isLeft).map(({ id }) => id));
      for (const { id } of left) if (!gone.has(id)) swept.delete(id);
      return removeNodes(graph, gone);
    });
  });
}
