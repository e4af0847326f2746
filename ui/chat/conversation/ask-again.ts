import type { Chat } from './chat';
import { isRefused, requestFailure } from './chat-requests';

const LONGEST_PAUSE = 15_000;

/** Milliseconds until the next attempt: soon at first, then every 15 seconds. */
export const pauseBefore = (attempt: number) => Math.min(LONGEST_PAUSE, 1000 * 2 ** (attempt - 1));

/**
 * Asks until the service answers; the alert tells meanwhile what is wrong. A refusal is an
 * answer too, and thrown. Nothing once it is no longer wanted.
 */
export async function askUntilAnswered<T>(
  chat: Chat,
  ask: () => Promise<T>,
  isWanted: () => boolean,
): Promise<T | undefined> {
  let told = '';
  for (let attempt = 1; isWanted(); attempt += 1) {
    try {
      const answer = await ask();
      if (!isWanted()) return undefined;
      if (told && chat.store.getState().error === told) chat.showError('');
      return answer;
    } catch (error) {
      if (!isWanted()) return undefined;
      if (isRefused(error)) throw error;
      told = requestFailure(error);
      chat.showError(told);
    }
    await new Promise((resolve) => setTimeout(resolve, pauseBefore(attempt)));
  }
  return undefined;
}
