import type { UpdateSource } from '../host/application-host';
import { createUpdates } from '../host/updates';
import { messageOf } from '../shared/values';
import { findInstallation } from './installation';

/** Time for the answer to leave this process. */
const LEAVE_MS = 100;

/** Prepares one update for the shell, which names the local feed and gets the update's description. */
async function prepare(source: UpdateSource): Promise<object> {
  const installation = findInstallation(import.meta.dirname);
  if (!installation) throw new Error('Only an installed application can be updated');
  return { update: await createUpdates(installation).prepare(source) };
}

process.once('message', async (source) => {
  // The shell alone can send anything here.
  const answer = await prepare(source as UpdateSource).catch((error: unknown) => ({
    error: messageOf(error),
  }));
  process.send?.(answer);
  setTimeout(() => process.exit(), LEAVE_MS);
});
