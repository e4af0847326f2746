import { setTimeout as wait } from 'node:timers/promises';
import { withTimeLimit } from '@varnok/common/time-limit';
import type { ToolContent } from '@varnok/desktop/shared/session-records';
import { isRecord } from '@varnok/desktop/shared/values';

/*
 * The part of the Model Context Protocol that an agent needs: a server's tools,
 * and calling them. How messages travel is the transport's business.
 */

export interface McpTransport {
  /** One request; completes with its result. Raising the signal tells the server to stop. */
  request(method: string, params: object, signal: AbortSignal): Promise<unknown>;
  notify(method: string, params?: object, signal?: AbortSignal): Promise<void>;
  /** Hears what the server says between requests, where that needs a connection of its own. */
  listen?(): void;
  /** Tells the server to stop what it still does for us. */
  close(): Promise<void>;
}

/** What a server may say unasked. */
export interface McpListener {
  toolsChanged(): void;
  /** The connection is gone; calls fail from now on. */
  ended(): void;
}

export interface McpTool {
  name: string;
  description: string;
  inputSchema: Record<string, unknown>;
  /** The server says that calls change nothing. */
  readOnly: boolean;
}

export interface McpClient {
  readonly instructions: string | undefined;
  readonly tools: readonly McpTool[];
  /** Completes with newer tools, while there may be some. */
  readonly reading: Promise<void> | undefined;
  /** Completes with what the tool answered; `failed` when the tool itself says so. */
  call(name: string, args: object, options: CallOptions): Promise<{ content: ToolContent[]; failed: boolean }>;
  close(): Promise<void>;
}

export interface CallOptions {
  signal: AbortSignal;
  meta?: Record<string, string>;
}

/** A failure of the connection, as a sentence for the user. */
export class McpError extends Error {
  override name = 'McpError';
  constructor(
    message: string,
    readonly about: {
      /** What the server asks for before it lets anyone in, from its "WWW-Authenticate" header. */
      challenge?: string;
      /** The server has forgotten us and did nothing; a new connection may do better. */
      forgotten?: true;
      /** Nothing was done: the server said no in its own words, or never got the request. */
      undone?: 'refused' | 'unreached';
    } = {},
  ) {
    super(message);
  }
}

const PROTOCOL_VERSION = '2025-11-25';
const CONNECT_MS = 30_000;
/** A call may add tools, which the agent looks for at once. News of them travels apart from the answer, and may come just after it. */
const NEWS_MS = 50;
const MAX_PAGES = 100;
/** Stands in every request to the model. */
const MAX_DESCRIPTION = 8000;
/** More than the page would show and a model could read. */
const MAX_TEXT = 400_000;
const MAX_IMAGE = 7_000_000;

interface ConnectOptions {
  ended?: () => void;
  /** How long the server may take for its first answer. */
  limitMs?: number;
  /** Gives up before that. */
  signal?: AbortSignal;
}

export async function connectMcp(
  open: (listener: McpListener) => McpTransport,
  { ended = () => {}, limitMs = CONNECT_MS, signal: stop = new AbortController().signal }: ConnectOptions = {},
): Promise<McpClient> {
  stop.throwIfAborted();
  let tools: McpTool[] = [];
  let hasChanged = false;
  let reading: Promise<void> | undefined;
  const readAgain = async () => {
    // Many say so for each of the tools they add.
    while (hasChanged) {
      hasChanged = false;
      tools = await listTools(transport, stop).catch(() => tools);
    }
    reading = undefined;
  };
  const toolsChanged = () => {
    hasChanged = true;
    reading ??= readAgain();
  };
  const transport = open({ ended, toolsChanged });
  try {
    const signal = withTimeLimit(stop, limitMs);
    const answer = await transport.request(
      'initialize',
      { protocolVersion: PROTOCOL_VERSION, capabilities: {}, clientInfo: { name: 'varnok', version: '1.0.0' } },
      signal,
    );
    await transport.notify('notifications/initialized', undefined, signal);
    const listen = tellsOfTools(answer) ? transport.listen : undefined;
    listen?.();
    tools = await listTools(transport, stop);
    const instructions = isRecord(answer) && typeof answer.instructions === 'string' ? answer.instructions : undefined;
    return {
      instructions,
      get tools() {
        return tools;
      },
      get reading() {
        return reading;
      },
      async call(name, args, { signal: stop, meta }) {
        const params = { name, arguments: args, ...(meta ? { _meta: meta } : {}) };
        const result = readResult(await transport.request('tools/call', params, stop));
        if (listen) await wait(NEWS_MS);
        return result;
      },
      close: () => transport.close(),
    };
  } catch (error) {
    await transport.close();
    if (error instanceof Error && error.name === 'TimeoutError') throw new McpError('It did not answer in time.');
    throw error;
  }
}

const tellsOfTools = (answer: unknown) =>
  isRecord(answer) &&
  isRecord(answer.capabilities) &&
  isRecord(answer.capabilities.tools) &&
  answer.capabilities.tools.listChanged === true;

async function listTools(transport: McpTransport, stop: AbortSignal): Promise<McpTool[]> {
  const tools: McpTool[] = [];
  let cursor: unknown;
  for (let page = 0; page < MAX_PAGES; page++) {
    const signal = withTimeLimit(stop, CONNECT_MS);
    const answer = await transport.request('tools/list', cursor === undefined ? {} : { cursor }, signal);
    if (!isRecord(answer) || !Array.isArray(answer.tools)) break;
    tools.push(...answer.tools.flatMap(readTool));
    cursor = answer.nextCursor;
    if (typeof cursor !== 'string') break;
  }
  return tools;
}

function readTool(value: unknown): McpTool[] {
  if (!isRecord(value) || typeof value.name !== 'string' || !isForAgents(value)) return [];
  const { name, description, inputSchema, annotations } = value;
  return [
    {
      name,
      description: typeof description === 'string' ? description.slice(0, MAX_DESCRIPTION) : '',
      // Some models refuse a schema without properties.
      inputSchema: { type: 'object', properties: {}, ...(isRecord(inputSchema) ? inputSchema : {}) },
      readOnly: isRecord(annotations) && annotations.readOnlyHint === true,
    },
  ];
}

/** Some tools serve a server's own pages only, others answer only to clients that can wait for a task. */
function isForAgents({ _meta: meta, execution }: Record<string, unknown>): boolean {
  const { visibility } = isRecord(meta) && isRecord(meta.ui) ? meta.ui : {};
  const isHidden = Array.isArray(visibility) && !visibility.includes('model');
  return !isHidden && !(isRecord(execution) && execution.taskSupport === 'required');
}

function readResult(value: unknown): { content: ToolContent[]; failed: boolean } {
  const result = isRecord(value) ? value : {};
  const content = Array.isArray(result.content) ? result.content.flatMap(readContent) : [];
  if (content.length === 0 && result.structuredContent !== undefined) {
    content.push(text(JSON.stringify(result.structuredContent)));
  }
  return { content, failed: result.isError === true };
}

const text = (value: string): ToolContent => ({
  type: 'text',
  text: value.length > MAX_TEXT ? `${value.slice(0, MAX_TEXT)}\n(The answer goes on.)` : value,
});

function readContent(item: unknown): ToolContent[] {
  if (!isRecord(item)) return [];
  if (item.type === 'text' && typeof item.text === 'string') return [text(item.text)];
  if (item.type === 'image' && typeof item.data === 'string' && typeof item.mimeType === 'string') {
    return [picture(item.mimeType, item.data)];
  }
  if (item.type === 'resource_link' && typeof item.uri === 'string') {
    return [text(typeof item.name === 'string' ? `${item.name}: ${item.uri}` : item.uri)];
  }
  if (item.type === 'resource' && isRecord(item.resource)) {
    const { uri, text: content, blob, mimeType } = item.resource;
    if (typeof blob === 'string' && typeof mimeType === 'string' && mimeType.startsWith('image/')) {
      return [picture(mimeType, blob)];
    }
    if (typeof content === 'string') return [text(content)];
    const isText = typeof mimeType === 'string' && /^text\/|\bjson\b/.test(mimeType);
    if (typeof blob === 'string' && isText) return [text(Buffer.from(blob, 'base64').toString())];
    return [text(`(The resource ${String(uri)} is no text.)`)];
  }
  return [text(`(Content of the kind “${String(item.type)}” can’t be shown.)`)];
}

function picture(mime: string, data: string): ToolContent {
  if (data.length > MAX_IMAGE) return text('(A picture that is too large to be shown.)');
  // Models know this kind by its proper name alone.
  const kind = mime === 'image/jpg' ? 'image/jpeg' : mime;
  return { type: 'file', uri: `data:${kind};base64,${data}` };
}

/** The answer to a request that a server sends to us: we offer it nothing but a sign of life. */
export function answerServer(message: Record<string, unknown>): object {
  const { id, method } = message;
  if (method === 'ping') return { jsonrpc: '2.0', id, result: {} };
  return { jsonrpc: '2.0', id, error: { code: -32601, message: 'Method not found' } };
}

/** The result in a response; a refusal becomes a sentence. */
export function readResponse(message: Record<string, unknown>): unknown {
  // Some fill in both members.
  if (message.error === undefined || message.error === null) return message.result;
  const said = isRecord(message.error) ? message.error.message : undefined;
  throw new McpError(typeof said === 'string' && said ? said : 'The server refused the request.', {
    undone: 'refused',
  });
}
