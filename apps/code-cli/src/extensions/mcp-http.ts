import { request as httpRequest, type IncomingMessage } from 'node:http';
import { request as httpsRequest } from 'node:https';
import { isRecord } from '@varnok/desktop/shared/values';
import { answerServer, McpError, type McpListener, type McpTransport, readResponse } from './mcp-client';

export interface ServerAddress {
  url: string;
  /** Asked for every request, since a token may have been renewed. */
  headers: () => Promise<Readonly<Record<string, string>>> | Readonly<Record<string, string>>;
}

const MAX_ANSWER = 64 * 1024 * 1024;
/** Bytes of a refusal that are looked through for its reason, and the letters of it that are told. */
const MAX_REFUSAL = 64 * 1024;
const MAX_REASON = 500;
const REASON_MS = 5000;

/** An MCP server at an address: each message is a request of its own, and its answer JSON or a stream of events. */
export function openServerAddress({ url, headers }: ServerAddress, listener: McpListener): McpTransport {
  const closing = new AbortController();
  let counter = 0;
  let session: string | undefined;
  /** The version that the server chose; it may refuse requests that name another. */
  let version: string | undefined;

  const post = async (message: object, signal: AbortSignal): Promise<IncomingMessage> => {
    const body = JSON.stringify({ jsonrpc: '2.0', ...message });
    const response = await send(new URL(url), {
      method: 'POST',
      signal: AbortSignal.any([signal, closing.signal]),
      body,
      headers: {
        ...(await headers()),
        accept: 'application/json, text/event-stream',
        'content-type': 'application/json',
        ...(version ? { 'mcp-protocol-version': version } : {}),
        ...(session ? { 'mcp-session-id': session } : {}),
      },
    });
    const given = response.headers['mcp-session-id'];
    if (typeof given === 'string') session = given;
    const status = response.statusCode ?? 0;
    if (status >= 200 && status < 300) return response;
    if (status === 401) {
      response.destroy();
      throw new McpError('Sign in to this server first.', { challenge: response.headers['www-authenticate'] ?? '' });
    }
    const reason = await readReason(response);
    if (status === 404 && session) {
      listener.ended();
      throw new McpError('The server has ended the connection.', { forgotten: true });
    }
    if (status >= 300 && status < 400) throw new McpError('The server has moved. Enter its new address.');
    if ([404, 405].includes(status) && /\/sse\/?$/.test(new URL(url).pathname)) {
      throw new McpError('This server speaks an older protocol. Try its address ending in /mcp.');
    }
    throw new McpError(reason ?? `The server answered with status ${status}.`, {
      // Behind a failing gateway the request may have been carried out.
      ...(status < 500 ? { undone: 'refused' } : {}),
      // After a restart some say this of a session that they no longer know.
      ...(status === 400 && session ? { forgotten: true } : {}),
    });
  };
  const answer = (message: Record<string, unknown>) => {
    post(answerServer(message), closing.signal).then(
      (response) => response.destroy(),
      () => {},
    );
  };

  const notify = async (method: string, params?: object) => {
    (await post({ method, params }, closing.signal)).destroy();
  };

  return {
    async request(method, params, signal) {
      signal.throwIfAborted();
      const id = ++counter;
      // A connection that is merely gone doesn't tell a server to stop.
      const cancel = () => notify('notifications/cancelled', { requestId: id }).catch(() => {});
      // The first request is the one that can't be cancelled.
      if (method !== 'initialize') signal.addEventListener('abort', cancel, { once: true });
      try {
        const response = await post({ id, method, params }, signal);
        for await (const message of readMessages(response, signal)) {
          if (typeof message.method !== 'string') {
            if (message.id !== id) continue;
            response.destroy();
            const result = readResponse(message);
            if (method === 'initialize' && isRecord(result) && typeof result.protocolVersion === 'string') {
              version = result.protocolVersion;
            }
            return result;
          }
          if (message.id !== undefined) answer(message);
          else if (message.method === 'notifications/tools/list_changed') listener.toolsChanged();
        }
        signal.throwIfAborted();
        throw brokenOff();
      } finally {
        signal.removeEventListener('abort', cancel);
      }
    },
    notify,
    async close() {
      closing.abort(new McpError('The connection was closed.'));
    },
  };
}

interface Outgoing {
  method: string;
  headers: Record<string, string>;
  body?: string;
  signal: AbortSignal;
}

/** Waits for an answer as long as it takes: a tool may ask the user something first. */
function send(url: URL, { method, headers, body, signal }: Outgoing): Promise<IncomingMessage> {
  const request = url.protocol === 'https:' ? httpsRequest : httpRequest;
  return new Promise((resolve, reject) => {
    // A connection of its own each time: the server may be closing a kept one just now.
    const outgoing = request(url, { method, headers, signal, agent: false }, resolve);
    outgoing.on('error', () => {
      if (signal.aborted) reject(signal.reason);
      // Once it was sent nobody knows what became of it.
      else if (outgoing.writableFinished) reject(brokenOff());
      else reject(new McpError(`${url.host} can’t be reached.`, { undone: 'unreached' }));
    });
    outgoing.end(body);
  });
}

/** Why a server refuses, in its own words. */
async function readReason(response: IncomingMessage): Promise<string | undefined> {
  let text = '';
  // Some refuse at once and never end.
  const limit = setTimeout(() => response.destroy(), REASON_MS);
  try {
    for await (const piece of response.setEncoding('utf8')) {
      text += piece;
      if (text.length > MAX_REFUSAL) return undefined;
    }
    const body: unknown = JSON.parse(text);
    const { error, message } = isRecord(body) ? body : {};
    const said = isRecord(error) ? error.message : (message ?? error);
    return typeof said === 'string' && said.trim() ? said.trim().slice(0, MAX_REASON) : undefined;
  } catch {
    return undefined;
  } finally {
    clearTimeout(limit);
    response.destroy();
  }
}

async function* readMessages(response: IncomingMessage, signal: AbortSignal): AsyncGenerator<Record<string, unknown>> {
  const events = response.headers['content-type']?.startsWith('text/event-stream');
  response.setEncoding('utf8');
  let text = '';
  let size = 0;
  for await (const piece of untilBroken(response, signal)) {
    size += piece.length;
    if (size > MAX_ANSWER) throw new McpError('The server’s answer is too long.');
    // A blank line ends an event; what was looked through already can't hold one.
    let from = Math.max(0, text.length - 3);
    text += piece;
    while (events) {
      const end = /\r?\n\r?\n/.exec(text.slice(from));
      if (!end) break;
      const event = text.slice(0, from + end.index);
      text = text.slice(from + end.index + end[0].length);
      from = 0;
      yield* readEvent(event);
    }
  }
  if (events) yield* readEvent(text);
  else yield* readMessage(text);
}

const brokenOff = () => new McpError('The server closed the connection without an answer.');

async function* untilBroken(response: IncomingMessage, signal: AbortSignal): AsyncGenerator<string> {
  try {
    yield* response;
  } catch {
    throw signal.aborted ? signal.reason : brokenOff();
  }
}

function* readEvent(event: string): Generator<Record<string, unknown>> {
  const data = event.split(/\r?\n/).flatMap((line) => /^data: ?(.*)$/.exec(line)?.[1] ?? []);
  // Some only keep the connection open.
  if (data.some(Boolean)) yield* readMessage(data.join('\n'));
}

function* readMessage(text: string): Generator<Record<string, unknown>> {
  let message: unknown;
  try {
    message = JSON.parse(text);
  } catch {
    throw new McpError('The server’s answer can’t be read. Is this the address of an MCP server?');
  }
  if (isRecord(message)) yield message;
}
