import { isRefused } from './chat-requests';

const LONGEST_PAUSE = 15_000;

/** Milliseconds until the next attempt: soon at first, then every 15 seconds. */
export const pauseBefore = (attempt: number) => Math.min(LONGEST_PAUSE, 1000 * 2 ** (attempt - 1));

interface AskOptions {
  /** Asked before each attempt and each answer; without it nothing more happens. */
  isWanted: () => boolean;
  /** After an attempt that will be repeated. */
  failed: (error: unknown) => void;
}

/** Asks until the service answers. A refusal is an answer too, and thrown; nothing when it is no longer wanted. */
export async function askAgain<T>(ask: () => Promise<T>, { isWanted, failed }: AskOptions): Promise<T | undefined> {
  for (let attempt = 1; isWanted(); attempt += 1) {
    try {
      const answer = await ask();
      return isWanted() ? answer : undefined;
    } catch (error) {
      if (!isWanted()) return undefined;
      if (isRefused(error)) throw error;
      failed(error);
    }
    await new Promise((resolve) => setTimeout(resolve, pauseBefore(attempt)));
  }
  return undefined;
}
