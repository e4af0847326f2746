/*
 * Checks the MCP client from connecting to closing, mostly against small HTTP servers that
 * misbehave in one chosen way each, and also against the SDK's own server, a connection made of
 * plain functions, and real child processes. The pretend servers tell requests by their JSON-RPC
 * `method`, and take a message without an `id` for a notification. Several tests abort or close
 * from within a running request, because the moment matters: the client has to be waiting just
 * then.
 */
import { once } from 'node:events';
import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { InMemoryEventStore } from '@modelcontextprotocol/sdk/examples/shared/inMemoryEventStore.js';
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import { StreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/streamableHttp.js';
import { serve } from '@varnok/common/testing/serve';
import { expect, test, vi } from 'vitest';
import { stopAllPrograms } from '../tools/started-programs';
import { connectMcp } from './mcp-client';
import { openServerAddress } from './mcp-http';
import { causeOf, startServerProgram } from './mcp-process';

/**
 * The version the pretend servers choose in their answer to `initialize`.
 */
const VERSION = '2025-06-18';
/**
 * Answers by method. One that is missing here gives undefined, and `JSON.stringify` then leaves
 * `result` out.
 */
const results: Record<string, object> = {
  initialize: { protocolVersion: VERSION, capabilities: { tools: {} } },
  'tools/list': { tools: [{ name: 'tide', inputSchema: { type: 'object' } }] },
};

const connect = (url: string, signal?: AbortSignal) =>
  connectMcp((listener) => openServerAddress({ url, headers: () => ({}) }, listener), { signal });

test('an older server hears of the version it chose alone; one that breaks off is said to have done so', async () => {
  const place = await serve(async (request, response) => {
    const { id, method } = JSON.parse((await request.setEncoding('utf8').toArray()).join(''));
    const version = request.headers['mcp-protocol-version'];
    // No version is agreed before `initialize`, so the header has to be absent there and equal the
    // chosen version afterwards, on notifications too. Anything else gets a 400.
    if (version !== (method === 'initialize' ? undefined : VERSION)) return response.writeHead(400).end();
    if (id === undefined) return response.writeHead(202).end();
    response.writeHead(200, { 'content-type': 'application/json' });
    // The connection is destroyed once the first characters are written, so the client has a
    // status of 200 and half an object.
    if (method === 'tools/call') return response.write('{"json', () => response.destroy());
    // Sends `error: null` beside the result, which the client must not take for a failure.
    response.end(JSON.stringify({ jsonrpc: '2.0', id, result: results[method], error: null }));
  });
  const client = await connect(`${place}/mcp`);
  expect(client.tools.map(({ name }) => name)).toEqual(['tide']);
  // A call needs a signal; this one is never aborted.
  const { signal } = new AbortController();
  await expect(client.call('tide', {}, { signal })).rejects.toThrow('closed the connection without an answer');
  await client.close();
});

test('a server at an address is told which call to stop, and says itself why it refuses one', async () => {
  const stopped = vi.fn();
  const stop = new AbortController();
  const place = await serve(async (request, response) => {
    const { id, method, params } = JSON.parse((await request.setEncoding('utf8').toArray()).join(''));
    if (method === 'notifications/cancelled') stopped(params);
    if (id === undefined) return response.writeHead(202).end();
    response.setHeader('content-type', 'application/json');
    response.setHeader('mcp-session-id', 'one');
    // Plays a server that no longer knows the session, with a 400 whose body gives the reason.
    if (method === 'tools/call' && params.arguments.forgotten) {
      return response.writeHead(400).end(JSON.stringify({ error: { message: 'No valid session ID' } }));
    }
    // Aborting here makes sure the call has reached the server. It gets no answer, so only the
    // signal can end it.
    if (method === 'tools/call') return stop.abort(new Error('Stopped'));
    return response.end(JSON.stringify({ jsonrpc: '2.0', id, result: results[method] }));
  });
  const client = await connect(`${place}/mcp`);
  const call = client.call('tide', {}, { signal: stop.signal });
  await expect(call).rejects.toThrow('Stopped');
  // After the first request and the list of tools.
  await expect.poll(() => stopped.mock.calls).toEqual([[{ requestId: 3 }]]);
  const { signal } = new AbortController();
  // The message is the server's own, not one made from the status, and `about` carries what kind
  // of refusal it was.
  await expect(client.call('tide', { forgotten: true }, { signal })).rejects.toMatchObject({
    message: 'No valid session ID',
    about: { forgotten: true, undone: 'refused' },
  });
  await client.close();
});

test('a server is heard between calls and after it broke off, and told to stop when it is removed', async () => {
  const server = new McpServer({ name: 'tides', version: '1' });
  // The event store lets a client that lost a stream fetch what it missed, and the pause of 10 ms
  // before it comes back keeps the test short.
  const transport = new StreamableHTTPServerTransport({
    sessionIdGenerator: () => 'one',
    eventStore: new InMemoryEventStore(),
    retryInterval: 10,
  });
  const answer = async () => ({ content: [{ type: 'text' as const, text: 'At five' }] });
  const told = vi.fn();
  server.registerTool('tide', {}, async ({ closeSSEStream }) => {
    // Closes the stream of this very call before the answer is sent, so the client gets it only by
    // taking the stream up again.
    closeSSEStream?.();
    return answer();
  });
  // Runs until it is told to stop, and notes both moments in `told`.
  server.registerTool('wait', {}, async ({ signal }) => {
    told('begin');
    await once(signal, 'abort');
    told('stop');
    return answer();
  });
  await server.connect(transport);
  const place = await serve((request, response) => void transport.handleRequest(request, response));
  const client = await connect(place);
  const { signal } = new AbortController();
  expect(await client.call('tide', {}, { signal })).toMatchObject(await answer());
  const names = () => client.tools.map(({ name }) => name);
  // A connected `McpServer` announces a new tool by itself; the client has to hear that between
  // calls and fetch the list again.
  server.registerTool('moon', {}, answer);
  await expect.poll(names).toEqual(['tide', 'wait', 'moon']);
  // Cuts the stream that carries such news, so `sun` becomes known only if the client opens it
  // again.
  transport.closeStandaloneSSEStream();
  server.registerTool('sun', {}, answer);
  await expect.poll(names).toEqual(['tide', 'wait', 'moon', 'sun']);

  const call = client.call('wait', {}, { signal });
  // `close` rejects the call before the `expect` below takes hold of it; without this handler that
  // would count as an unhandled rejection.
  call.catch(() => {});
  // Wait until the tool runs, or there might be nothing to stop yet.
  await expect.poll(() => told.mock.calls).toEqual([['begin']]);
  await client.close();
  await expect(call).rejects.toThrow('The connection was closed.');
  await expect.poll(() => told.mock.calls).toEqual([['begin'], ['stop']]);
});

test('a server that says nothing by itself is asked once', async () => {
  const asked = vi.fn();
  const place = await serve(async (request, response) => {
    // With 405 a server says that it offers no stream of its own. `asked` counts how often the
    // client tries.
    if (request.method === 'GET') return response.writeHead(405).end(asked());
    const { id, method } = JSON.parse((await request.setEncoding('utf8').toArray()).join(''));
    // `listChanged` promises news, which gives the client a reason to ask for the stream.
    const result = method === 'initialize' ? { capabilities: { tools: { listChanged: true } } } : results[method];
    response.writeHead(200, { 'content-type': 'application/json' }).end(JSON.stringify({ id, result }));
  });
  const client = await connect(place);
  // That no second request comes can't be polled for, so the test gives it time to.
  await wait(1500);
  expect(asked).toHaveBeenCalledOnce();
  await client.close();
});

// One case falls silent right after `initialize`, the other at the list of tools, so giving up has
// to work at both steps of connecting.
test.each(['notifications/initialized', 'tools/list'])(
  'a server that never answers %s holds nobody up who gives it up',
  async (silent) => {
    const stop = new AbortController();
    const place = await serve(async (request, response) => {
      const { id, method } = JSON.parse((await request.setEncoding('utf8').toArray()).join(''));
      // The silent request is never answered, so `connect` can end only through the signal.
      if (method === silent) return stop.abort(new Error('Removed'));
      if (id === undefined) return response.writeHead(202).end();
      response.setHeader('content-type', 'application/json');
      response.end(JSON.stringify({ id, result: results[method] }));
    });
    await expect(connect(place, stop.signal)).rejects.toThrow('Removed');
  },
);

test('an answer that can’t be read is not waited for again, and a server’s wish for a pause has an end', async () => {
  const heard = vi.fn();
  const place = await serve(async (request, response) => {
    response.setHeader('content-type', 'text/event-stream');
    if (request.method === 'GET') {
      heard();
      // The stream ends at once and asks for a pause of 99999999999 ms. Node's timers hold at most
      // 2147483647 ms and turn more into 1 ms, so a pause passed on as it is would bring the
      // client back at once, and `heard` would count more than one.
      return response.end('retry: 99999999999\n\n');
    }
    const { id, method } = JSON.parse((await request.setEncoding('utf8').toArray()).join(''));
    const result = method === 'initialize' ? { capabilities: { tools: { listChanged: true } } } : results[method];
    const data = method === 'tools/call' ? '<html>' : JSON.stringify({ id, result });
    // The first event has an id and no data, which gives the client a point to resume from. It
    // must still not come back for the answer once the second event has brought one it can't read.
    response.end(`id: 1\ndata:\n\nid: 2\ndata: ${data}\n\n`);
  });
  const client = await connect(place);
  const { signal } = new AbortController();
  await expect(client.call('tide', {}, { signal })).rejects.toThrow('can’t be read');
  await wait(100);
  expect(heard).toHaveBeenCalledOnce();
  await client.close();
});

test('after news that can’t be read others are heard', async () => {
  // One piece for each stream: the first can't be read, the second says that the tools changed.
  const news = ['<html>', JSON.stringify({ method: 'notifications/tools/list_changed' })];
  const place = await serve(async (request, response) => {
    if (request.method === 'GET') {
      // The stream stays open after its one piece, so the second piece is reached only by another
      // GET.
      response.writeHead(200, { 'content-type': 'text/event-stream' }).write(`data: ${news.shift()}\n\n`);
      return;
    }
    const { id, method } = JSON.parse((await request.setEncoding('utf8').toArray()).join(''));
    if (id === undefined) return response.writeHead(202).end();
    // The list is empty until both pieces are handed out. `moon` therefore shows up only if the
    // client heard the second one and asked again.
    const result =
      method === 'initialize'
        ? { capabilities: { tools: { listChanged: true } } }
        : { tools: news.length > 0 ? [] : [{ name: 'moon' }] };
    response.writeHead(200, { 'content-type': 'application/json' }).end(JSON.stringify({ id, result }));
  });
  const client = await connect(place);
  // Longer than polling lasts by default, as the client may pause before it opens the next stream.
  await expect.poll(() => client.tools, { timeout: 5000 }).toMatchObject([{ name: 'moon' }]);
  await client.close();
});

test('the address of an older protocol is told apart from a wrong one', async () => {
  // Both addresses get the same 404, so only the path ending in `/sse` can bring the hint.
  const place = await serve((_, response) => response.writeHead(404).end());
  await expect(connect(`${place}/sse`)).rejects.toThrow('Try its address ending in /mcp.');
  await expect(connect(`${place}/mcp`)).rejects.toThrow('status 404');
});

test('pictures in resources are shown, and tools that no agent can use left out', async () => {
  // Only `show` is left: the second tool is meant for the app's page alone, and the third can run
  // only as a task.
  const tools = [
    { name: 'show' },
    { name: 'page-only', _meta: { ui: { visibility: ['app'] } } },
    { name: 'task-only', execution: { taskSupport: 'required' } },
  ];
  const resource = { uri: 'chart://1', mimeType: 'image/png', blob: 'AAAA' };
  // The umlaut shows that the bytes are read as UTF-8 after base64.
  const words = { uri: 'note://1', mimeType: 'text/plain', blob: Buffer.from('Ebbe um fünf').toString('base64') };
  const answers: Record<string, unknown> = {
    ...results,
    'tools/list': { tools },
    'tools/call': { content: [resource, words].map((each) => ({ type: 'resource', resource: each })) },
  };
  // `connectMcp` needs no more of a connection than these three functions, so no server is
  // involved here.
  const client = await connectMcp(() => ({
    request: async (method) => answers[method],
    notify: async () => {},
    close: async () => {},
  }));
  expect(client.tools.map(({ name }) => name)).toEqual(['show']);
  const { signal } = new AbortController();
  expect((await client.call('show', {}, { signal })).content).toEqual([
    { type: 'file', uri: 'data:image/png;base64,AAAA' },
    { type: 'text', text: 'Ebbe um fünf' },
  ]);
});

// In turn: a plain line stays whole; a Node stack gives the message without `Error:`; npm's lines
// about the code, the system call and the log are passed over for the one that explains; a Python
// traceback gives its last line without the error's type.
test.each([
  ['SOME_API_KEY environment variable is required\n', 'SOME_API_KEY environment variable is required'],
  ['index.js:3\n  throw new Error("No key");\n  ^\n\nError: No key\n    at index.js:3\n\nNode.js v20.20.2', 'No key'],
  ['npm error code E404\nnpm error 404 Not Found - x\nnpm error A complete log is in y', '404 Not Found - x'],
  [
    'npm ERR! code ENOENT\nnpm ERR! syscall open\nnpm ERR! enoent Could not read package.json',
    'enoent Could not read package.json',
  ],
  ['Traceback (most recent call last):\n  File "x"\nValueError: no port', 'no port'],
])('what a program says before it ends: %j', (errors, cause) => {
  expect(causeOf(errors)).toBe(cause);
});

test('a program may ask for something while it is stopped', async () => {
  // An answer that can't be sent would end this whole process.
  const program = `
    process.on('SIGTERM', () => {});
    const say = (message) => console.log(JSON.stringify({ jsonrpc: '2.0', ...message }));
    const lines = require('node:readline').createInterface({ input: process.stdin });
    lines.on('line', (line) => {
      const { id, method } = JSON.parse(line);
      if (id !== undefined) say({ id, result: ${JSON.stringify(results)}[method] });
    });
    lines.on('close', () => say({ id: 1, method: 'ping' }));`;
  const command = [process.execPath, '-e', program];
  const client = await connectMcp((listener) => startServerProgram({ command, cwd: '/', env: {} }, listener));
  // Closing ends the program's input, and that makes it send a `ping` at a time when no answer can
  // reach it. It ignores SIGTERM so that it lives long enough to ask.
  await client.close();
});

test('a program that still unpacks itself may put its files in order before it ends', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'varnok-unpacking-'));
  // As "npx" does: after a second signal it would end at once.
  const program = `
    const { writeFileSync } = require('node:fs');
    process.once('SIGTERM', () => setTimeout(() => { writeFileSync('state', 'in order'); process.exit(); }, 1500));
    setInterval(() => {}, 1000);
    writeFileSync('state', 'half');`;
  // Until the program has written the file this gives an empty text, so it can be polled from the
  // start.
  const state = () => readFile(join(folder, 'state'), 'utf8').catch(() => '');
  const stop = new AbortController();
  const command = [process.execPath, '-e', program];
  const connection = connectMcp((listener) => startServerProgram({ command, cwd: folder, env: {} }, listener), {
    signal: stop.signal,
  });
  // The connection is rejected while `stopAllPrograms` is still awaited; without a handler by then
  // it would count as unhandled.
  connection.catch(() => {});
  // The program sets its SIGTERM handler before it writes this, so from here on a signal finds the
  // handler in place.
  await expect.poll(state).toBe('half');
  stop.abort(new Error('Removed'));
  // Has to wait for the program, which needs 1500 ms after the signal. Its handler works once, so
  // a second SIGTERM in that time would end it with the file still at `half`.
  await stopAllPrograms();
  await expect(connection).rejects.toThrow('Removed');
  expect(await state()).toBe('in order');
  await rm(folder, { recursive: true });
});
