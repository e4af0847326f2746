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
    await postToSession(session.id, 'cancel');
    // What has just begun may be unknown here, and its bubble would seem empty until the next look.
    takeRuns(studio, session.id, (await getSession(session.id)).runs);
  } catch (failure) {
    showFailure(studio, failure);
  }
}
