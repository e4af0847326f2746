import { isRecord } from '@varnok/desktop/shared/values';
import {
  type ChatError,
  type ErrorKind,
  errorCodes,
  errorPatterns,
  errorStatuses,
  kindOfSentence,
} from './error-kinds';

type Members = Record<string, unknown>;

/** Longer bodies are no error records; parsing them would hold up the page. */
const MAX_BODY = 65_536;
const RESET_TIME = /Resets at (\d{4}-\d\d-\d\dT[\d:.+-]+Z?)/;

/** Any failure of a model or the service as one of the known kinds. Never fails itself. */
export function classifyChatError(error: unknown, status?: number): ChatError {
  const failure = membersOf(error);
  const response = membersOf(failure.response);
  const body = readBody(response.body);
  const inner = membersOf(body.error ?? membersOf(body.response).error ?? failure.error ?? response.error);
  const found = status ?? failure.status ?? response.status;
  const text = [inner.message, failure.message, error].find((value) => typeof value === 'string')?.trim() ?? '';

  const kind =
    recoveryKind(inner.code ?? failure.code, inner.reason ?? failure.reason) ??
    errorCodes.get(inner.code) ??
    errorCodes.get(body.code) ??
    errorCodes.get(failure.code) ??
    errorCodes.get(inner.type) ??
    kindOfSentence.get(text) ??
    errorPatterns.find(([pattern]) => pattern.test(text))?.[1] ??
    errorCodes.get(failure.type) ??
    errorCodes.get(failure.name) ??
    errorStatuses.get(found) ??
    'unknown';

  const result: ChatError = { kind };
  if (isErrorStatus(found)) result.status = found;
  const reset = kind === 'quota' ? isoTime(inner.resetsAt ?? failure.resetsAt ?? statedReset(text)) : undefined;
  if (reset) result.reset = reset;
  return result;
}

/** Nothing can be read from a text, a list or nothing at all. */
const membersOf = (value: unknown): Members => (isRecord(value) && !Array.isArray(value) ? value : {});

function readBody(body: unknown): Members {
  if (typeof body !== 'string') return membersOf(body);
  if (body.length > MAX_BODY) return {};
  try {
    return membersOf(JSON.parse(body));
  } catch {
    return {};
  }
}

/** When the service gave up trying again, the reason says more than the code. */
function recoveryKind(code: unknown, reason: unknown): ErrorKind | undefined {
  return code === 'varnok_recovery_exhausted' || code === 'varnok_transient' ? errorCodes.get(reason) : undefined;
}

function isErrorStatus(status: unknown): status is number {
  return typeof status === 'number' && Number.isInteger(status) && status >= 400 && status <= 599;
}

const statedReset = (text: string) => RESET_TIME.exec(text)?.[1]?.replace(/\.$/, '');

function isoTime(value: unknown): string | undefined {
  const time = typeof value === 'string' ? Date.parse(value) : Number.NaN;
  return Number.isNaN(time) ? undefined : new Date(time).toISOString();
}
