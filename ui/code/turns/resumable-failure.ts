/*
 * Decides whether failed agent work can be taken up again and answers with the id of the message
 * that failed. First come the conditions that must all hold: the newest message that counts
 * carries an error, its tools have completed, and the kind of error passes. After that one of
 * three grounds is enough: the code of an outside failure, a listed provider type, or a known code
 * in the response body.
 */
import { isPlainObject, optionalString } from '@varnok/desktop/shared/values';
import { classifyChatError } from '@varnok/shell/errors/classify';
import type { ErrorKind } from '@varnok/shell/errors/error-kinds';

/** They pass by themselves, or once the user has put a key or an address right. */
const PASSING: readonly ErrorKind[] = [
  'busy',
  'unavailable',
  'timeout',
  'connection',
  'interrupted',
  'internal',
  'unknown',
  'request',
  'retired',
  'signin',
];
const RESUMABLE_TYPES = [
  'provider.transport',
  'provider.invalid-output',
  'provider.timeout',
  'provider.invalid-request',
];
const MAX_BODY = 65_536;

/** The agent's newest message when the Code host can go on where it failed. Messages come newest first. */
export function canResumeFailure(messages: readonly unknown[]): string | undefined {
  // A failed idle message is skipped, because it would otherwise hide the error behind it. A newer
  // user message, or an idle one with another outcome, is found first and rules out resuming.
  const newest = messages.find(
    (message) =>
      isPlainObject(message) &&
      (message.type === 'assistant' ||
        message.type === 'user' ||
        (message.type === 'idle' && message.outcome !== 'failed')),
  );
  if (!isPlainObject(newest) || newest.type !== 'assistant' || !isPlainObject(newest.error)) return undefined;
  const id = optionalString(newest.id);
  const { error } = newest;
  // The kind can overrule a listed type: provider.timeout with the code varnok_quota is not
  // resumable.
  if (!id || !toolsFinished(newest.content) || !PASSING.includes(classifyChatError(error).kind)) return undefined;
  // A full disk, for one, has nothing to do with the model.
  const isOutside = error.code === 'varnok_unknown';
  return isOutside || RESUMABLE_TYPES.includes(String(error.type)) || hostCanResume(error) ? id : undefined;
}

function toolsFinished(content: unknown): boolean {
  // Content that is no list counts as having no tools to wait for.
  if (!Array.isArray(content)) return true;
  return content
    .filter((part) => isPlainObject(part) && part.type === 'tool')
    .every((part) => isPlainObject(part.state) && part.state.status === 'completed');
}

function hostCanResume(error: Record<string, unknown>): boolean {
  const code = errorCode(isPlainObject(error.response) ? error.response.body : undefined);
  // Number() also accepts a status given as text, such as '429'. The recovery codes below need the
  // number 503 itself.
  if (code === 'varnok_model_busy') return [429, 503].includes(Number(error.status));
  const recovery = code === 'varnok_recovery_exhausted' || code === 'varnok_recovery_stopped';
  return recovery && error.type === 'provider.internal' && error.status === 503;
}

function errorCode(body: unknown): unknown {
  // Measured before parsing, so an overlong body costs no JSON work and simply has no code.
  if (typeof body !== 'string' || body.length > MAX_BODY) return undefined;
  try {
    const value: unknown = JSON.parse(body);
    return isPlainObject(value) && isPlainObject(value.error) ? value.error.code : undefined;
  } catch {
    return undefined;
  }
}
