import { postToSession } from '../session/create-requests';
import { type Studio, showFailure } from '../studio';

/** Ends the sequence, and what the service is making. */
export async function stopWaiting(studio: Studio): Promise<void> {
  const { store, work } = studio;
  const { session } = store.getState();
  if (!session) return;
  work.sequence?.abort(new Error('Sequence cancelled.'));
  try {
    await postToSession(session.id, 'cancel');
  } catch (failure) {
    showFailure(studio, failure);
  }
}
