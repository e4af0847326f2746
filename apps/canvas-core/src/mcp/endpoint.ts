import { randomUUID } from 'node:crypto';
import { resolve } from 'node:path';
import { type JsonRpcServer, openJsonRpcServer } from '@varnok/common/json-rpc-http';
import { MESSAGE_META, SESSION_META } from '@varnok/common/tool-call-meta';
import { isRecord } from '../document/fields';
import { projectHash } from '../storage/project-folders';
import type { CanvasToolResult } from '../tools/tool-result';

/** A folder whose canvases agents may reach with its token. Tokens are never written down, so each run has its own. */
interface Registration {
  readonly projectDir: string;
  readonly projectKey: string;
  readonly token: string;
}
export interface ProjectEndpoint extends Pick<Registration, 'projectKey' | 'token'> {
  readonly url: string;
}

/** A call as it arrives. */
export interface ReceivedCall {
  readonly name: unknown;
  readonly args: unknown;
  readonly turnId?: string;
  readonly agentId?: string;
}

export interface EndpointOptions {
  instructions: (projectDir: string) => Promise<string>;
  tools: () => readonly unknown[];
  callTool: (projectDir: string, call: ReceivedCall, signal: AbortSignal) => Promise<CanvasToolResult>;
}

const CANVAS_MCP_SERVER_NAME = 'varnok-canvas';
const MAX_BODY_BYTES = 4 * 1024 * 1024;
const RECEIVE_MS = 60_000;

/** The door through which agents reach the canvases; it opens with the first folder. */
export class CanvasEndpoint {
  readonly #registrations = new Map<string, Registration>();
  #server: Promise<JsonRpcServer> | undefined;

  constructor(private readonly options: EndpointOptions) {}

  /** A folder keeps its token, also when the server had to be opened anew. */
  async register(folder: string): Promise<ProjectEndpoint> {
    const port = await this.ensureListening();
    const projectDir = resolve(folder);
    const projectKey = projectHash(projectDir);
    const { token } = this.#registrations.get(projectKey) ?? { token: randomUUID() };
    this.#registrations.set(projectKey, { projectDir, projectKey, token });
    return { url: `http://127.0.0.1:${port}/mcp?project=${projectKey}`, token, projectKey };
  }

  unregister(folder: string): void {
    this.#registrations.delete(projectHash(folder));
  }

  async ensureListening(): Promise<number> {
    this.#server ??= this.#open();
    const opening = this.#server;
    try {
      return (await opening).port;
    } catch (error) {
      if (this.#server === opening) this.#server = undefined;
      throw error;
    }
  }

  async close(): Promise<void> {
    const server = this.#server;
    this.#server = undefined;
    await (await server?.catch(() => undefined))?.close();
  }

  #open(): Promise<JsonRpcServer> {
    const { instructions, tools, callTool } = this.options;
    return openJsonRpcServer<Registration>({
      longestBody: { bytes: MAX_BODY_BYTES },
      receiveMs: RECEIVE_MS,
      admit: ({ headers }, { pathname, searchParams }) => {
        if (pathname !== '/mcp') return 404;
        const key = searchParams.get('project') ?? headers['x-varnok-canvas-project'] ?? '';
        const registration = this.#registrations.get(String(key));
        return registration && headers.authorization === `Bearer ${registration.token}` ? registration : 403;
      },
      methods: {
        initialize: async (_params, { projectDir }) => ({
          protocolVersion: '2025-11-25',
          capabilities: { tools: {} },
          serverInfo: { name: CANVAS_MCP_SERVER_NAME, version: '1.0.0' },
          instructions: await instructions(projectDir),
        }),
        'tools/list': () => ({ tools: tools() }),
        'tools/call': (params, { projectDir }, signal) => callTool(projectDir, readCall(params), signal),
        ping: () => ({}),
      },
    });
  }
}

function readCall(params: unknown): ReceivedCall {
  const { name, arguments: args, _meta } = isRecord(params) ? params : {};
  const meta = isRecord(_meta) ? _meta : {};
  const text = (value: unknown) => (typeof value === 'string' && value ? value : undefined);
  return { name, args: args ?? {}, turnId: text(meta[MESSAGE_META]), agentId: text(meta[SESSION_META]) };
}
