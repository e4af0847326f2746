import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { setTimeout as wait } from 'node:timers/promises';

/** One request of the Code host, or of a chat, for the model's next words. */
export interface ModelRequest {
  /** As it arrived. */
  body: string;
  authorization?: string;
  messages: { role: string; content: unknown }[];
  /** Names of the tools that the model is told of. */
  tools: string[];
  /** What the tools answered so far in this conversation, as JSON where it is some; the newest comes last. */
  results: Result[];
}
/** Of any form: tests name the members they expect. */
export type Result = ReturnType<typeof JSON.parse>;

export type Answer = (response: ServerResponse, request: ModelRequest) => unknown;

/** A model whose words a test decides on, one answer for each request. */
export interface ModelServer {
  /** Variables that make a program use it. */
  env: { VARNOK_MODEL_URL: string; VARNOK_MODEL_KEY: string; VARNOK_MODEL: string };
  /** What is said next. Without an answer left it fails. */
  answers: Answer[];
  requests: ModelRequest[];
  /** Answers for conversations with these words in a message of the user, so that several can go on at once. */
  about: (words: string, answers: Answer[]) => void;
  close: () => void;
}

export const MODEL_KEY = 'sk-never-to-be-seen';

/** Tokens of its memory; answers of tools that would fill it are shortened. */
export async function startModelServer({ memory = 1000 } = {}): Promise<ModelServer> {
  const talks: { words: string; answers: Answer[] }[] = [];
  const server = createServer((request, response) => void answer(request, response));
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  const address = server.address();
  const port = address && typeof address !== 'string' ? address.port : 0;
  const model: ModelServer = {
    env: { VARNOK_MODEL_URL: `http://127.0.0.1:${port}`, VARNOK_MODEL_KEY: MODEL_KEY, VARNOK_MODEL: 'tiny-1' },
    answers: [],
    requests: [],
    about: (words, answers) => void talks.push({ words, answers }),
    close() {
      server.closeAllConnections();
      server.close();
    },
  };

  async function answer(incoming: IncomingMessage, response: ServerResponse): Promise<void> {
    let body = '';
    for await (const piece of incoming) body += piece;
    if (incoming.url === '/v1/models') {
      response.end(JSON.stringify({ data: [{ id: 'tiny-1', context_length: memory }, { id: 'embed-1' }] }));
      return;
    }
    // It chats, and nothing else.
    if (!incoming.url?.endsWith('/chat/completions')) {
      response.writeHead(404).end();
      return;
    }
    const request = readRequest(body, incoming.headers.authorization);
    model.requests.push(request);
    const asked = request.messages.filter(({ role }) => role === 'user').map(({ content }) => JSON.stringify(content));
    const talk = talks.find(({ words }) => asked.some((text) => text.includes(words)));
    const next = (talk ?? model).answers.shift();
    if (next) await next(response, request);
    else response.writeHead(500).end();
  }
  return model;
}

function readRequest(body: string, authorization: string | undefined): ModelRequest {
  const { messages = [], tools = [] } = JSON.parse(body);
  const answered = messages.filter(({ role }: { role: string }) => role === 'tool');
  return {
    body,
    authorization,
    messages,
    tools: tools.map((tool: Result) => tool.function.name),
    results: answered.map(({ content }: Result) => parsed(textOf(content))),
  };
}

function textOf(content: unknown): string {
  if (typeof content === 'string') return content;
  return Array.isArray(content) ? content.map((part: Result) => part.text ?? '').join('\n') : '';
}

function parsed(text: string): Result {
  try {
    return JSON.parse(text.replace(/\n\(The pictures? follows?\.\)$/, ''));
  } catch {
    return text;
  }
}

export const say = (text: string, read?: number): Answer => stream([{ content: text }], 'stop', { read });

/** A tool call; its input may be made from what the tools answered before it. */
export function call(name: string, input: object | ((results: Result[]) => object), options?: StreamOptions): Answer {
  return (response, request) => {
    const text = JSON.stringify(typeof input === 'function' ? input(request.results) : input);
    const { pieceMs, pause } = options ?? {};
    const size = pieceMs || pause ? 40 : text.length;
    const cut = (part: string) => part.match(new RegExp(`[^]{1,${size}}`, 'g')) ?? [];
    const rest = pause ? text.indexOf(pause.before) : 0;
    const pieces = [...cut(text.slice(0, rest)), ...cut(text.slice(rest))];
    const deltas = pieces.map((piece, index) => {
      const start = index === 0 ? { id: `call_${request.results.length}`, function: { name, arguments: piece } } : {};
      return { tool_calls: [{ index: 0, function: { arguments: piece }, ...start }] };
    });
    return stream(deltas, 'tool_calls', options)(response, request);
  };
}

export interface StreamOptions {
  /** Tokens that the request is said to have had. */
  read?: number;
  /** Time between the pieces of a long call, for whoever watches it arrive. */
  pieceMs?: number;
  /** The call stops before this text until the promise is kept. */
  pause?: { before: string; until: Promise<unknown> };
}

export function stream(deltas: readonly object[], finish: string, options: StreamOptions = {}): Answer {
  const { read = 50, pieceMs, pause } = options;
  return async (response) => {
    response.writeHead(200, { 'content-type': 'text/event-stream' });
    const send = (chunk: object) => response.write(`data: ${JSON.stringify(chunk)}\n\n`);
    for (const delta of deltas) {
      if (pause && JSON.stringify(delta).includes(JSON.stringify(pause.before).slice(1, -1))) await pause.until;
      send({ choices: [{ delta }] });
      if (pieceMs) await wait(pieceMs);
    }
    const usage = { prompt_tokens: read, completion_tokens: 7 };
    send({ choices: [{ delta: {}, finish_reason: finish }], usage });
    response.end('data: [DONE]\n\n');
  };
}
