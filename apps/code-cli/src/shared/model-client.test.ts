import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { afterEach, expect, test } from 'vitest';
import { type ChatPiece, ModelError, type ModelServer, modelServer, streamChat } from './model-client';

const closers: (() => void)[] = [];
afterEach(() => {
  for (const close of closers.splice(0)) close();
});

async function stub(answer: (request: IncomingMessage, response: ServerResponse) => void): Promise<ModelServer> {
  const server = createServer(answer);
  closers.push(() => {
    server.close();
    server.closeAllConnections();
  });
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  const address = server.address();
  if (!address || typeof address === 'string') throw new Error('no port');
  return { base: `http://127.0.0.1:${address.port}/v1`, key: 'sk-very-secret', silenceMs: 150 };
}

async function ask(server: ModelServer, signal?: AbortSignal) {
  const pieces: ChatPiece[] = [];
  try {
    for await (const piece of streamChat(server, { model: 'm', messages: [] }, signal)) pieces.push(piece);
    return { pieces };
  } catch (error) {
    return { pieces, error };
  }
}

const sse = (response: ServerResponse, ...chunks: (object | string)[]) => {
  response.writeHead(200, { 'content-type': 'text/event-stream' });
  for (const chunk of chunks) {
    response.write(`data: ${typeof chunk === 'string' ? chunk : JSON.stringify(chunk)}\n\n`);
  }
};

test('text, reasoning, calls in pieces and token counts', async () => {
  const server = await stub((request, response) => {
    expect(request.headers.authorization).toBe('Bearer sk-very-secret');
    const call = (index: number, rest: object) => ({ choices: [{ delta: { tool_calls: [{ index, ...rest }] } }] });
    sse(
      response,
      { choices: [{ delta: { reasoning_content: 'Hm' } }] },
      { choices: [{ delta: { content: 'Grüße' } }] },
      call(0, { id: 'a', function: { name: 'read', arguments: '{"pa' } }),
      call(0, { function: { arguments: 'th":"x"}' } }),
      { choices: [{ delta: {}, finish_reason: 'tool_calls' }] },
      { choices: [], usage: { prompt_tokens: 10, completion_tokens: 5, prompt_tokens_details: { cached_tokens: 4 } } },
      '[DONE]',
    );
    response.end();
  });
  const { pieces, error } = await ask(server);
  expect(error).toBeUndefined();
  expect(pieces).toEqual([
    { type: 'reasoning', text: 'Hm' },
    { type: 'text', text: 'Grüße' },
    { type: 'call', index: 0, id: 'a', name: 'read', arguments: '{"pa' },
    { type: 'call', index: 0, id: undefined, name: undefined, arguments: 'th":"x"}' },
    { type: 'end', finish: 'tool_calls', tokens: { input: 6, output: 5, reasoning: 0, cache: { read: 4, write: 0 } } },
  ]);
});

test('a server that does not stream', async () => {
  const server = await stub((_, response) => {
    response.writeHead(200, { 'content-type': 'application/json' });
    response.end(
      JSON.stringify({ choices: [{ message: { content: 'All at once' }, finish_reason: 'stop' }] }, null, 2),
    );
  });
  expect((await ask(server)).pieces).toEqual([
    { type: 'text', text: 'All at once' },
    { type: 'end', finish: 'stop' },
  ]);
});

test.each<[string, (response: ServerResponse) => void, object, boolean, RegExp]>([
  [
    'closes early',
    (response) => {
      sse(response, { choices: [{ delta: { content: 'Half' } }] });
      setTimeout(() => response.destroy(), 20);
    },
    { type: 'provider.invalid-output' },
    true,
    /closed the connection/,
  ],
  ['falls silent', (response) => sse(response), { type: 'provider.timeout' }, false, /said nothing/],
  [
    'answers nonsense',
    (response) => response.end('<html>Welcome</html>'),
    { type: 'provider.invalid-output' },
    false,
    /no chat/,
  ],
  ['streams nonsense', (response) => (sse(response, '{oops'), response.end()), {}, false, /no chat/],
  [
    'refuses the key and repeats it',
    (response) => response.writeHead(401).end('{"error":{"message":"Incorrect key sk-very-secret"}}'),
    { type: 'provider.invalid-request', status: 401, message: 'Incorrect key [key]' },
    false,
    /VARNOK_MODEL_KEY/,
  ],
  [
    'is busy',
    (response) => response.writeHead(429, { 'retry-after': '2' }).end('{}'),
    { type: 'provider.rate-limit', status: 429 },
    true,
    /refused the request/,
  ],
])('a server that %s', async (_, answer, failure, passing, sentence) => {
  const { error } = await ask(await stub((_request, response) => answer(response)));
  expect(error).toBeInstanceOf(ModelError);
  expect(error).toMatchObject({ failure, passing, message: expect.stringMatching(sentence) });
  expect(JSON.stringify(error) + String(error)).not.toContain('very-secret');
});

test('an unreachable server, and a request that is given up', async () => {
  const gone = await ask({ base: 'http://127.0.0.1:9/v1', silenceMs: 500 });
  expect(gone.error).toMatchObject({ failure: { type: 'provider.transport' }, passing: true });
  const stop = new AbortController();
  const server = await stub((_, response) => sse(response, { choices: [{ delta: { content: 'a' } }] }));
  setTimeout(() => stop.abort(new Error('stopped')), 50);
  expect((await ask(server, stop.signal)).error).toMatchObject({ message: 'stopped' });
});

test.each([
  ['http://localhost:1234', 'http://localhost:1234/v1'],
  ['http://localhost:1234/v1/', 'http://localhost:1234/v1'],
  ['https://models.example/api/v1/chat/completions', 'https://models.example/api/v1'],
])('the address %s', (VARNOK_MODEL_URL, base) => {
  expect(modelServer({ VARNOK_MODEL_URL })).toMatchObject({ base });
});
