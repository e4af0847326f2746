import { takeBackLost } from '../graph/generations';
import { fitCreateView } from '../scene/stage-view';
import { isIdle, NOTHING_OPEN, type OpenSession, type Studio, showFailure } from '../studio';
import { getSession, isGone, listSessions } from './create-requests';
import { CUT_OFF, takeCutOff } from './cut-off';
import { flushInstructionDrafts } from './flush-texts';
import { sessionInAddress, showRoute } from './session-route';
import { forgetTemporary, resumeTemporary, temporaryId } from './temporary-entry';
import { unsavedTexts } from './unsaved-texts';
import { rememberedView } from './view-memory';

const GONE = 'This temporary canvas has expired or was discarded.';
/** How long until a list that didn't come is asked for again: at first, and at most. */
const FIRST_RETRY_MS = 1000;
const LAST_RETRY_MS = 15_000;

/** Opens a session: the given one, with null a new one, else the one that the address names, else the newest. */
export async function loadSession(studio: Studio, id?: string | null, retry = FIRST_RETRY_MS): Promise<void> {
  const { work, store, gone } = studio;
  if (!isIdle(studio)) return;
  // What can't be stored now is kept with its session.
  await flushInstructionDrafts(studio);
  if (!isIdle(studio) || gone.aborted) return;
  work.busy = true;
  // A further try changes nothing on screen until it succeeds: what was told stays, what was dismissed doesn't return.
  const isFirst = retry === FIRST_RETRY_MS;
  if (isFirst) store.setState({ ...NOTHING_OPEN, isLoading: true, error: '' });
  const told = store.getState().error;
  try {
    await refreshList(studio);
    await openFound(studio, id);
    store.setState(({ error }) => (error === told ? { error: '' } : {}));
  } catch (failure) {
    if (gone.aborted) return;
    if (isFirst || told) showFailure(studio, failure);
    askAgain(studio, id, retry);
  } finally {
    work.busy = false;
    store.setState({ isLoading: false });
  }
}

async function refreshList({ store, history }: Studio): Promise<void> {
  const { sessions, image, video } = await listSessions();
  history.setState({ list: sessions });
  store.setState({ capabilities: { image, video } });
}

/** Until there was an answer, neither the history nor what can be made is known. */
function askAgain(studio: Studio, id: string | null | undefined, delay: number): void {
  const { store, gone } = studio;
  const next = Math.min(2 * delay, LAST_RETRY_MS);
  const timer = setTimeout(async () => {
    const { session, capabilities } = store.getState();
    const isKnown = capabilities.image || capabilities.video;
    if (session && isKnown) return;
    if (!session && isIdle(studio)) {
      await loadSession(studio, id, next);
    } else {
      await refreshList(studio).catch(() => askAgain(studio, id, next));
    }
  }, delay);
  gone.addEventListener('abort', () => clearTimeout(timer));
}

async function openFound(studio: Studio, id: string | null | undefined): Promise<void> {
  if (id === null) return startDraft(studio);
  const { store, history, gone } = studio;
  const named = id ?? sessionInAddress(studio);
  const isTemporary = id === undefined && named !== undefined && named === temporaryId(studio);
  const newest = () => history.getState().list[0]?.id;
  const chosen = named ?? newest();
  if (chosen === undefined) return startDraft(studio);

  let session: OpenSession | undefined;
  try {
    session = await getSession(chosen);
  } catch (failure) {
    if (id !== undefined || !isGone(failure)) throw failure;
  }
  // Who let go of a bubble meanwhile changed the canvas before: its answer would bring that back.
  await studio.work.saves;
  if (gone.aborted) return;
  if (session) {
    if (isTemporary && !session.temporary) forgetTemporary(studio);
    show(studio, session);
  } else if (isTemporary) {
    forgetTemporary(studio);
    startDraft(studio);
    store.setState({ error: GONE });
  } else {
    // The address outlives its session, and even the account.
    const other = newest();
    if (other === undefined || other === chosen) startDraft(studio);
    else show(studio, await getSession(other));
  }
}

function show(studio: Studio, stored: OpenSession): void {
  const { store, scene, userId } = studio;
  const nodes = stored.graph.nodes.map((node) => takeBackLost(stored, node));
  const session = { ...stored, graph: { ...stored.graph, nodes } };
  store.setState({ session, texts: unsavedTexts(userId, session) });
  if (takeCutOff(studio, session)) store.setState({ error: CUT_OFF });
  scene.setView(rememberedView(session.id) ?? fitCreateView(nodes, scene.size));
  showRoute(studio, session);
  if (session.temporary) resumeTemporary(studio, session.id);
}

/** An empty canvas that the service hears of once there is something on it. */
export function startDraft(studio: Studio): void {
  const { store, scene } = studio;
  const session: OpenSession = {
    id: crypto.randomUUID(),
    title: 'Untitled session',
    updated_at: '',
    revision: 0,
    graph: { nodes: [], edges: [] },
    runs: [],
    draft: true,
  };
  store.setState({ texts: {}, session });
  showRoute(studio, session);
  scene.setView(fitCreateView([], scene.size));
}

export async function newSession(studio: Studio): Promise<void> {
  const { store } = studio;
  if (!isIdle(studio)) return;
  await flushInstructionDrafts(studio);
  // Also what was changed while that took its time.
  await studio.work.saves;
  if (!isIdle(studio)) return;
  store.setState({ ...NOTHING_OPEN, error: '' });
  if (!store.getState().session?.draft) startDraft(studio);
}
