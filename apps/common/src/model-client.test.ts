/*
 * Runs `streamChat` against small HTTP servers and compares the pieces and errors that come out.
 * `stub` turns a request handler into a server description, `sse` writes a reply as events, and
 * `ask` reads the stream to its end and keeps both the pieces and the error. The tests cover whole
 * replies, servers with habits of their own, refusals, broken connections and aborts; the last one
 * checks how an address becomes a base. Handlers end their replies themselves, because an open
 * connection is part of what is tested.
 */
import type { RequestListener, ServerResponse } from 'node:http';
import { expect, test } from 'vitest';
import { type ChatPiece, type ModelServer, modelServer, streamChat } from './model-client';
import { ModelError } from './model-errors';
import { serve } from './testing/serve';

/**
 * The base already ends in "/v1", so `modelServer` plays no part here. The long default silence
 * keeps the timeout out of tests that aren't about it.
 */
const stub = async (answer: RequestListener, silenceMs = 60_000): Promise<ModelServer> => ({
  base: `${await serve(answer)}/v1`,
  key: 'sk-very-secret',
  silenceMs,
});

/**
 * Returns the error instead of throwing it, so that a test also sees the pieces that came before
 * the failure.
 */
async function ask(server: ModelServer, signal?: AbortSignal) {
  const pieces: ChatPiece[] = [];
  try {
    for await (const piece of streamChat(server, { model: 'm', messages: [], vision: true }, signal))
      pieces.push(piece);
    return { pieces };
  } catch (error) {
    return { pieces, error };
  }
}

/**
 * Strings go out as they are, which allows "[DONE]" and broken JSON; objects are encoded. The
 * response stays open, so a handler that wants a finished reply must call `end` itself.
 */
const sse = (response: ServerResponse, ...chunks: (object | string)[]) => {
  response.writeHead(200, { 'content-type': 'text/event-stream' });
  for (const chunk of chunks) {
    response.write(`data: ${typeof chunk === 'string' ? chunk : JSON.stringify(chunk)}\n\n`);
  }
};

test('text, reasoning, calls in pieces and token counts', async () => {
  const server = await stub((request, response) => {
    expect(request.headers.authorization).toBe('Bearer sk-very-secret');
    // The pieces of one call belong together by `index` alone: the second one below has neither id
    // nor name.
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
  // 4 of the 10 prompt tokens were cached, which leaves 6 as input. The counts come in a chunk
  // after the finish reason, so reading must go on past that reason.
  expect(pieces).toEqual([
    { type: 'reasoning', text: 'Hm' },
    { type: 'text', text: 'Grüße' },
    { type: 'call', index: 0, name: 'read', arguments: '{"pa' },
    { type: 'call', index: 0, arguments: 'th":"x"}' },
    {
      type: 'end',
      finish: 'tool_calls',
      tokens: { input: 6, output: 5, reasoning: 0, cache: { read: 4, write: 0 } },
      thoughts: { reasoning_content: 'Hm' },
    },
  ]);
});

test('a text that was cut within a character harms no request', async () => {
  let asked = '';
  const server = await stub(async (request, response) => {
    for await (const piece of request) asked += piece;
    sse(response, { choices: [{ delta: { content: 'Yes' }, finish_reason: 'stop' }] }, '[DONE]');
    response.end();
  });
  // The slices are the two halves of one surrogate pair, each standing alone. The backslash before
  // "ud83d" is plain text: JSON doubles it, and so it must survive while the real halves become
  // U+FFFD.
  const content = `🙂${'🙂'.slice(0, 1)} C:\\ud83d ${'🙂'.slice(1)}`;
  const request = { model: 'm', messages: [{ role: 'user' as const, content }], vision: true };
  // The generator sends nothing until it is iterated, so the empty loop is what makes the request.
  for await (const _ of streamChat(server, request));
  // Looks for an escaped half with no second backslash before it; the doubled one of the plain
  // text doesn't match.
  expect(asked).not.toMatch(/[^\\]\\ud/);
  expect(JSON.parse(asked).messages[0].content).toBe('🙂\uFFFD C:\\ud83d \uFFFD');
});

test('a server that does not stream', async () => {
  const server = await stub((_, response) => {
    response.writeHead(200, { 'content-type': 'application/json' });
    // The indentation spreads the answer over several lines, so it can only be read as a whole,
    // not line by line.
    response.end(
      JSON.stringify({ choices: [{ message: { content: 'All at once' }, finish_reason: 'stop' }] }, null, 2),
    );
  });
  // No usage was sent, so both counts are guesses at four characters a token: "[[],null]" has 9
  // characters and "All at once" has 11, and each rounds up to 3.
  expect((await ask(server)).pieces).toEqual([
    { type: 'text', text: 'All at once' },
    { type: 'end', finish: 'stop', tokens: { input: 3, output: 3, reasoning: 0, cache: { read: 0, write: 0 } } },
  ]);
});

test('a complete reply counts, also when its server leaves the connection open', async () => {
  // Nothing ends this response. Once a finish reason is there, the allowed silence drops from 60
  // to 5 seconds, and the timeout that follows counts as the end of the reply, not as a failure.
  const server = await stub((_, response) =>
    sse(response, { choices: [{ delta: { content: 'Yes' }, finish_reason: 'stop' }] }),
  );
  expect((await ask(server)).pieces).toMatchObject([{ text: 'Yes' }, { type: 'end', finish: 'stop' }]);
});

/**
 * `index` and `id` belong beside `function`, `arguments` inside it. Spreading `rest` into both
 * puts each where it is looked for.
 */
const called = (name: string, rest: object) => ({ tool_calls: [{ function: { name, ...rest }, ...rest }] });

// Each row holds the server's habit, the deltas it sends and what should be understood, with one
// entry for each call and for all text or all thoughts.
test.each<[string, object[], string[]]>([
  [
    'starts a call without arguments',
    [called('read', {}), { tool_calls: [{ index: 0, function: { arguments: '{"path":"a"}' } }] }],
    ['0 read {"path":"a"}'],
  ],
  [
    'gives all calls one number',
    [called('read', { index: 0, id: 'a', arguments: '{}' }), called('glob', { index: 0, id: 'b', arguments: '{}' })],
    ['0 read {}', '1 glob {}'],
  ],
  [
    'numbers nothing and sends objects',
    [called('read', { arguments: { path: 'a' } }), called('read', { arguments: { path: 'b' } })],
    ['0 read {"path":"a"}', '1 read {"path":"b"}'],
  ],
  [
    'leaves thoughts in the text',
    [{ content: '\n<thi' }, { content: 'nk>What now</th' }, { content: 'ink>\n' }, { content: '\nHello' }],
    ['thinks What now', 'says Hello'],
  ],
  [
    'sends content as a list',
    [
      {
        content: [
          { type: 'thinking', thinking: [{ text: 'Hm' }] },
          { type: 'text', text: 'Hello' },
        ],
      },
    ],
    ['thinks Hm', 'says Hello'],
  ],
  ['begins a text like a tag', [{ content: '<th' }, { content: '> is a cell' }], ['says <th> is a cell']],
])('a server that %s', async (_, parts, expected) => {
  const server = await stub((_request, response) => {
    // None of these chunks has a finish reason; "[DONE]" is what makes the reply complete.
    sse(response, ...parts.map((delta) => ({ choices: [{ delta }] })), '[DONE]');
    response.end();
  });
  // Pieces are joined by call number or kind, so it doesn't matter how the reader cuts them: "<th"
  // and "> is a cell" give one entry either way. A map keeps the order in which its keys first
  // came, which the comparison relies on.
  const said = new Map<string, string>();
  for (const piece of (await ask(server)).pieces) {
    if (piece.type === 'end') continue;
    const key = piece.type === 'call' ? String(piece.index) : piece.type === 'text' ? 'says' : 'thinks';
    const words = piece.type === 'call' ? `${piece.name ? `${piece.name} ` : ''}${piece.arguments}` : piece.text;
    said.set(key, (said.get(key) ?? '') + words);
  }
  expect([...said].map((entry) => entry.join(' '))).toEqual(expected);
});

test('what a server refuses is left out from then on, and thoughts go back as they came', async () => {
  const bodies: Record<string, unknown>[] = [];
  const server = await stub((request, response) => {
    let text = '';
    request.on('data', (piece: Buffer) => (text += piece.toString()));
    request.on('end', () => {
      const body = JSON.parse(text);
      bodies.push(body);
      if (body.stream_options) {
        // The refusal names `stream_options`, so only that is left out of the second try. If it
        // named no optional member, all of them would go, `reasoning_effort` too.
        return response.writeHead(422).end('{"detail":[{"loc":["body","stream_options"],"msg":"Extra inputs"}]}');
      }
      sse(response, { choices: [{ delta: { content: 'ok' } }] }, '[DONE]');
      response.end();
    });
  });
  const thoughts = { reasoning_details: [{ index: 0, text: 'Hm' }] };
  const messages = [{ role: 'assistant' as const, content: 'a', thoughts }];
  // Two requests make three bodies: "low" is refused and sent again, while "high" leaves the
  // member out at once, as the refusal is remembered by base and model.
  for (const effort of ['low', 'high']) {
    for await (const _ of streamChat(server, { model: 'strict', messages, effort, vision: true }));
  }
  expect(bodies.map(({ stream_options, reasoning_effort }) => [Boolean(stream_options), reasoning_effort])).toEqual([
    [true, 'low'],
    [false, 'low'],
    [false, 'high'],
  ]);
  // The members of `thoughts` stand beside `content`, not under a `thoughts` member.
  expect(bodies.at(-1)?.messages).toEqual([{ role: 'assistant', content: 'a', ...thoughts }]);
});

// Each row holds the server's behaviour, its answer, the expected failure, the `passing` flag and
// a pattern for the message. An event stream that ends without a word counts as broken off,
// whereas a finished page of HTML is no chat at all. The failure is matched in part, so an empty
// object accepts whatever it holds.
test.each<[string, (response: ServerResponse) => void, object, boolean, RegExp]>([
  [
    'closes early',
    (response) => {
      // An empty finish reason counts as none, so this reply is still incomplete when the
      // connection goes.
      sse(response, { choices: [{ delta: { content: 'Half' }, finish_reason: '' }] });
      setTimeout(() => response.destroy(), 20);
    },
    { type: 'provider.invalid-output' },
    true,
    /closed the connection/,
  ],
  [
    'closes in the middle of a line',
    (response) => {
      sse(response, { choices: [{ delta: { content: 'Half' } }] });
      // Destroying in the callback of `write` lets the half line go out first.
      response.write('data: {"choices":[{"del', () => response.destroy());
    },
    { type: 'provider.invalid-output' },
    true,
    /closed the connection/,
  ],
  [
    'ends in the middle of its first line',
    (response) => response.writeHead(200, { 'content-type': 'text/event-stream' }).end('data: {"choi'),
    { type: 'provider.invalid-output' },
    true,
    /closed the connection/,
  ],
  [
    'ends before its first line',
    (response) => response.writeHead(200, { 'content-type': 'text/event-stream' }).end(),
    { type: 'provider.invalid-output' },
    true,
    /closed the connection/,
  ],
  [
    'closes in the middle of an answer in one piece',
    (response) => response.write('{"choices":[{"mess', () => response.destroy()),
    { type: 'provider.invalid-output' },
    true,
    /closed the connection/,
  ],
  [
    'withholds the rest',
    (response) => (
      sse(response, { choices: [{ delta: { content: 'Half' }, finish_reason: 'content_filter' }] }), response.end()
    ),
    { type: 'provider.invalid-request' },
    false,
    /withheld the reply/,
  ],
  [
    'ends in an error without a word',
    (response) => (
      sse(response, { choices: [{ delta: { content: 'Half' }, finish_reason: 'error' }] }), response.end()
    ),
    { type: 'provider.internal' },
    true,
    /has a problem/,
  ],
  [
    'gives up in the middle for want of resources',
    (response) => (
      sse(response, { choices: [{ delta: { content: 'Half' }, finish_reason: 'insufficient_system_resource' }] }),
      response.end()
    ),
    { type: 'provider.internal' },
    true,
    /has a problem/,
  ],
  [
    'says something else in the middle',
    (response) => (sse(response, { choices: [{ delta: { content: 'Half' } }] }, 'upstream timeout'), response.end()),
    { type: 'provider.invalid-output' },
    true,
    /closed the connection/,
  ],
  [
    'forbids what was asked',
    (response) => response.writeHead(403).end('{"error":{"message":"Your input was flagged"}}'),
    { type: 'provider.invalid-request', status: 403 },
    false,
    /refused the request: Your input was flagged/,
  ],
  [
    'puts its words into a list',
    (response) => response.writeHead(400).end('[{"error":{"code":400,"message":"No such voice"}}]'),
    { type: 'provider.invalid-request', status: 400 },
    false,
    /refused the request: No such voice/,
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
    /is busy/,
  ],
  [
    'fails in the middle',
    (response) => (sse(response, { error: { code: 502, message: 'Upstream went away' } }), response.end()),
    { type: 'provider.internal' },
    true,
    /Upstream went away/,
  ],
  [
    'has too little room',
    (response) => response.writeHead(400).end('{"error":{"message":"prompt is too long: 9 tokens > 8 maximum"}}'),
    { type: 'provider.context-overflow' },
    false,
    /too long/,
  ],
  [
    'takes no request of this size',
    (response) => response.writeHead(413).end('<h1>413 Request Entity Too Large</h1>'),
    { type: 'provider.context-overflow' },
    false,
    /refused the request/,
  ],
])('a server that %s', async (kind, answer, failure, passing, sentence) => {
  // Undefined brings in the default of `stub`; only the silent server gets a short limit, so that
  // its row ends soon.
  const silenceMs = kind === 'falls silent' ? 150 : undefined;
  // The answer may be asked for twice: a 400 that names no optional member is tried once more
  // without them, and then the first error is thrown.
  const { error } = await ask(await stub((_request, response) => answer(response), silenceMs));
  expect(error).toBeInstanceOf(ModelError);
  expect(error).toMatchObject({ failure, passing, message: expect.stringMatching(sentence) });
  // The message of an Error is not enumerable and would be missing from its JSON, so the string
  // form is searched for the key as well.
  expect(JSON.stringify(error) + String(error)).not.toContain('very-secret');
});

test('an unreachable server, and a request that is given up', async () => {
  // Nothing is expected to listen on this port, so the failure comes before there is a response.
  const gone = await ask({ base: 'http://127.0.0.1:9/v1', silenceMs: 500 });
  expect(gone.error).toMatchObject({ failure: { type: 'provider.transport' }, passing: true });
  const stop = new AbortController();
  // The reply has no finish reason and stays open, so only the abort can end it.
  const server = await stub((_, response) => sse(response, { choices: [{ delta: { content: 'a' } }] }));
  setTimeout(() => stop.abort(new Error('stopped')), 50);
  // The reason given to `abort` comes out as it is, not wrapped in a `ModelError`.
  expect((await ask(server, stop.signal)).error).toMatchObject({ message: 'stopped' });
});

test.each([
  ['http://localhost:1234', 'http://localhost:1234/v1'],
  ['http://localhost:1234/v1/', 'http://localhost:1234/v1'],
  ['https://models.example/api/v1/chat/completions', 'https://models.example/api/v1'],
])('the address %s', (VARNOK_MODEL_URL, base) => {
  // A bare origin gets "/v1", while a closing slash or "/chat/completions" is cut off. Passing the
  // environment in keeps the variables of the machine out of the result.
  expect(modelServer({ VARNOK_MODEL_URL })).toMatchObject({ base });
});
