import { type IncomingMessage, request as requestHttp } from 'node:http';
import { request as requestHttps } from 'node:https';
import type { TokenCounts } from '@varnok/desktop/shared/session-records';
import { readRecord, recordOf } from './json-record';
import { brokenOff, ModelError, nonsense, notAnAddress, refusal, silence, unreachable, withheld } from './model-errors';
import { createReplyReader } from './reply-reader';
import { OPTIONAL_MEMBERS, requestBody } from './request-body';

/** A server that speaks the common chat completions protocol. */
export interface ModelServer {
  /** Up to and without "/chat/completions". */
  base: string;
  key?: string;
  /** The model to use unless another is chosen. */
  model?: string;
  /** How long the server may say nothing before a request is given up. */
  silenceMs: number;
}

export type ChatContent =
  string | ({ type: 'text'; text: string } | { type: 'image_url'; image_url: { url: string } })[];
/** What the model thought, in the members its server has for it. It wants them back while the turn lasts. */
export type Thoughts = Record<string, unknown>;
export interface ChatToolCall {
  id: string;
  type: 'function';
  function: { name: string; arguments: string };
  thoughts?: Thoughts;
}
export type ChatMessage =
  | { role: 'system' | 'user'; content: ChatContent }
  | { role: 'assistant'; content: string | null; tool_calls?: ChatToolCall[]; thoughts?: Thoughts }
  | { role: 'tool'; tool_call_id: string; content: string };
export interface ChatTool {
  type: 'function';
  function: { name: string; description: string; parameters: Record<string, unknown> };
}
export interface ChatRequest {
  model: string;
  messages: ChatMessage[];
  tools?: ChatTool[];
  effort?: string;
  /** Whether the model can see the pictures in the messages. */
  vision: boolean;
}

/** What a model says, piece by piece. */
export type ChatPiece =
  | { type: 'text'; text: string }
  | { type: 'reasoning'; text: string }
  /** A tool call; `index` tells calls apart, `arguments` is the next piece of their JSON text. */
  | { type: 'call'; index: number; name?: string; arguments: string; thoughts?: Thoughts }
  /** `finish` is "length" when a limit cut the reply off; `tokens` are a guess where the server gives none. */
  | { type: 'end'; finish?: string; tokens: TokenCounts; thoughts?: Thoughts };

const SILENCE_MS = 300_000;
/** How long a reply that is complete may still be followed by its token counts. */
const LAST_WORDS_MS = 5000;
const MAX_ERROR_BODY = 60_000;
const MAX_LINE = 32 * 1024 * 1024;
/** Pictures come as text, a large one in 60 MB. */
const MAX_ANSWER = 100 * 1024 * 1024;

/** The model server the user has set, if any. */
export function modelServer(environment: NodeJS.ProcessEnv = process.env): ModelServer | undefined {
  const address = environment.VARNOK_MODEL_URL?.trim();
  if (!address) return undefined;
  const base = address.replace(/\/+$/, '').replace(/\/chat\/completions$/, '');
  const seconds = Number(environment.VARNOK_MODEL_TIMEOUT);
  return {
    // A bare origin means the usual place below it.
    base: /^https?:\/\/[^/]+$/i.test(base) ? `${base}/v1` : base,
    key: environment.VARNOK_MODEL_KEY?.trim() || undefined,
    model: environment.VARNOK_MODEL?.trim() || undefined,
    silenceMs: seconds > 0 ? seconds * 1000 : SILENCE_MS,
  };
}

/** Asks for a reply and gives it as it comes. Ends with an "end" piece or throws a `ModelError`. */
export async function* streamChat(
  server: ModelServer,
  request: ChatRequest,
  signal?: AbortSignal,
): AsyncGenerator<ChatPiece> {
  const response = await ask(server, request, signal);
  const reader = createReplyReader();
  let finish: string | undefined;
  let tokens: TokenCounts | undefined;
  let written = 0;
  let isChat = false;
  for await (const line of dataLines(server, response, () => finish !== undefined, signal)) {
    if (line === '[DONE]') {
      finish ??= 'stop';
      break;
    }
    const chunk = readRecord(line);
    if (!chunk) throw isChat ? brokenOff(server) : nonsense(server);
    if (chunk.error || chunk.object === 'error') throw refusal(server, 200, line);
    tokens = readTokens(chunk.usage) ?? tokens;
    isChat ||= Array.isArray(chunk.choices);
    const choice = Array.isArray(chunk.choices) ? recordOf(chunk.choices[0]) : undefined;
    for (const piece of reader.read(recordOf(choice?.delta) ?? recordOf(choice?.message) ?? {})) {
      written += 'text' in piece ? piece.text.length : 1;
      yield piece;
    }
    // Some fill in the form with every piece.
    if (typeof choice?.finish_reason === 'string' && choice.finish_reason) {
      finish = choice.finish_reason;
      // And some leave the connection open for good.
      if (!response.complete) response.socket.setTimeout(Math.min(server.silenceMs, LAST_WORDS_MS));
    }
    // A server that can't stream answers with the whole message.
    else if (choice?.message) finish ??= 'stop';
  }
  const hasBegun = isChat || !response.complete || isStream(response);
  if (finish === undefined) throw hasBegun ? brokenOff(server) : nonsense(server);
  yield* reader.end();
  // Half a reply must not pass for a whole one, in whichever words its server says so.
  if (/error|abort|insufficient|malformed/i.test(finish)) throw refusal(server, 200, '');
  if (/content_filter|safety|sensitive/i.test(finish)) throw withheld(server);
  const thoughts = reader.thoughts();
  if (/length|max_?tokens|context_window/i.test(finish)) finish = 'length';
  yield { type: 'end', finish, tokens: tokens ?? guessTokens(request, written), ...(thoughts ? { thoughts } : {}) };
}

/** What each model of each server has refused. */
const refused = new Map<string, ReadonlySet<string>>();

/** Sends a request, and once more without what the server doesn't know. */
async function ask(server: ModelServer, request: ChatRequest, signal?: AbortSignal): Promise<IncomingMessage> {
  const key = `${server.base} ${request.model}`;
  let without = refused.get(key) ?? new Set<string>();
  let first: ModelError | undefined;
  for (;;) {
    try {
      const body = requestBody(request, without);
      const response = await send(server, '/chat/completions', signal, body, 'text/event-stream, application/json');
      refused.set(key, without);
      return response;
    } catch (error) {
      if (!(error instanceof ModelError) || error.failure.type !== 'provider.invalid-request') throw error;
      first ??= error;
      const { status, response } = error.failure;
      if ((status !== 400 && status !== 422) || without.size === OPTIONAL_MEMBERS.length) throw first;
      const named = OPTIONAL_MEMBERS.filter((name) => !without.has(name) && response?.body?.includes(name));
      // Some don't say what they mind.
      without = new Set(named.length > 0 ? [...without, ...named] : OPTIONAL_MEMBERS);
    }
  }
}

/** The server's model list as it tells it: one record a model. */
export async function listServerModels(server: ModelServer, signal?: AbortSignal): Promise<Record<string, unknown>[]> {
  const response = await send(server, '/models', signal);
  const answer = readRecord(await readText(response, MAX_LINE));
  const rows = answer && (Array.isArray(answer.data) ? answer.data : answer.models);
  if (!Array.isArray(rows)) throw nonsense(server);
  return rows.map(recordOf).filter((row) => row !== undefined);
}

/** One question with one answer: what is no chat, such as pictures and recordings. Nothing for one that can't be read. */
export async function askServer(
  server: ModelServer,
  path: string,
  body: object | FormData,
  signal?: AbortSignal,
): Promise<Record<string, unknown> | undefined> {
  const response = await send(server, path, signal, body);
  try {
    return readRecord(await readText(response, MAX_ANSWER));
  } catch (error) {
    if (signal?.aborted) throw signal.reason;
    throw error instanceof ModelError ? error : brokenOff(server);
  }
}

/** Whether the server refused because it has no such thing to offer. */
export const isMissing = (error: unknown) =>
  error instanceof ModelError && [404, 405, 501].includes(error.failure.response?.status ?? 0);

async function encode(body: object | FormData): Promise<{ type: string; bytes: Uint8Array }> {
  if (!(body instanceof FormData)) {
    return { type: 'application/json', bytes: Buffer.from(withoutHalves(JSON.stringify(body))) };
  }
  const form = new Response(body);
  return { type: form.headers.get('content-type') ?? '', bytes: new Uint8Array(await form.arrayBuffer()) };
}

async function send(
  server: ModelServer,
  path: string,
  signal?: AbortSignal,
  body?: object | FormData,
  accept = 'application/json',
): Promise<IncomingMessage> {
  const { base, key, silenceMs } = server;
  if (!URL.canParse(base) || !/^https?:$/.test(new URL(base).protocol)) throw notAnAddress();
  const url = new URL(base + path);
  const sent = body && (await encode(body));
  return new Promise((resolve, reject) => {
    const request = (url.protocol === 'https:' ? requestHttps : requestHttp)(url, {
      method: sent ? 'POST' : 'GET',
      signal,
      headers: {
        accept,
        ...(sent ? { 'content-type': sent.type, 'content-length': sent.bytes.length } : {}),
        ...(key ? { authorization: `Bearer ${key}` } : {}),
      },
    });
    request.setTimeout(silenceMs, () => request.destroy(silence(server)));
    request.on('error', (error) => reject(signal?.aborted ? signal.reason : unreachable(server, error)));
    request.on('response', (response) => {
      request.setTimeout(silenceMs, () => response.destroy(silence(server)));
      if (response.statusCode === 200) return resolve(response);
      readText(response, MAX_ERROR_BODY)
        .then((answer) => reject(refusal(server, response.statusCode ?? 0, answer, response.headers['retry-after'])))
        .catch((error: Error) => reject(signal?.aborted ? signal.reason : unreachable(server, error)));
    });
    request.end(sent?.bytes);
  });
}

/** Long texts are cut anywhere, also within a character, and many servers refuse a request that holds half of one. */
const withoutHalves = (json: string) =>
  // Only halves are escaped so; pairs of backslashes stand for the sign itself.
  json.replace(/\\\\|\\ud[\da-f]{3}/g, (found) => (found === '\\\\' ? found : '\\ufffd'));

const isStream = ({ headers }: IncomingMessage) => headers['content-type']?.includes('event-stream') ?? false;

/** The data of a server's events; a plain JSON answer counts as one. */
async function* dataLines(
  server: ModelServer,
  response: IncomingMessage,
  isComplete: () => boolean,
  signal?: AbortSignal,
) {
  let events = isStream(response);
  let rest = '';
  try {
    response.setEncoding('utf8');
    for await (const text of response) {
      rest += text;
      if (rest.length > MAX_LINE) throw nonsense(server);
      events ||= /^\s*data:/.test(rest);
      if (!events) continue;
      const lines = rest.split(/\r\n|\n|\r(?!$)/);
      rest = lines.pop() ?? '';
      for (const line of lines) if (/^data:\s*\S/.test(line)) yield line.slice(5).trim();
    }
  } catch (error) {
    if (signal?.aborted) throw signal.reason;
    // The connection broke; what the reply lacks is judged by the reader.
    if (error instanceof ModelError && !isComplete()) throw error;
  }
  const last = rest.startsWith('data:') ? rest.slice(5).trim() : events ? '' : rest.trim();
  if (last === '[DONE]' || readRecord(last)) yield last;
  // A piece of a line is all that came of it, and says nothing about who sent it.
  else if (last && events && !isComplete()) throw brokenOff(server);
}

function readTokens(value: unknown): TokenCounts | undefined {
  const usage = recordOf(value);
  // Some only fill in the form.
  if (!usage?.prompt_tokens) return undefined;
  const count = (from: Record<string, unknown> | undefined, name: string) => {
    const number = from?.[name];
    return typeof number === 'number' && number > 0 ? number : 0;
  };
  const cached = count(recordOf(usage.prompt_tokens_details), 'cached_tokens');
  const reasoning = count(recordOf(usage.completion_tokens_details), 'reasoning_tokens');
  return {
    input: Math.max(0, count(usage, 'prompt_tokens') - cached),
    output: Math.max(0, count(usage, 'completion_tokens') - reasoning),
    reasoning,
    cache: { read: cached, write: 0 },
  };
}

/** About four characters a token; pictures are left out, since their bytes say nothing. */
function guessTokens({ messages, tools }: ChatRequest, written: number): TokenCounts {
  const asked = JSON.stringify([messages, tools], (name, value: unknown) => (name === 'image_url' ? '' : value));
  return {
    input: Math.ceil(asked.length / 4),
    output: Math.ceil(written / 4),
    reasoning: 0,
    cache: { read: 0, write: 0 },
  };
}

async function readText(response: IncomingMessage, limit: number): Promise<string> {
  let text = '';
  response.setEncoding('utf8');
  for await (const piece of response) {
    text += piece;
    if (text.length > limit) return text.slice(0, limit);
  }
  return text;
}
