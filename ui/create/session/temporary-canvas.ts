import { isAnyRunPending } from '../graph/graph-records';
import { isIdle, type Studio, showFailure } from '../studio';
import { postToSession } from './create-requests';
import { flushInstructionDrafts } from './flush-texts';
import { startDraft } from './open-session';
import { listFirst } from './save-session';
import { showRoute } from './session-route';
import { forgetTemporary } from './temporary-entry';

/** Makes a session of it that is listed and stays. */
export async function keepTemporaryCanvas(studio: Studio): Promise<void> {
  const { store, work } = studio;
  const { session } = store.getState();
  if (!session?.temporary || session.draft || !isIdle(studio) || isAnyRunPending(session)) return;
  if (!(await flushInstructionDrafts(studio))) return;
  await work.saves;
  if (store.getState().session?.id !== session.id || !isIdle(studio)) return;
  work.busy = true;
  store.setState({ saving: 'canvas', error: '' });
  try {
    await postToSession(session.id, 'keep');
    const kept = { ...(store.getState().session ?? session), temporary: false };
    store.setState({ session: kept });
    forgetTemporary(studio);
    showRoute(studio, kept);
    listFirst(studio, kept);
  } catch (failure) {
    showFailure(studio, failure);
  } finally {
    work.busy = false;
    store.setState({ saving: undefined });
  }
}

/** Opens the session with this id, or without one a new one. */
type Open = (id: string | undefined) => Promise<void>;

/** Goes on to another session. A temporary canvas asks before it is lost. */
export async function switchSession(studio: Studio, id: string | undefined, open: Open): Promise<void> {
  const { store, work } = studio;
  await work.saves;
  const { session, leaving } = store.getState();
  if (work.busy || leaving || (id !== undefined && id === session?.id)) return;
  if (session?.temporary && !session.draft) store.setState({ leaving: { id, error: '', isDiscarding: false } });
  else await open(id);
}

/** The answer to that question that gives the canvas up. */
export async function discardAndSwitch(studio: Studio, open: Open): Promise<void> {
  const { store, work } = studio;
  const { session, leaving } = store.getState();
  if (!session?.temporary || !leaving || !isIdle(studio)) return;
  work.busy = true;
  store.setState({ leaving: { ...leaving, error: '', isDiscarding: true } });
  try {
    await postToSession(session.id, 'finish');
  } catch (failure) {
    const told = failure instanceof Error && failure.message;
    const error = told || 'Could not discard the canvas. Try again.';
    store.setState({ leaving: { ...leaving, error, isDiscarding: false } });
    return;
  } finally {
    work.busy = false;
  }
  forgetTemporary(studio);
  store.setState({ leaving: undefined, placement: undefined });
  startDraft(studio);
  await open(leaving.id);
}
