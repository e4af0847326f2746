import { updatePlatform } from '../updates/manifest';

export interface ApiProxyOptions {
  /** Origin of the hosted service. */
  origin: string;
  version: string;
  token(): Promise<string | null>;
  /** The service refused the token it was sent. */
  unauthorized(): void;
  /** The service named the newest version of the application. */
  latest?(version: string): void;
}

/** No other header of the page reaches the service: neither cookies nor its origin. */
const FORWARDED = [
  'content-type',
  'content-length',
  'accept',
  'last-event-id',
  'range',
  'if-range',
  'x-file-name',
  'x-document-kind',
  'x-chat-conversation',
  'x-deletion-operation',
];
const RETURNED = [
  'content-type',
  'content-length',
  'cache-control',
  'content-range',
  'accept-ranges',
  'content-disposition',
];

/** Passes requests of the page on to the hosted service, in the name of the signed-in user. */
export function createApiProxy(options: ApiProxyOptions): (request: Request, url: URL) => Promise<Response> {
  return async (request, url) => {
    const token = await options.token();
    const headers = copyHeaders(request.headers, FORWARDED);
    headers.set('x-varnok-client', `desktop/${options.version}`);
    headers.set('x-varnok-platform', updatePlatform());
    headers.set('accept-encoding', 'identity');
    if (token) headers.set('authorization', `Bearer ${token}`);

    const init: RequestInit & { duplex: 'half' } = {
      method: request.method,
      headers,
      body: request.body,
      duplex: 'half',
      redirect: 'error',
      credentials: 'omit',
      signal: request.signal,
    };
    let answer: Response;
    try {
      answer = await fetch(options.origin + url.pathname + url.search, init);
    } catch {
      return Response.json({ error: 'Could not reach Varnok. Check your connection.' }, { status: 503 });
    }
    if (answer.status === 401 && token) options.unauthorized();
    const latest = answer.headers.get('x-varnok-desktop-latest');
    if (latest) options.latest?.(latest);
    return new Response(answer.body, { status: answer.status, headers: answerHeaders(answer.headers) });
  };
}

function answerHeaders(given: Headers): Headers {
  const headers = copyHeaders(given, RETURNED);
  // The body arrives unpacked; the length is that of the packed one.
  if (given.has('content-encoding')) headers.delete('content-length');
  headers.set('x-content-type-options', 'nosniff');
  return headers;
}

function copyHeaders(from: Headers, names: readonly string[]): Headers {
  const headers = new Headers();
  for (const name of names) {
    const value = from.get(name);
    if (value) headers.set(name, value);
  }
  return headers;
}
