import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { sessionFile, writeSession } from '@varnok/core/session-file';
import type { SessionAnswer } from '@varnok/desktop/shared/service-records';
import { previewSite } from '@varnok/service/preview/preview-site';
import { openService, type Service, type ServiceOptions } from '@varnok/service/service';
import { freePort } from './application';

const programs = fileURLToPath(new URL('../../dist/programs', import.meta.url));

export interface TestService {
  origin: string;
  /** Variables that lead an application to this service. */
  env: Record<string, string>;
  /** An account that is there from the start, and a token of it. */
  account: { email: string; password: string; token: string };
  /** Keeps the service's data; removed at the end. */
  folder: string;
  /**
   * The next requests that begin so, such as "POST /api/chat", are refused with this status.
   * Without a body the answer has none that could be read.
   */
  refuse: (request: string, status: number, body?: object, times?: number) => void;
  /** The next such requests are carried out, but their answers get lost. */
  loseAnswer: (request: string, times?: number) => void;
  /** The service ends at once; nothing listens at its address any more. */
  goAway: () => Promise<void>;
  /** It starts again at the same address with what it had stored. */
  comeBack: () => Promise<void>;
  /** Sends a request as the seeded account, or with another token. */
  ask: (request: string, options?: { body?: object | Uint8Array<ArrayBuffer>; token?: string }) => Promise<Response>;
  /** Approves a device code as the user would in the browser; answers the page's heading. */
  approve: (userCode: string, values?: Record<string, string>) => Promise<string>;
  /** Makes another account and answers a token of it. */
  signUp: (email: string) => Promise<string>;
  /** Leaves a user-data folder as if somebody had signed in there before. */
  signIn: (userData: string) => Promise<void>;
  close: () => Promise<void>;
}

interface Disturbance {
  request: string;
  times: number;
  act: (request: IncomingMessage, response: ServerResponse) => 'answered' | 'goes on';
}

/** The real service with failures on demand. */
export async function startService(options: Partial<ServiceOptions> = {}): Promise<TestService> {
  const folder = options.folder ?? (await mkdtemp(join(tmpdir(), 'varnok-service-')));
  const port = await freePort();
  const origin = `http://127.0.0.1:${port}`;
  const account = { email: 'ada@example.com', password: 'correct horse', token: randomBytes(16).toString('hex') };
  let disturbances: Disturbance[] = [];
  let service: Service;
  let server: Server;

  const comeBack = async () => {
    const seed = service ? undefined : account;
    service = await openService({ folder, origin, seed, programs, ...options });
    const { listener } = service;
    server = createServer((request, response) => {
      if (disturb(request, response) === 'goes on') listener(request, response);
    }).listen(port, '127.0.0.1');
    await once(server, 'listening');
  };
  const goAway = async () => {
    service.close();
    server.close();
    server.closeAllConnections();
    await once(server, 'close');
  };

  function disturb(request: IncomingMessage, response: ServerResponse): 'answered' | 'goes on' {
    const asked = `${request.method} ${request.url}`;
    const found = disturbances.find((entry) => asked.startsWith(entry.request));
    if (!found) return 'goes on';
    found.times--;
    disturbances = disturbances.filter(({ times }) => times > 0);
    return found.act(request, response);
  }

  const ask: TestService['ask'] = (request, { body, token = account.token } = {}) => {
    const [method, path] = request.split(' ');
    const isBytes = body instanceof Uint8Array;
    return fetch(`${origin}${path}`, {
      method,
      headers: { authorization: `Bearer ${token}` },
      body: isBytes || body === undefined ? body : JSON.stringify(body),
    });
  };

  const approve: TestService['approve'] = async (userCode, values = {}) => {
    const form = { user_code: userCode, email: account.email, password: account.password, decision: 'approve' };
    const body = new URLSearchParams({ ...form, ...values });
    const page = await (await fetch(`${origin}/device`, { method: 'POST', body })).text();
    return /<h1>(.*)<\/h1>/.exec(page)?.[1] ?? '';
  };

  await comeBack();
  const previewPort = await freePort();
  const previews = createServer(previewSite).listen(previewPort, '127.0.0.1');
  return {
    origin,
    env: {
      VARNOK_DESKTOP_API: origin,
      VARNOK_ACCOUNT_URL: origin,
      VARNOK_PREVIEW_URL: `http://127.0.0.1:${previewPort}`,
    },
    account,
    folder,
    refuse(request, status, body, times = 1) {
      const act: Disturbance['act'] = (asked, response) => {
        // An answer before the end of an upload would break it.
        asked.resume().on('end', () => {
          response.writeHead(status, { 'content-type': 'application/json' }).end(body && JSON.stringify(body));
        });
        return 'answered';
      };
      disturbances.push({ request, times, act });
    },
    loseAnswer(request, times = 1) {
      const act: Disturbance['act'] = (_, response) => {
        response.writeHead = () => response.destroy();
        return 'goes on';
      };
      disturbances.push({ request, times, act });
    },
    goAway,
    comeBack,
    ask,
    approve,
    async signUp(email) {
      const code = await (await ask('POST /api/auth/device/code', { body: { client_id: 'test' } })).json();
      await approve(code.user_code, { email, new_email: email });
      return (await (await ask('POST /api/auth/device/token', { body: code })).json()).access_token;
    },
    async signIn(userData) {
      const { user }: SessionAnswer = await (await ask('GET /api/auth/get-session')).json();
      await writeSession(sessionFile(userData), { service: 'local', token: account.token, user });
    },
    async close() {
      previews.close();
      previews.closeAllConnections();
      await goAway();
      if (!options.folder) await rm(folder, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}
