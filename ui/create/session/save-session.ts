import type { CreateGraph, CreateSession, CreateSessionSummary } from '@varnok/desktop/shared/service-records';
import { clampNodePosition, isSameRecord } from '../graph/graph-records';
import { type OpenSession, type Studio, showFailure } from '../studio';
import { getSession, patchSession, postSession } from './create-requests';
import { showRoute } from './session-route';
import { beginTemporary } from './temporary-entry';
import { forgetSavedTexts } from './unsaved-texts';

type Update = (session: OpenSession) => OpenSession;

/**
 * Changes the open session and stores it, after all changes before. Answers whether the change
 * is in place. Giving the same session back means that there is nothing to change.
 */
export function saveSession(studio: Studio, update: Update, kind: 'canvas' | 'settings' = 'canvas'): Promise<boolean> {
  const { work, store } = studio;
  const id = store.getState().session?.id;
  const save = work.saves.then(() => store.getState().session?.id === id && storeEdit(studio, update, kind));
  work.saves = save.catch(() => {});
  return save;
}

/** The same for the nodes and connections alone. */
export function saveGraph(studio: Studio, update: (graph: CreateGraph) => CreateGraph, kind?: 'canvas' | 'settings') {
  const change: Update = (session) => {
    const graph = update(session.graph);
    return graph === session.graph ? session : { ...session, graph };
  };
  return saveSession(studio, change, kind);
}

async function storeEdit(studio: Studio, update: Update, kind: 'canvas' | 'settings'): Promise<boolean> {
  const { store } = studio;
  const before = store.getState().session;
  if (!before) return false;
  const updated = update(before);
  if (updated === before) return true;
  const edited = { ...updated, graph: { ...updated.graph, nodes: updated.graph.nodes.map(clampNodePosition) } };
  const chosen = edited.graph.nodes.find((node) => node.kind);
  if (edited.draft && !chosen) {
    store.setState({ session: edited });
    return true;
  }

  store.setState({ session: edited, saving: kind, error: '' });
  try {
    if (edited.draft && chosen) {
      const { id, title, temporary = false } = edited;
      return await takeBegun(studio, await postSession({ id, title, node: chosen, temporary }), edited, kind);
    }
    const { id, title, revision, graph } = edited;
    takeStored(studio, { ...edited, ...(await patchSession(id, { title, revision, graph })) }, kind);
    return true;
  } catch (failure) {
    return await afterFailure(studio, { before, edited, kind, failure });
  } finally {
    store.setState({ saving: undefined });
  }
}

interface FailedEdit {
  before: OpenSession;
  edited: OpenSession;
  kind: 'canvas' | 'settings';
  failure: unknown;
}

/** Perhaps only the answer was lost: the service knows. */
async function afterFailure(studio: Studio, { before, edited, kind, failure }: FailedEdit): Promise<boolean> {
  const { store } = studio;
  const stored = await getSession(edited.id).catch(() => undefined);
  const isStored = stored && stored.title === edited.title && holds(stored, edited);
  if (isStored && edited.draft) return await takeBegun(studio, stored, edited, kind);
  if (isStored) takeStored(studio, { ...edited, ...stored }, kind);
  if (isStored) return true;
  store.setState(({ session }) => ({
    session: stored ?? { ...before, runs: session?.runs ?? before.runs },
  }));
  showFailure(studio, failure);
  return false;
}

const holds = (stored: CreateSession, { draft, graph }: OpenSession) =>
  draft ? stored.graph.nodes.length > 0 : isSameRecord(graph, stored.graph);

/** The service begins a session with one bubble; what else there is follows. */
async function takeBegun(studio: Studio, stored: CreateSession, { graph }: OpenSession, kind: 'canvas' | 'settings') {
  takeNew(studio, stored);
  return graph.nodes.length === 1 || (await storeEdit(studio, (session) => ({ ...session, graph }), kind));
}

function takeNew(studio: Studio, session: CreateSession): void {
  studio.store.setState({ session });
  if (session.temporary) {
    beginTemporary(studio, session.id);
  } else {
    showRoute(studio, session);
    listFirst(studio, session);
  }
}

function takeStored(studio: Studio, stored: OpenSession, kind: 'canvas' | 'settings'): void {
  const { store } = studio;
  store.setState(({ session }) => ({ session: { ...stored, runs: session?.runs ?? stored.runs } }));
  forgetSavedTexts(studio);
  if (kind === 'canvas' && !stored.temporary) listFirst(studio, stored);
}

export function listFirst({ history }: Studio, { id, title, updated_at }: CreateSessionSummary): void {
  history.setState(({ list }) => ({ list: [{ id, title, updated_at }, ...list.filter((entry) => entry.id !== id)] }));
}
