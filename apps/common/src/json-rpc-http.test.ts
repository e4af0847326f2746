import { connect } from 'node:net';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { type JsonRpcServer, openJsonRpcServer } from './json-rpc-http';

let server: JsonRpcServer;
/** Told once the call has arrived. */
let waits: () => void;
let hungUp: Promise<void>;

beforeEach(async () => {
  let raise: () => void;
  hungUp = new Promise((raised) => {
    raise = raised;
  });
  server = await openJsonRpcServer({
    admit: ({ headers }, { pathname }) => {
      if (pathname !== '/mcp') return 404;
      return headers.authorization === 'Bearer secret' ? { name: 'agent' } : 403;
    },
    longestBody: { characters: 100 },
    receiveMs: 1000,
    methods: {
      echo: (params, { name }) => ({ name, params }),
      fail: () => {
        throw new Error('No');
      },
      wait: (_params, _caller, signal) =>
        new Promise(() => {
          signal.addEventListener('abort', () => raise(), { once: true });
          waits();
        }),
    },
  });
});
afterEach(() => server.close());

const call = (body: string, { path = '/mcp', ...init }: RequestInit & { path?: string } = {}) =>
  fetch(`http://127.0.0.1:${server.port}${path}`, {
    method: 'POST',
    body,
    ...init,
    headers: { authorization: 'Bearer secret', ...init.headers },
  });
const message = (method: string, more: object = { id: 1 }) => JSON.stringify({ jsonrpc: '2.0', method, ...more });
const fill = (text: string, length: number) => text + ' '.repeat(length - text.length);

test('answers whom it admits', async () => {
  const answered = await call(message('echo', { id: null, params: { text: 'é' } }));
  expect(Object.fromEntries(answered.headers)).toMatchObject({
    'content-type': 'application/json',
    'cache-control': 'no-store',
  });
  expect(await answered.json()).toEqual({
    jsonrpc: '2.0',
    id: null,
    result: { name: 'agent', params: { text: 'é' } },
  });
  const unknown = await call(message('toString'));
  expect(await unknown.json()).toMatchObject({ id: 1, error: { code: -32601, message: 'Unknown method' } });
});

test.each<[string, number, string, Parameters<typeof call>[1]?]>([
  ['a web page', 403, message('echo'), { headers: { origin: 'https://example.com' } }],
  ['another path', 404, message('echo'), { path: '/mcp/' }],
  ['a wrong token', 403, message('echo'), { headers: { authorization: 'Bearer secrets' } }],
  ['another verb', 405, message('echo'), { method: 'PUT' }],
  ['the longest body', 200, fill(message('echo', { id: 'é' }), 100)],
  ['a longer body', 413, fill(message('echo', { id: 'é' }), 101)],
  ['a much longer body', 413, fill(message('echo'), 2_000_000)],
  ['half a message', 400, '{"jsonrpc": "2.'],
  ['a batch', 400, `[${message('echo')}]`],
  ['a notification', 202, message('fail', {})],
  ['a method that fails', 400, message('fail')],
])('%s gets %i', async (_, status, body, init) => {
  const answered = await call(body, init);
  expect(answered.status).toBe(status);
  if (status !== 200) expect(await answered.text()).toBe('');
});

test('a call learns that its caller has hung up', async () => {
  const stop = new AbortController();
  waits = () => stop.abort();
  const answered = call(message('wait'), { signal: stop.signal });
  await expect(answered).rejects.toThrow();
  await hungUp;
});

test('a request that doesn’t arrive whole is dropped', async () => {
  const socket = connect(server.port, '127.0.0.1');
  socket.write('POST /mcp HTTP/1.1\r\nhost: x\r\nauthorization: Bearer secret\r\ncontent-length: 50\r\n\r\n{');
  let received = '';
  for await (const piece of socket) received += piece;
  expect(received).toContain('408');
});
