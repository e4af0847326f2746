import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { setTimeout as delay } from 'node:timers/promises';

/*
 * JSON-RPC over HTTP on the loopback, for tools that agents of this computer
 * call. One request, one answer: no sessions, no streams, no batches.
 */

/** A method's result, or a promise of it. The signal is raised when the caller hangs up. */
export type JsonRpcMethod<Caller> = (params: unknown, caller: Caller, signal: AbortSignal) => unknown;

export interface JsonRpcServerOptions<Caller> {
  /**
   * Decides by address and headers who is calling; a status refuses the
   * request. Requests that a browser sends for a web page never get here.
   */
  admit: (request: IncomingMessage, url: URL) => Caller | number;
  /** The longest body that is read. */
  longestBody: { readonly bytes: number } | { readonly characters: number };
  /** The time in which a request has to arrive; the answer may take longer. */
  receiveMs: number;
  methods: Readonly<Record<string, JsonRpcMethod<Caller>>>;
}

export interface JsonRpcServer {
  readonly port: number;
  /**
   * Drops every connection, which raises the signals of the calls behind them; with a time
   * only after that, or once they are answered.
   */
  close(answerMs?: number): Promise<void>;
}

export async function openJsonRpcServer<Caller>(options: JsonRpcServerOptions<Caller>): Promise<JsonRpcServer> {
  const { receiveMs } = options;
  const unanswered = new Set<Promise<unknown>>();
  const server = createServer(
    { requestTimeout: receiveMs, connectionsCheckingInterval: receiveMs / 10 },
    (request, response) => {
      const sent = once(response, 'close').finally(() => unanswered.delete(sent));
      unanswered.add(sent);
      void answer(options, request, response);
    },
  );
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  const address = server.address();
  if (!address || typeof address === 'string') {
    server.close();
    throw new Error('The server could not bind a port of the loopback.');
  }
  return {
    port: address.port,
    async close(answerMs = 0) {
      const closed = new Promise<void>((resolve) => server.close(() => resolve()));
      if (answerMs > 0) await Promise.race([Promise.all(unanswered), delay(answerMs, undefined, { ref: false })]);
      server.closeAllConnections();
      await closed;
    },
  };
}

async function answer<Caller>(
  { admit, longestBody, methods }: JsonRpcServerOptions<Caller>,
  request: IncomingMessage,
  response: ServerResponse,
): Promise<void> {
  const hungUp = new AbortController();
  response.on('close', () => {
    if (!response.writableFinished) hungUp.abort();
  });
  const reply = (status: number, result?: unknown) => {
    if (response.destroyed || response.writableEnded) return;
    response.writeHead(status, {
      'content-type': 'application/json',
      'cache-control': 'no-store',
      // What is left of a body that nobody reads would be taken for the next request.
      ...(request.complete ? {} : { connection: 'close' }),
    });
    response.end(result === undefined ? undefined : JSON.stringify(result));
  };
  try {
    if (request.headers.origin) return reply(403);
    const caller = admit(request, new URL(request.url ?? '', 'http://127.0.0.1'));
    if (typeof caller === 'number') return reply(caller);
    if (request.method !== 'POST') return reply(405);
    const body = await readBody(request, longestBody);
    if (body === undefined) return reply(413);
    const message: unknown = JSON.parse(body);
    if (!isRequest(message)) return reply(400);
    if (message.id === undefined) return reply(202);
    const { id, method, params } = message;
    const run = typeof method === 'string' && Object.hasOwn(methods, method) ? methods[method] : undefined;
    const outcome = run
      ? { result: await run(params, caller, hungUp.signal) }
      : { error: { code: -32601, message: 'Unknown method' } };
    reply(200, { jsonrpc: '2.0', id, ...outcome });
  } catch {
    reply(400);
  }
}

async function readBody(
  request: IncomingMessage,
  longest: JsonRpcServerOptions<never>['longestBody'],
): Promise<string | undefined> {
  const decoder = new TextDecoder();
  let text = '';
  let bytes = 0;
  // Left early, the usual iterator would take the connection along, and with it the answer.
  for await (const piece of request.iterator({ destroyOnReturn: false })) {
    if (!(piece instanceof Uint8Array)) continue;
    text += decoder.decode(piece, { stream: true });
    bytes += piece.length;
    if ('bytes' in longest ? bytes > longest.bytes : text.length > longest.characters) return undefined;
  }
  return text + decoder.decode();
}

function isRequest(message: unknown): message is { id?: unknown; method?: unknown; params?: unknown } {
  return typeof message === 'object' && message !== null && 'jsonrpc' in message && message.jsonrpc === '2.0';
}
