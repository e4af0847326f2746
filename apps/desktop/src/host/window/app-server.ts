import { randomBytes, timingSafeEqual } from 'node:crypto';
import type { IncomingHttpHeaders, IncomingMessage, ServerResponse } from 'node:http';
import type { Http2ServerRequest, Http2ServerResponse } from 'node:http2';
import { type AddressInfo, createServer, type Socket } from 'node:net';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import type { ReadableStream } from 'node:stream/web';
import type { WebSocket, WebSocketServer } from 'ws';
import { makeCertificate } from './certificate';

export const APP_HOST = 'app.varnok.localhost';
/**
 * Page storage belongs to the origin, port included, so the port that the page sees
 * never changes: Chromium is told where to connect instead.
 */
export const APP_ORIGIN = `https://${APP_HOST}`;
/** Where the bridge connects. */
export const BRIDGE_PATH = '/host-bridge';

const COOKIE = 'varnok-window';
/** Of HTTP/2. */
const INTERNAL_ERROR = 2;

export type Handler = (request: Request) => Promise<Response>;
type Incoming = IncomingMessage | Http2ServerRequest;
type Outgoing = ServerResponse | Http2ServerResponse;

export interface AppServer {
  readonly port: number;
  readonly publicKeyHash: string;
  /** Lets the window's page in; nobody else learns its value. */
  readonly cookie: { name: string; value: string };
  serve(handler: Handler): void;
  /** Loads what answers, to be called while the browser is starting. */
  prepare(): void;
  close(): void;
}

/**
 * The server behind the app origin. HTTP/2, because pages hold dozens of long answers open.
 * The browser only has to know its port and key: what answers is loaded after that, or with
 * the first connection.
 */
export async function startAppServer(connected: (socket: WebSocket) => void): Promise<AppServer> {
  const { key, cert, publicKeyHash } = makeCertificate(APP_HOST);
  const secret = randomBytes(32).toString('hex');
  let handler: Handler = async () => new Response(null, { status: 503 });

  let sockets: Promise<WebSocketServer> | undefined;
  const socketServer = () => (sockets ??= startSockets());
  let answering: ReturnType<typeof startAnswering> | undefined;
  const server = () => (answering ??= startAnswering());
  async function startAnswering() {
    const { createSecureServer } = await import('node:http2');
    // Without `ca` Node would first read every authority it knows.
    const secure = createSecureServer({ key, cert, ca: [], allowHTTP1: true }, (incoming, outgoing) => {
      if (isOurs(incoming.headers, secret)) void answer(handler, incoming, outgoing);
      else outgoing.writeHead(403).end();
    });
    secure.on('upgrade', (incoming: IncomingMessage, socket, head) => {
      const fromPage = incoming.headers.origin === APP_ORIGIN && incoming.url === BRIDGE_PATH;
      if (fromPage && isOurs(incoming.headers, secret)) {
        void socketServer().then((bridge) => bridge.handleUpgrade(incoming, socket, head, connected));
      } else socket.end('HTTP/1.1 403 Forbidden\r\nconnection: close\r\n\r\n');
    });
    // Aborted handshakes of strangers.
    secure.on('sessionError', () => undefined);
    return secure;
  }

  const listener = createServer({ pauseOnConnect: true }, (socket: Socket) => {
    void server().then((secure) => secure.emit('connection', socket));
  });
  await new Promise<void>((resolve, reject) => {
    listener.once('error', reject);
    listener.listen(0, '127.0.0.1', resolve);
  });
  return {
    port: (listener.address() as AddressInfo).port,
    publicKeyHash,
    cookie: { name: COOKIE, value: secret },
    serve(next) {
      handler = next;
    },
    prepare() {
      void server();
      void socketServer();
    },
    close() {
      void sockets?.then(({ clients }) => {
        for (const socket of clients) socket.terminate();
      });
      listener.close();
    },
  };
}

async function startSockets(): Promise<WebSocketServer> {
  const { WebSocketServer } = await import('ws');
  return new WebSocketServer({ noServer: true, perMessageDeflate: false, maxPayload: 2 ** 30 });
}

/**
 * Any program and any web page can reach the port. Only the window has the cookie, and it
 * sends none for other sites' frames; an `Origin`, where one is named, must be ours as well.
 */
export function isOurs(headers: Pick<IncomingHttpHeaders, 'cookie' | 'origin'>, secret: string): boolean {
  if (headers.origin !== undefined && headers.origin !== APP_ORIGIN) return false;
  const sent = (headers.cookie ?? '').split('; ').find((cookie) => cookie.startsWith(`${COOKIE}=`));
  const value = Buffer.from(sent?.slice(COOKIE.length + 1) ?? '');
  const expected = Buffer.from(secret);
  return value.length === expected.length && timingSafeEqual(value, expected);
}

async function answer(handler: Handler, incoming: Incoming, outgoing: Outgoing): Promise<void> {
  const dropped = new AbortController();
  outgoing.on('close', () => dropped.abort());
  // After an answer that came before the end of an upload, the browser waits until it may stop sending.
  if ('stream' in incoming) incoming.stream.on('finish', () => incoming.complete || incoming.stream.close());
  try {
    const response = await handler(toRequest(incoming, dropped.signal));
    if (dropped.signal.aborted) return await response.body?.cancel();
    outgoing.writeHead(response.status, answerHeaders(response.headers));
    // A `head` request has no answer body, whatever the handler gives.
    if (response.body && incoming.method !== 'HEAD') {
      await pipeline(Readable.fromWeb(response.body as ReadableStream), outgoing);
    } else {
      await response.body?.cancel();
      outgoing.end();
    }
  } catch (error) {
    if (dropped.signal.aborted) return;
    console.error(error);
    // The page must see a failed request, not a short answer.
    if ('stream' in outgoing) outgoing.stream.close(INTERNAL_ERROR);
    else outgoing.destroy();
  }
}

function toRequest(incoming: Incoming, signal: AbortSignal): Request {
  const headers = new Headers();
  for (const [name, value] of Object.entries(incoming.headers)) {
    // The cookie is between Chromium and this server.
    if (value === undefined || name.startsWith(':') || name === 'cookie') continue;
    for (const one of [value].flat()) headers.append(name, one);
  }
  const method = incoming.method ?? 'GET';
  const body = method === 'GET' || method === 'HEAD' ? undefined : Readable.toWeb(incoming);
  const init = { method, headers, signal, body, duplex: 'half' };
  return new Request(new URL(incoming.url ?? '/', APP_ORIGIN), init as RequestInit);
}

/** HTTP/2 forbids headers about the connection. */
const OF_CONNECTION = new Set(['connection', 'keep-alive', 'transfer-encoding', 'upgrade', 'proxy-connection']);

function answerHeaders(headers: Headers): Record<string, string | string[]> {
  // Without it, going back in history may bring files of an older version.
  const result: Record<string, string | string[]> = { 'cache-control': 'no-store' };
  for (const [name, value] of headers) if (!OF_CONNECTION.has(name) && name !== 'set-cookie') result[name] = value;
  const cookies = headers.getSetCookie();
  if (cookies.length > 0) result['set-cookie'] = cookies;
  return result;
}
