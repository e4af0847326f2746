import type { IncomingHttpHeaders, IncomingMessage, OutgoingHttpHeaders } from 'node:http';
import type { Readable } from 'node:stream';

/** A request as its handler sees it. */
export interface Asked {
  url: URL;
  /** What stands in the path's places. */
  params: Readonly<Record<string, string>>;
  headers: IncomingHttpHeaders;
  /** The token that was sent, accepted or not. */
  token: string | undefined;
  request: IncomingMessage;
}
/** Who asks, told by the token alone. */
export interface Caller {
  account: string;
  session: string;
}
export interface Answer {
  status?: number;
  headers: OutgoingHttpHeaders;
  body: string | Readable;
}
/** Handlers by method and path, such as "GET /api/files/:id". */
export type Routes<A extends Asked = Asked> = Record<string, (asked: A) => Answer | Promise<Answer>>;
export type SignedInRoutes = Routes<Asked & Caller>;

/** Ends a request with a sentence that the user reads. */
export class Refusal extends Error {
  constructor(
    readonly status: number,
    sentence: string,
    readonly code = 'REFUSED',
  ) {
    super(sentence);
  }
}

/** Success without content is an empty object too: callers always parse the answer. */
export function json(value: object = {}, status = 200): Answer {
  return {
    status,
    headers: { 'content-type': 'application/json; charset=utf-8', 'cache-control': 'no-store' },
    body: JSON.stringify(value),
  };
}
