import { request as httpRequest, type IncomingMessage } from 'node:http';
import { request as httpsRequest } from 'node:https';
import { setTimeout as wait } from 'node:timers/promises';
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
/** How long a server may take to hear that it should stop. */
const CANCEL_MS = 5000;
/** Between two attempts to hear more. It doubles unless the server stayed for a while. */
const PAUSE_MS = 1000;
const WHILE_MS = 30_000;
/** While a call waits for the rest of its answer, and when there may be no news for days. */
const LONGEST_PAUSE_MS = { answer: 5000, news: 5 * 60_000 };
/** After this silence the system itself makes sure that there still is a server. */
const KEEP_ALIVE_MS = 5 * 60_000;

/** How far a stream of events was heard, and how long the server wants to be left alone once it has ended. */
interface Place {
  last?: string;
  pauseMs?: number;
}

/** An MCP server at an address: each message is a request of its own, and its answer JSON or a stream of events. */
export function openServerAddress({ url, headers }: ServerAddress, listener: McpListener): McpTransport {
  const closing = new AbortController();
  let counter = 0;
  let session: string | undefined;
  /** The version that the server chose; it may refuse requests that name another. */
  let version: string | undefined;

  /** A server that is removed has lost its token by the time it is told to stop. */
  let accepted: Readonly<Record<string, string>> = {};
  const ask = async (method: string, signal: AbortSignal, more: Record<string, string>, body?: string) => {
    if (!closing.signal.aborted) accepted = await headers();
    return send(new URL(url), {
      method,
      signal,
      body,
      headers: {
        ...accepted,
        ...(version ? { 'mcp-protocol-version': version } : {}),
        ...(session ? { 'mcp-session-id': session } : {}),
        ...more,
      },
    });
  };

  const post = async (message: object, signal: AbortSignal): Promise<IncomingMessage> => {
    const accept = { accept: 'application/json, text/event-stream', 'content-type': 'application/json' };
    const response = await ask('POST', signal, accept, JSON.stringify({ jsonrpc: '2.0', ...message }));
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
  /** Done once the server knows of all that it should stop. */
  let told = Promise.resolve();
  const answer = (message: Record<string, unknown>) => {
    post(answerServer(message), closing.signal).then(
      (response) => response.destroy(),
      () => {},
    );
  };

  const notify = async (method: string, params?: object, signal = closing.signal) => {
    (await post({ method, params }, signal)).destroy();
  };

  /** What the server says by itself, or the rest of an answer that it broke off. Ends where it has nothing to say. */
  async function* hear(kind: 'answer' | 'news', place: Place, signal: AbortSignal) {
    let hasOpened = kind === 'answer';
    let pause = PAUSE_MS;
    for (;;) {
      const since = Date.now();
      const response = await ask('GET', signal, {
        accept: 'text/event-stream',
        ...(place.last === undefined ? undefined : { 'last-event-id': place.last }),
      }).catch(() => undefined);
      const status = response?.statusCode ?? 0;
      if (response && status === 200 && isEventStream(response)) {
        // Nothing stays awake for it.
        response.socket.setKeepAlive(true, KEEP_ALIVE_MS).unref();
        // Without a place nobody knows what was missed.
        if (hasOpened && place.last === undefined) listener.toolsChanged();
        hasOpened = true;
        try {
          yield* readMessages(response, place);
        } catch (error) {
          // After news that can't be read others may come.
          if (kind === 'answer') throw error;
        }
      } else if (response) {
        response.destroy();
        if (status === 404 && session && hasOpened) listener.ended();
        // It may be starting anew, or not have noticed that the last connection is gone.
        if (!hasOpened || (status < 500 && status !== 409)) return;
      }
      if (Date.now() - since > WHILE_MS) pause = PAUSE_MS;
      await wait(Math.max(pause, place.pauseMs ?? 0), undefined, { signal, ref: false });
      pause = Math.min(pause * 2, LONGEST_PAUSE_MS[kind]);
    }
  }

  async function* answersTo(message: object, signal: AbortSignal): AsyncGenerator<Record<string, unknown>> {
    const place: Place = {};
    yield* readMessages(await post(message, signal), place);
    if (place.last === undefined) return;
    await wait(place.pauseMs ?? PAUSE_MS, undefined, { signal });
    yield* hear('answer', place, signal);
  }

  /** What the server says beside its answers. */
  const take = (message: Record<string, unknown>) => {
    if (message.id !== undefined) answer(message);
    else if (message.method === 'notifications/tools/list_changed') listener.toolsChanged();
  };

  return {
    async request(method, params, stop) {
      const signal = AbortSignal.any([stop, closing.signal]);
      signal.throwIfAborted();
      const id = ++counter;
      // A connection that is merely gone doesn't tell a server to stop.
      const cancel = () => {
        // The first request is the one that can't be cancelled.
        if (method === 'initialize') return;
        const notice = notify('notifications/cancelled', { requestId: id }, AbortSignal.timeout(CANCEL_MS));
        told = Promise.allSettled([told, notice]).then(() => {});
      };
      signal.addEventListener('abort', cancel, { once: true });
      stop.addEventListener('abort', holdLimit, { once: true });
      try {
        for await (const message of answersTo({ id, method, params }, signal)) {
          if (typeof message.method === 'string') take(message);
          else if (message.id === id) {
            const result = readResponse(message);
            if (method === 'initialize' && isRecord(result) && typeof result.protocolVersion === 'string') {
              version = result.protocolVersion;
            }
            return result;
          }
        }
        throw brokenOff();
      } catch (error) {
        throw signal.aborted ? signal.reason : error;
      } finally {
        signal.removeEventListener('abort', cancel);
      }
    },
    notify,
    listen() {
      const listenAll = async () => {
        for await (const message of hear('news', {}, closing.signal)) take(message);
      };
      listenAll().catch(() => {});
    },
    async close() {
      closing.abort(new McpError('The connection was closed.'));
      await told;
    },
  };
}

/** Node drops a time limit that is heard only through signals combined with it. */
const holdLimit = () => {};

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

const isEventStream = ({ headers }: IncomingMessage) => headers['content-type']?.startsWith('text/event-stream');

/** Ends where the connection breaks; what can't be read would be no better a second time, and fails. */
async function* readMessages(response: IncomingMessage, place: Place): AsyncGenerator<Record<string, unknown>> {
  const events = isEventStream(response);
  response.setEncoding('utf8');
  let text = '';
  for await (const piece of untilBroken(response)) {
    if (text.length + piece.length > MAX_ANSWER) throw new McpError('The server’s answer is too long.');
    // A blank line ends an event; what was looked through already can't hold one.
    let from = Math.max(0, text.length - 3);
    text += piece;
    while (events) {
      const end = /\r?\n\r?\n/.exec(text.slice(from));
      if (!end) break;
      const event = text.slice(0, from + end.index);
      text = text.slice(from + end.index + end[0].length);
      from = 0;
      yield* readEvent(event, place);
    }
  }
  if (!response.complete) return;
  if (events) yield* readLastEvent(text);
  else yield* readMessage(text);
}

const brokenOff = () => new McpError('The server closed the connection without an answer.');

/** Whether all has come is told by `complete`. */
async function* untilBroken(response: IncomingMessage): AsyncGenerator<string> {
  try {
    yield* response;
  } catch {}
}

/** Some leave out the blank line after it. One that can't be read was cut off, and is no place to go on from. */
function readLastEvent(text: string): Record<string, unknown>[] {
  try {
    return [...readEvent(text, {})];
  } catch {
    return [];
  }
}

function* readEvent(event: string, place: Place): Generator<Record<string, unknown>> {
  const fields = event.split(/\r?\n/).flatMap((line) => {
    const [, name, value = ''] = /^(\w+): ?(.*)$/.exec(line) ?? [];
    return name ? [{ name, value }] : [];
  });
  const data = fields.flatMap(({ name, value }) => (name === 'data' ? [value] : []));
  // Some only keep the connection open.
  if (data.some(Boolean)) yield* readMessage(data.join('\n'));
  for (const { name, value } of fields) {
    if (name === 'id') place.last = value || undefined;
    else if (name === 'retry' && /^\d+$/.test(value)) place.pauseMs = Math.min(Number(value), LONGEST_PAUSE_MS.news);
  }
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
