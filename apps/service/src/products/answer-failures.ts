import { ModelError } from '@varnok/common/model-errors';
import { isDiskFull, sentence } from '@varnok/common/sentence';
import { messageOf } from '@varnok/desktop/shared/values';

/** The page knows these sentences and picks what to offer by them. */
const SENTENCES: Record<string, string> = {
  'provider.context-overflow': 'This conversation has reached its context limit. Start a new session.',
  'provider.timeout': 'The model took too long to respond. Try again.',
  'provider.rate-limit': 'The model is busy. Try again shortly.',
};

/** Why an answer or a run failed, as the user reads it. */
export function answerFailure(error: unknown): string {
  if (error instanceof ModelError) {
    const { type = '', status } = error.failure;
    // What one's own server says tells more than any general sentence.
    return (
      SENTENCES[type] ?? (status === 404 ? 'This model is no longer available. Choose another model.' : error.message)
    );
  }
  if (isDiskFull(error)) return sentence(error);
  if (error instanceof Error && error.name === 'TimeoutError') return 'The model took too long to respond. Try again.';
  // Plain errors carry sentences; all others are mistakes, of which the user can make nothing.
  if (error instanceof Error && error.constructor !== Error && error.name !== 'EditingMissing') {
    console.error(error);
    return 'Something went wrong. Try again.';
  }
  return messageOf(error);
}
