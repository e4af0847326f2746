import type { CreateEdge, CreateGraph, CreateNode } from '@varnok/desktop/shared/service-records';
import { putBack } from '../graph/put-back';
import { saveGraph } from '../session/save-session';
import { canAct, type Studio, type StudioState } from '../studio';

type Change = (graph: CreateGraph) => CreateGraph;

interface Step {
  session: string;
  before: CreateGraph;
  after: CreateGraph;
}

/**
 * What was done on all canvases since the window opened and what was taken back of it, newest last. It outlives the
 * screen: one looks into Chat and comes back.
 */
const steps: Record<'done' | 'undone', readonly Step[]> = { done: [], undone: [] };

/** Makes a change that can be taken back; `was` leads to what it began with, if some of it has been saved before. */
export async function saveStep(
  studio: Studio,
  change: Change,
  { was = (graph) => graph, kind }: { was?: Change; kind?: 'settings' } = {},
): Promise<boolean> {
  const { session } = studio.store.getState();
  let step: Step | undefined;
  const isSaved = await saveGraph(
    studio,
    (graph) => {
      const next = change(graph);
      const [before, after] = [withoutNew(was(graph)), withoutNew(next)];
      if (session && putBack(after, before, after) !== after) {
        // At once: who takes it back may be quicker than the service.
        step = { session: session.id, before, after };
        steps.done = [...steps.done, step];
        steps.undone = steps.undone.filter((each) => each.session !== session.id);
      }
      return next;
    },
    kind,
  );
  if (!isSaved) steps.done = steps.done.filter((each) => each !== step);
  return isSaved;
}

/** A bubble that is nothing yet comes and goes by itself. It counts from when something is made of it. */
function withoutNew({ nodes, edges }: CreateGraph): CreateGraph {
  const known = new Set(nodes.filter(({ kind }) => kind).map(({ id }) => id));
  return {
    nodes: nodes.filter(({ id }) => known.has(id)),
    edges: edges.filter(({ from, to }) => known.has(from) && known.has(to)),
  };
}

/** Takes back the last change on the open canvas of which something is left. */
export async function undoLast(studio: Studio): Promise<void> {
  const { session, orbit } = studio.store.getState();
  const open = session?.graph.nodes.find(({ id }) => id === orbit?.node);
  // One that is nothing yet goes with its ring.
  if (open && !open.kind) studio.store.setState({ orbit: undefined });
  else await turnBack(studio, 'done', 'undone');
}
/** Makes the last change again that was taken back. */
export const redoLast = (studio: Studio) => turnBack(studio, 'undone', 'done');

async function turnBack(studio: Studio, from: keyof typeof steps, to: keyof typeof steps): Promise<void> {
  if (!canAct(studio)) return;
  const { store } = studio;
  const id = store.getState().session?.id;
  let last: Step | undefined;
  let back: Step | undefined;
  const isSaved = await saveGraph(studio, (graph) => {
    const without = ({ before, after }: Step) => putBack(graph, before, after);
    // Only now: what was done just before may have waited for its turn, too.
    last = steps[from].findLast((step) => step.session === id && without(step) !== graph);
    if (!last || isInUse(store.getState(), graph, without(last))) return graph;
    back = { ...last, before: last.after, after: last.before };
    steps[from] = steps[from].filter((step) => step !== last);
    steps[to] = [...steps[to], back];
    return without(last);
  });
  if (!isSaved && last && back) {
    steps[from] = [...steps[from], last];
    steps[to] = steps[to].filter((step) => step !== back);
  }
  store.setState((now) => closeLost(now, last?.after.nodes ?? []));
}

/** Nothing stays open for what has gone of these. A bubble that was begun meanwhile may still wait to be saved. */
function closeLost({ session, orbit, inspected }: StudioState, nodes: readonly CreateNode[]): Partial<StudioState> {
  const has = (all: readonly CreateNode[] | undefined, node: string | undefined) => all?.some(({ id }) => id === node);
  const isThere = (node: string | undefined) => has(session?.graph.nodes, node) || !has(nodes, node);
  return {
    selection: undefined,
    orbit: isThere(orbit?.node) ? orbit : undefined,
    inspected: isThere(inspected) ? inspected : undefined,
  };
}

/** These can change while something is made of a node or in it: what is being made has its words. */
const isFreeField = (field: string) => ['x', 'y', 'prompt'].includes(field);

/** Whether something that is being made needs what would change. */
function isInUse({ locked }: StudioState, now: CreateGraph, next: CreateGraph): boolean {
  const isChanged = (node: CreateNode) => {
    const [one, other]: Record<string, unknown>[] = [{ ...node }, { ...next.nodes.find(({ id }) => id === node.id) }];
    return Object.keys({ ...one, ...other }).some((field) => !isFreeField(field) && one?.[field] !== other?.[field]);
  };
  const isNeeded = ({ from, to }: CreateEdge) => locked.has(from) || locked.has(to);
  const edges = [...now.edges, ...next.edges].filter((edge) => !now.edges.includes(edge) || !next.edges.includes(edge));
  return now.nodes.some((node) => locked.has(node.id) && isChanged(node)) || edges.some(isNeeded);
}
