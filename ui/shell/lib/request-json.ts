import { isRecord } from '@varnok/desktop/shared/values';

/** A refused request: the service's own sentence and the HTTP status. */
export class RequestError extends Error {
  constructor(
    message: string,
    readonly status: number,
  ) {
    super(message);
  }
}

interface RequestOptions extends RequestInit {
  /** Said when the answer brings no sentence of its own. */
  failure: string | ((status: number) => string);
}

/** The JSON of an answer. An error page counts as a failure whatever its status says. */
export async function requestJson(address: string, { failure, ...init }: RequestOptions): Promise<unknown> {
  const answer = await fetch(address, { cache: 'no-store', ...init });
  const body: unknown = await answer.json().catch(() => undefined);
  if (answer.ok && body !== undefined) return body;
  const told = isRecord(body) && typeof body.error === 'string' ? body.error : '';
  const otherwise = typeof failure === 'string' ? failure : failure(answer.status);
  throw new RequestError(told || otherwise, answer.status);
}
