/*
 * Makes a Node request listener out of two tables of routes. A request passes the check of its
 * origin, then the open routes, then those that need a caller; whatever is thrown on the way
 * becomes a JSON answer with a fitting status. The rest of the body is read before the answer is
 * written, also when the handler never looked at it. Only when no answer can be given any more is
 * the connection dropped.
 */
import type { IncomingMessage, RequestListener, ServerResponse } from 'node:http';
import { pipeline } from 'node:stream/promises';
import { isDiskFull, sentence } from '@varnok/common/sentence';
import type { AuthFailure, Failure } from '@varnok/desktop/shared/service-records';
import { isDamage } from '../database';
import { type Answer, type Asked, type Caller, json, Refusal, type Routes, type SignedInRoutes } from './answer';
import { discardRest } from './request-body';

export interface RouterOptions {
  /** Requests that need no token, or look at it themselves. */
  open: Routes;
  signedIn: SignedInRoutes;
  /** Refuses a missing or unknown token. */
  callerOf: (token: string | undefined) => Caller;
  /** The service's own origin; no other page may ask. */
  origin: string;
}

export function createRouter({ open, signedIn, callerOf, origin }: RouterOptions): RequestListener {
  const findOpen = createLookup(open);
  const findSignedIn = createLookup(signedIn);

  async function answer(request: IncomingMessage, url: URL): Promise<Answer> {
    // Every page in the user's browser can reach a loopback port. The application itself sends no origin.
    if (request.headers.origin && request.headers.origin !== origin) throw new Refusal(403, 'This page may not ask.');
    const token = /^Bearer (\S+)$/i.exec(request.headers.authorization ?? '')?.[1];
    const asked = { url, headers: request.headers, token, request };
    // Open routes come first and get the token unchecked, so one of them hides a signed-in route
    // that matches the same path.
    const plain = findOpen(request.method, url.pathname);
    if (plain) return plain.handler({ ...asked, params: plain.params });
    const found = findSignedIn(request.method, url.pathname);
    if (!found) throw new Refusal(404, 'There is nothing at this address.', 'NOT_FOUND');
    // callerOf runs while the argument is put together: if it throws, the handler is never called.
    // An unknown address has been refused before, whatever the token.
    return found.handler({ ...asked, ...callerOf(token), params: found.params });
  }

  async function serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const url = new URL(request.url ?? '/', origin);
    let result: Answer;
    try {
      result = await answer(request, url);
    } catch (error) {
      // The request itself broke off, so nobody is left to read an answer.
      if (request.errored) throw error;
      result = failed(error, url.pathname);
    }
    await discardRest(request);
    const { status = 200, headers, body } = result;
    // Counted in bytes, not characters: the ’ in some sentences takes three bytes, and too small a
    // number would cut the answer short. A stream goes out without a length.
    const length = typeof body === 'string' ? { 'content-length': Buffer.byteLength(body) } : {};
    response.writeHead(status, { 'x-content-type-options': 'nosniff', ...length, ...headers });
    if (typeof body === 'string') response.end(body);
    else await pipeline(body, response);
  }

  return (request, response) => {
    serve(request, response).catch((error: unknown) => {
      // Mostly the other side went away; nothing more can be said in any case.
      if (!request.errored && !response.destroyed) console.error(error);
      // The head may be out already, and then the status can't change; closing is the one sign
      // left that the answer is incomplete.
      response.destroy();
    });
  };
}

/**
 * Paths for signing in get a code beside the message; the others get the sentence alone.
 */
function failed(error: unknown, path: string): Answer {
  const { status, message, code } = refusalOf(error);
  const body: Failure | AuthFailure = path.startsWith('/api/auth/') ? { code, message } : { error: message };
  return json(body, status);
}

/**
 * Turns whatever was thrown into a refusal. Refusals and a full disk are expected and not logged;
 * everything after them is.
 */
function refusalOf(error: unknown): Refusal {
  if (error instanceof Refusal) return error;
  if (isDiskFull(error)) return new Refusal(507, sentence(error), 'DISK_FULL');
  console.error(error);
  // Requests are read elsewhere: what can't be parsed here was stored.
  if (isDamage(error) || error instanceof SyntaxError) {
    // No passing trouble: the page would ask again and again.
    return new Refusal(422, 'Some of your chats are damaged and can’t be read any more.', 'DAMAGED');
  }
  return new Refusal(500, 'Something went wrong. Try again.', 'FAILED');
}

/**
 * Splits the names once, so "GET /api/files/:id" becomes its method and the parts "", "api",
 * "files" and ":id". If several routes fit, the one entered first wins.
 */
function createLookup<A extends Asked>(routes: Routes<A>) {
  const known = Object.entries(routes).map(([name, handler]) => {
    const [method, path = ''] = name.split(' ');
    return { method, parts: path.split('/'), handler };
  });
  return (method: string | undefined, path: string) => {
    const asked = path.split('/');
    for (const route of known) {
      // Equal numbers of parts are needed: a place takes exactly one part, and a slash at the end
      // makes the path a different one.
      if (route.method !== method || route.parts.length !== asked.length) continue;
      const params = matchParts(route.parts, asked);
      if (params) return { handler: route.handler, params };
    }
    return undefined;
  };
}

function matchParts(parts: readonly string[], asked: readonly string[]): Record<string, string> | undefined {
  const params: Record<string, string> = {};
  for (const [index, part] of parts.entries()) {
    const text = asked[index] ?? '';
    if (!part.startsWith(':')) {
      if (part !== text) return undefined;
      continue;
    }
    try {
      // Decoded only after the path was split, so "a%2Fb" stays one value, "a/b". A value that
      // can't be decoded counts as no match.
      params[part.slice(1)] = decodeURIComponent(text);
    } catch {
      return undefined;
    }
  }
  return params;
}
