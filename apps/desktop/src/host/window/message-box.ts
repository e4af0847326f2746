import type { Question } from '../application-host';
import type { CallWorld } from './call-hidden-world';

let lastId = 0;

/** Asks over the page; a cancelled signal closes the question, whose answer is then the cancel button. */
export async function askQuestion(call: CallWorld, question: Question, signal?: AbortSignal): Promise<number> {
  if (signal?.aborted) return question.cancel;
  const id = ++lastId;
  const dismiss = () => void call('dismiss', id).catch(() => undefined);
  signal?.addEventListener('abort', dismiss, { once: true });
  try {
    return await call('ask', id, question);
  } finally {
    signal?.removeEventListener('abort', dismiss);
  }
}
