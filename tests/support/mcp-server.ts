import { createHash, randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { setTimeout as wait } from 'node:timers/promises';
import { Server } from '@modelcontextprotocol/sdk/server/index.js';
import { StreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/streamableHttp.js';
import { freePort } from './application';
import { answerAsTestServer } from './mcp-tools.js';

export interface TestMcpServer {
  url: string;
  /** Headers of the last request. */
  headers: () => IncomingMessage['headers'];
  /** How many requests it has not answered yet. */
  working: () => number;
  /** Forgets all connections, as after a restart. */
  forget: () => void;
  close: () => Promise<void>;
}

interface Options {
  /** Lets in only who has signed in; "registered" takes no applications it doesn't know. */
  signIn?: 'open' | 'registered';
  /** Answers each call as a stream of events, or as one JSON text. */
  json?: boolean;
}

/** An MCP server at an address, with a sign-in like the services people use. */
export async function startMcpServer({ signIn, json = false }: Options = {}): Promise<TestMcpServer> {
  const port = await freePort();
  const origin = `http://127.0.0.1:${port}`;
  const transports = new Map<string, StreamableHTTPServerTransport>();
  const tokens = new Set<string>();
  const codes = new Map<string, string>();
  let headers: IncomingMessage['headers'] = {};
  let working = 0;

  const answer = async (request: IncomingMessage, response: ServerResponse) => {
    const url = new URL(request.url ?? '/', origin);
    const reply = (value: object, status = 200) => {
      response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(value));
    };
    if (url.pathname === '/.well-known/oauth-protected-resource/mcp') {
      return reply({ resource: `${origin}/mcp`, authorization_servers: [origin], scopes_supported: ['tides'] });
    }
    if (url.pathname === '/.well-known/oauth-authorization-server') {
      // As from far away: what is shown of the server meanwhile must be true as well.
      await wait(200);
      return reply({
        issuer: origin,
        authorization_endpoint: `${origin}/authorize`,
        token_endpoint: `${origin}/token`,
        ...(signIn === 'open' ? { registration_endpoint: `${origin}/register` } : {}),
      });
    }
    if (url.pathname === '/register') return reply({ client_id: 'made-just-now' }, 201);
    if (url.pathname === '/authorize') {
      // The user agrees at once.
      const code = randomUUID();
      codes.set(code, url.searchParams.get('code_challenge') ?? '');
      const back = new URL(url.searchParams.get('redirect_uri') ?? '');
      back.searchParams.set('code', code);
      back.searchParams.set('state', url.searchParams.get('state') ?? '');
      return void response.writeHead(302, { location: back.href }).end();
    }
    if (url.pathname === '/token') {
      const form = new URLSearchParams(await text(request));
      const proof = createHash('sha256')
        .update(form.get('code_verifier') ?? '')
        .digest('base64url');
      const known = form.get('grant_type') === 'refresh_token' || codes.get(form.get('code') ?? '') === proof;
      if (!known) return reply({ error: 'invalid_grant' }, 400);
      const token = randomUUID();
      tokens.add(`Bearer ${token}`);
      // Short enough to need renewing before the next request.
      return reply({ access_token: token, refresh_token: 'again', expires_in: 30, token_type: 'Bearer' });
    }
    if (url.pathname !== '/mcp') return void response.writeHead(404).end();
    headers = request.headers;
    if (signIn && !tokens.has(request.headers.authorization ?? '')) {
      const challenge = `Bearer resource_metadata="${origin}/.well-known/oauth-protected-resource/mcp"`;
      return void response.writeHead(401, { 'www-authenticate': challenge }).end();
    }
    const session = request.headers['mcp-session-id'];
    const known = typeof session === 'string' ? transports.get(session) : undefined;
    if (session && !known) return reply({ jsonrpc: '2.0', id: null, error: { code: -32001, message: 'Gone' } }, 404);
    working++;
    response.on('close', () => working--);
    await (known ?? (await open())).handleRequest(request, response);
  };
  const open = async () => {
    const transport = new StreamableHTTPServerTransport({
      enableJsonResponse: json,
      sessionIdGenerator: randomUUID,
      onsessioninitialized: (id) => void transports.set(id, transport),
    });
    const server = new Server(
      { name: 'test', version: '1' },
      { capabilities: { tools: {} }, instructions: 'Mind the tide.' },
    );
    answerAsTestServer(server);
    await server.connect(transport);
    return transport;
  };

  const listener = createServer((request, response) => {
    answer(request, response).catch((error: unknown) => response.destroy(error instanceof Error ? error : undefined));
  }).listen(port, '127.0.0.1');
  await once(listener, 'listening');
  return {
    url: `${origin}/mcp`,
    headers: () => headers,
    working: () => working,
    forget: () => transports.clear(),
    async close() {
      listener.close();
      listener.closeAllConnections();
      await once(listener, 'close');
    },
  };
}

async function text(request: IncomingMessage): Promise<string> {
  let body = '';
  for await (const piece of request.setEncoding('utf8')) body += piece;
  return body;
}
