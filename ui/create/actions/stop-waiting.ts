import { getSession, postToSession } from '../session/create-requests';
import { takeRuns } from '../session/follow-session';
import { type Studio, showFailure } from '../studio';

/** Ends the sequence, and what the service is making. */
export async function stopWaiting(studio: Studio): Promise<void> {
  const { store, work } = studio;
  const { session } = store.getState();
  if (!session) return;
  work.sequence?.abort(new Error('Sequence cancelled.'));
  try {
    await cancelRuns(studio, session.id);
  } catch (failure) {
    showFailure(studio, failure);
  }
}

/** Has the service stop whatever it makes for a session. */
export async function cancelRuns(studio: Studio, session: string): Promise<void> {
  await postToSession(session, 'cancel');
  // What has just begun may be unknown here, and its bubble would seem empty until the next look.
  takeRuns(studio, session, (await getSession(session)).runs);
}
