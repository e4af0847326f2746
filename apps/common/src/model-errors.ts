import type { Failure } from '@varnok/desktop/shared/session-records';
import { errorCode } from './error-code';
import { readRecord, recordOf } from './json-record';
import type { ModelServer } from './model-client';

/* What can go wrong with a model server: a sentence that says what to do, and the record a session keeps. */

/** A failed request to a model. The message is for people; `failure` is what the session keeps. */
export class ModelError extends Error {
  override name = 'ModelError';
  constructor(
    message: string,
    readonly failure: Failure,
    /** The same request may well succeed a little later. */
    readonly passing = false,
    readonly retryAfterMs?: number,
  ) {
    super(message);
  }
}

/** A text from outside that may repeat the key, fit to be shown and kept. */
export function withoutKey(text: string, key: string | undefined): string {
  // A stand-in of a few letters is no secret, and taking it out would garble the text.
  return key && key.length > 4 ? text.replaceAll(key, '[key]') : text;
}

/** Host and port alone: an address may carry secrets. */
function place({ base }: ModelServer): string {
  return URL.canParse(base) ? new URL(base).host : 'the address in VARNOK_MODEL_URL';
}

export function unreachable(server: ModelServer, error: Error): ModelError {
  if (error instanceof ModelError) return error;
  const code = errorCode(error);
  return new ModelError(
    `The model server at ${place(server)} can’t be reached. Start it, or correct VARNOK_MODEL_URL, then try again.`,
    { type: 'provider.transport', message: 'Unable to connect', ...(code ? { name: code } : {}) },
    true,
  );
}

export function silence(server: ModelServer): ModelError {
  const seconds = Math.round(server.silenceMs / 1000);
  return new ModelError(
    `The model server at ${place(server)} said nothing for ${seconds} seconds. Try again, or choose a faster model.`,
    { type: 'provider.timeout', message: 'The model took too long to respond. Try again.' },
  );
}

export const notAnAddress = () =>
  new ModelError('VARNOK_MODEL_URL is no web address. Correct it and start Varnok again.', {
    type: 'provider.invalid-request',
    message: 'Invalid request',
  });

export function brokenOff(server: ModelServer): ModelError {
  return new ModelError(
    `The model server at ${place(server)} closed the connection in the middle of its reply.`,
    { type: 'provider.invalid-output', message: 'The model response did not complete' },
    true,
  );
}

export function withheld(server: ModelServer): ModelError {
  return new ModelError(
    `A filter of the model server at ${place(server)} withheld the reply. Ask in other words, or choose another model.`,
    { type: 'provider.invalid-request', message: 'The reply was withheld' },
  );
}

export function nonsense(server: ModelServer): ModelError {
  return new ModelError(
    `The answer from ${place(server)} is no chat completion. Check that VARNOK_MODEL_URL names a model server.`,
    { type: 'provider.invalid-output', message: 'Invalid model response' },
  );
}

const OVERFLOW =
  /context.{0,20}(length|window|size)|maximum (context|prompt)|too many tokens|(prompt|input|request) (is )?too (long|large)|maximum number of tokens|reduce (the|your) (length|message|prompt)/i;

/** A status other than 200, or an error in the middle of a reply, which then has a status of its own or none. */
export function refusal(server: ModelServer, answered: number, answer: string, retryAfter?: string): ModelError {
  const body = withoutKey(answer, server.key);
  const { told, code } = readRefusal(body);
  const status = answered !== 200 ? answered : code >= 400 && code < 600 ? code : 500;
  const said = told ? `: ${told.split('\n', 1)[0]?.slice(0, 300)}` : '.';
  const at = place(server);
  const seconds = Number(retryAfter);
  const overflow = status === 413 || (status !== 401 && OVERFLOW.test(body));
  const spent = /insufficient_quota/.test(body);
  const passing = !overflow && !spent && (status === 408 || status === 429 || status >= 500);
  const sentence =
    status === 401 || (status === 403 && !told)
      ? `The model server at ${at} refused the key. Correct VARNOK_MODEL_KEY and start Varnok again.`
      : status >= 300 && status < 400
        ? `The model server at ${at} has moved. Set VARNOK_MODEL_URL to its new address and start Varnok again.`
        : status === 404
          ? `The model server at ${at} doesn’t know this address or model${said}`
          : passing
            ? `The model server at ${at} is busy or has a problem${said}`
            : `The model server at ${at} refused the request${said}`;
  const type = overflow ? 'provider.context-overflow' : 'provider.invalid-request';
  const failure = passing ? resumable(status) : { type, status, message: told, response: { status, body } };
  return new ModelError(sentence, failure, passing, seconds > 0 ? seconds * 1000 : undefined);
}

/** The page offers to go on with the task for these records alone. */
function resumable(status: number): Failure {
  const [type, shown, error] =
    status === 429
      ? ['provider.rate-limit', 429, { code: 'varnok_model_busy' }]
      : ['provider.internal', 503, { code: 'varnok_recovery_exhausted', reason: 'provider_unavailable' }];
  return { type, status: shown, response: { status, body: JSON.stringify({ error }) } };
}

/** Servers put their words into various places. */
function readRefusal(body: string): { told?: string; code: number } {
  // Some put the answer into a list of one.
  const answer = readRecord(body.replace(/^\s*\[([\s\S]*)\]\s*$/, '$1')) ?? {};
  const error = recordOf(answer.error) ?? {};
  const [issue] = Array.isArray(answer.detail) ? answer.detail : [];
  const places = [error.message, answer.error, answer.message, recordOf(issue)?.msg, answer.detail];
  const told = places.find((value) => typeof value === 'string' && value.trim() !== '');
  return { told: typeof told === 'string' ? told.trim() : undefined, code: Number(error.code ?? answer.code) };
}
