/*
 * Runs the proxy against a real HTTP server on this computer, so that streaming, unpacking and
 * redirects are those of the platform's fetch. Each test gives proxyTo a listener that plays the
 * service, sends requests with ask, and reads from told what the proxy reported. The servers are
 * closed after each test.
 */
import { createServer, type IncomingHttpHeaders, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { gzipSync } from 'node:zlib';
import { afterEach, expect, test, vi } from 'vitest';
import { createApiProxy } from './api-proxy';

const closing: (() => void)[] = [];
afterEach(() => {
  // splice empties the list as it hands out the functions, so no server is closed a second time
  // after the next test.
  for (const close of closing.splice(0)) close();
});

/**
 * Only undefined brings in the default: null stays null and stands for nobody signed in.
 */
async function proxyTo(listener: RequestListener, token: string | null = 'secret') {
  const server = createServer(listener);
  closing.push(() => server.close());
  // Port 0 lets the system choose a free one. The port can be read only once the server listens.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const { port } = server.address() as AddressInfo;
  const told = { unauthorized: vi.fn(), latest: vi.fn() };
  const proxy = createApiProxy({
    origin: `http://127.0.0.1:${port}`,
    version: '1.2.3',
    token: async () => token,
    ...told,
  });
  const ask = (path: string, init?: RequestInit & { duplex?: 'half' }) => {
    // The proxy takes just the path and the query from this address and puts its own origin before
    // them.
    const url = new URL(path, 'https://app.varnok.localhost');
    return proxy(new Request(url, init), url);
  };
  return { ask, told };
}

test('an upload reaches the service as it comes, without the cookies of the page', async () => {
  // Filled by the listener, so it is complete only after the answer has come.
  let seen: { url?: string; headers: IncomingHttpHeaders; body: string } | undefined;
  const { ask } = await proxyTo(async (request, response) => {
    let body = '';
    for await (const part of request) body += part;
    seen = { url: request.url, headers: request.headers, body };
    response.setHeader('set-cookie', 'a=1').setHeader('content-type', 'text/plain').end('kept');
  });
  // A stream has no length known beforehand, and the pause splits it in two. The service must
  // still read "one two". Such a body needs duplex "half", or the Request can't be made.
  const body = new ReadableStream<Uint8Array>({
    async start(controller) {
      controller.enqueue(Buffer.from('one '));
      await new Promise((resolve) => setTimeout(resolve, 10));
      controller.enqueue(Buffer.from('two'));
      controller.close();
    },
  });
  const headers = { 'x-file-name': 'a.txt', 'x-deletion-operation': 'd1', cookie: 'b=2', 'x-other': '1' };
  const answer = await ask('/api/chat/files?x=1', { method: 'POST', body, headers, duplex: 'half' });
  expect(await answer.text()).toBe('kept');
  // toEqual allows no further header, so set-cookie and what the server adds by itself must be
  // gone. The length 4 is that of "kept".
  expect(Object.fromEntries(answer.headers)).toEqual({
    'content-length': '4',
    'content-type': 'text/plain',
    'x-content-type-options': 'nosniff',
  });
  expect(seen).toMatchObject({ url: '/api/chat/files?x=1', body: 'one two' });
  expect(seen?.headers).toMatchObject({
    authorization: 'Bearer secret',
    'x-file-name': 'a.txt',
    'x-deletion-operation': 'd1',
    'x-varnok-client': 'desktop/1.2.3',
  });
  expect(seen?.headers).not.toHaveProperty('cookie');
  expect(seen?.headers).not.toHaveProperty('x-other');
});

test('a packed answer arrives whole', async () => {
  const text = 'word '.repeat(1000);
  // The 5000 characters shrink to far fewer bytes, and the service names that smaller length.
  // Passed on beside the unpacked body it would be wrong, so the proxy drops it.
  const packed = gzipSync(text);
  const { ask } = await proxyTo((_, response) => {
    response.writeHead(200, { 'content-encoding': 'gzip', 'content-length': packed.length }).end(packed);
  });
  const answer = await ask('/api/chat/models');
  expect(answer.headers.has('content-length')).toBe(false);
  expect(await answer.text()).toBe(text);
});

test.each([
  ['secret', 1],
  [null, 0],
])('401 to the token %s tells the account %i times', async (token, times) => {
  // Without a token none was refused, so the account isn't told. The newest version is reported in
  // both cases.
  const { ask, told } = await proxyTo(
    (_, response) => response.writeHead(401, { 'x-varnok-desktop-latest': '2.0.0' }).end('{}'),
    token,
  );
  expect((await ask('/api/quota')).status).toBe(401);
  expect(told.unauthorized).toHaveBeenCalledTimes(times);
  expect(told.latest).toHaveBeenCalledWith('2.0.0');
});

test('a redirect counts as no answer', async () => {
  // The proxy fetches with redirect "error", so a 302 rejects like a broken connection and ends in
  // the same 503.
  const { ask } = await proxyTo((_, response) => response.writeHead(302, { location: '/api/other' }).end());
  const answer = await ask('/api/quota');
  expect(answer.status).toBe(503);
  expect(await answer.json()).toEqual({ error: 'Could not reach Varnok. Check your connection.' });
});
