import { type IncomingMessage, request as requestHttp } from 'node:http';
import { request as requestHttps } from 'node:https';
import type { Failure, TokenCounts } from '@varnok/desktop/shared/session-records';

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
export interface ChatToolCall {
  id: string;
  type: 'function';
  function: { name: string; arguments: string };
}
export type ChatMessage =
  | { role: 'system' | 'user'; content: ChatContent }
  | { role: 'assistant'; content: string | null; tool_calls?: ChatToolCall[] }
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
  maxTokens?: number;
}

/** What a model says, piece by piece. */
export type ChatPiece =
  | { type: 'text'; text: string }
  | { type: 'reasoning'; text: string }
  /** A tool call; `index` tells calls apart, `arguments` is the next piece of their JSON text. */
  | { type: 'call'; index: number; id?: string; name?: string; arguments: string }
  | { type: 'end'; finish?: string; tokens?: TokenCounts };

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

const SILENCE_MS = 300_000;
const MAX_ERROR_BODY = 60_000;
const MAX_LINE = 32 * 1024 * 1024;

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
  { model, messages, tools, effort, maxTokens }: ChatRequest,
  signal?: AbortSignal,
): AsyncGenerator<ChatPiece> {
  const response = await send(server, '/chat/completions', signal, {
    model,
    messages,
    stream: true,
    stream_options: { include_usage: true },
    ...(tools?.length ? { tools } : {}),
    ...(effort ? { reasoning_effort: effort } : {}),
    ...(maxTokens ? { max_tokens: maxTokens } : {}),
  });
  const end: ChatPiece & { type: 'end' } = { type: 'end' };
  let finished = false;
  let words = false;
  for await (const line of dataLines(server, response, signal)) {
    if (line === '[DONE]') {
      finished = true;
      break;
    }
    const chunk = readRecord(line);
    if (!chunk) throw nonsense(server);
    if (chunk.error) throw refusal(server, response.statusCode ?? 200, line);
    end.tokens = readTokens(chunk.usage) ?? end.tokens;
    const choice = Array.isArray(chunk.choices) ? record(chunk.choices[0]) : undefined;
    if (!choice) continue;
    // A server that can't stream answers with the whole message.
    for (const piece of readPieces(record(choice.delta) ?? record(choice.message))) {
      words = true;
      yield piece;
    }
    if (typeof choice.finish_reason === 'string') {
      end.finish = choice.finish_reason;
      finished = true;
    }
  }
  if (!finished) {
    if (!words) throw nonsense(server);
    throw new ModelError(
      `The model server at ${place(server)} closed the connection in the middle of its reply.`,
      { type: 'provider.invalid-output', message: 'The model response did not complete' },
      true,
    );
  }
  yield end;
}

/** The server's model list as it tells it: one record a model. */
export async function listServerModels(server: ModelServer, signal?: AbortSignal): Promise<Record<string, unknown>[]> {
  const response = await send(server, '/models', signal);
  const answer = readRecord(await readText(response, MAX_LINE));
  const rows = answer && (Array.isArray(answer.data) ? answer.data : answer.models);
  if (!Array.isArray(rows)) throw nonsense(server);
  return rows.map(record).filter((row) => row !== undefined);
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

function send(server: ModelServer, path: string, signal?: AbortSignal, body?: unknown): Promise<IncomingMessage> {
  const { base, key, silenceMs } = server;
  if (!URL.canParse(base) || !/^https?:$/.test(new URL(base).protocol)) {
    throw new ModelError('VARNOK_MODEL_URL is no web address. Correct it and start Varnok again.', {
      type: 'provider.invalid-request',
      message: 'Invalid request',
    });
  }
  const url = new URL(base + path);
  return new Promise((resolve, reject) => {
    const text = body === undefined ? undefined : JSON.stringify(body);
    const request = (url.protocol === 'https:' ? requestHttps : requestHttp)(url, {
      method: text === undefined ? 'GET' : 'POST',
      signal,
      headers: {
        accept: text === undefined ? 'application/json' : 'text/event-stream, application/json',
        ...(text === undefined
          ? {}
          : { 'content-type': 'application/json', 'content-length': Buffer.byteLength(text) }),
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
    request.end(text);
  });
}

/** The data of a server's events; a plain JSON answer counts as one. */
async function* dataLines(server: ModelServer, response: IncomingMessage, signal?: AbortSignal) {
  const events = response.headers['content-type']?.includes('event-stream') ?? false;
  let rest = '';
  try {
    response.setEncoding('utf8');
    for await (const text of response) {
      rest += text;
      if (rest.length > MAX_LINE) throw nonsense(server);
      if (!events && !/^\s*data:/.test(rest)) continue;
      const lines = rest.split(/\r\n|\n|\r(?!$)/);
      rest = lines.pop() ?? '';
      for (const line of lines) if (line.startsWith('data:')) yield line.slice(5).trim();
    }
  } catch (error) {
    if (signal?.aborted) throw signal.reason;
    // The connection broke; what the reply lacks is judged by the reader.
    if (error instanceof ModelError) throw error;
  }
  if (rest.startsWith('data:')) yield rest.slice(5).trim();
  else if (!events && rest.trim()) yield rest;
}

function* readPieces(delta: Record<string, unknown> | undefined): Generator<ChatPiece> {
  if (!delta) return;
  const reasoning = delta.reasoning_content ?? delta.reasoning;
  if (typeof reasoning === 'string' && reasoning) yield { type: 'reasoning', text: reasoning };
  if (typeof delta.content === 'string' && delta.content) yield { type: 'text', text: delta.content };
  if (!Array.isArray(delta.tool_calls)) return;
  for (const [position, entry] of delta.tool_calls.entries()) {
    const call = record(entry);
    const made = record(call?.function);
    if (!call || !made) continue;
    yield {
      type: 'call',
      index: typeof call.index === 'number' ? call.index : position,
      id: typeof call.id === 'string' && call.id ? call.id : undefined,
      name: typeof made.name === 'string' && made.name ? made.name : undefined,
      // Some servers send the arguments as an object at once.
      arguments: typeof made.arguments === 'string' ? made.arguments : JSON.stringify(made.arguments ?? {}),
    };
  }
}

function readTokens(value: unknown): TokenCounts | undefined {
  const usage = record(value);
  if (!usage) return undefined;
  const count = (from: Record<string, unknown> | undefined, name: string) => {
    const number = from?.[name];
    return typeof number === 'number' && number > 0 ? number : 0;
  };
  const cached = count(record(usage.prompt_tokens_details), 'cached_tokens');
  const reasoning = count(record(usage.completion_tokens_details), 'reasoning_tokens');
  return {
    input: Math.max(0, count(usage, 'prompt_tokens') - cached),
    output: Math.max(0, count(usage, 'completion_tokens') - reasoning),
    reasoning,
    cache: { read: cached, write: 0 },
  };
}

function unreachable(server: ModelServer, error: Error): ModelError {
  if (error instanceof ModelError) return error;
  const code = 'code' in error && typeof error.code === 'string' ? error.code : undefined;
  return new ModelError(
    `The model server at ${place(server)} can’t be reached. Start it, or correct VARNOK_MODEL_URL, then try again.`,
    { type: 'provider.transport', message: 'Unable to connect', ...(code ? { name: code } : {}) },
    true,
  );
}

function silence(server: ModelServer): ModelError {
  const seconds = Math.round(server.silenceMs / 1000);
  return new ModelError(
    `The model server at ${place(server)} said nothing for ${seconds} seconds. Try again, or choose a faster model.`,
    { type: 'provider.timeout', message: 'The model took too long to respond. Try again.' },
  );
}

function nonsense(server: ModelServer): ModelError {
  return new ModelError(
    `The answer from ${place(server)} is no chat completion. Check that VARNOK_MODEL_URL names a model server.`,
    { type: 'provider.invalid-output', message: 'Invalid model response' },
  );
}

/** A status other than 200, or an error in the middle of a reply. */
function refusal(server: ModelServer, status: number, answer: string, retryAfter?: string): ModelError {
  const text = withoutKey(answer, server.key);
  const error = readRecord(text)?.error;
  const told = typeof error === 'string' ? error : record(error)?.message;
  const said = typeof told === 'string' && told.trim() ? `: ${told.trim().split('\n', 1)[0]?.slice(0, 300)}` : '.';
  const at = place(server);
  const seconds = Number(retryAfter);
  const overflow = /context.{0,20}(length|window|size)|maximum context|too many tokens/i.test(said);
  const type = overflow
    ? 'provider.context-overflow'
    : status === 429
      ? 'provider.rate-limit'
      : status >= 500
        ? 'provider.internal'
        : 'provider.invalid-request';
  const sentence =
    status === 401 || status === 403
      ? `The model server at ${at} refused the key. Correct VARNOK_MODEL_KEY and start Varnok again.`
      : status >= 300 && status < 400
        ? `The model server at ${at} has moved. Set VARNOK_MODEL_URL to its new address and start Varnok again.`
        : status === 404
          ? `The model server at ${at} doesn’t know this address or model${said}`
          : `The model server at ${at} refused the request${said}`;
  return new ModelError(
    sentence,
    { type, status, ...(typeof told === 'string' ? { message: told } : {}), response: { status, body: text } },
    status === 408 || status === 429 || status >= 500,
    seconds > 0 ? seconds * 1000 : undefined,
  );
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

function record(value: unknown): Record<string, unknown> | undefined {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
    ? (value as Record<string, unknown>)
    : undefined;
}

function readRecord(text: string): Record<string, unknown> | undefined {
  try {
    return record(JSON.parse(text));
  } catch {
    return undefined;
  }
}
