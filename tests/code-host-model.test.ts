import { spawnSync } from 'node:child_process';
import { mkdtemp, readFile, rename, rm, symlink, writeFile } from 'node:fs/promises';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { CodeViewEvent } from '@varnok/desktop/shared/session-records';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { type CodeHostProcess, removeCodeHost, startCodeHost } from './support/code-host';

const KEY = 'sk-never-to-be-seen';
type Answer = (response: ServerResponse, body: { messages: { role: string; content: string }[] }) => void;

let folder: string;
let server: Server;
let host: CodeHostProcess;
let answers: Answer[];
let requests: { body: string; authorization?: string }[];

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'varnok-project-'));
  answers = [];
  requests = [];
  server = createServer((request, response) => void answer(request, response));
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  const address = server.address();
  const port = address && typeof address !== 'string' ? address.port : 0;
  const env = { VARNOK_MODEL_URL: `http://127.0.0.1:${port}`, VARNOK_MODEL_KEY: KEY, VARNOK_MODEL: 'tiny-1' };
  host = await startCodeHost({ env: { ...env, VARNOK_MODEL_TIMEOUT: '1' } });
});
afterEach(async () => {
  await removeCodeHost(host);
  server.closeAllConnections();
  server.close();
  await rm(folder, { recursive: true, force: true });
});

async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
  let body = '';
  for await (const piece of request) body += piece;
  if (request.url === '/v1/models')
    return void response.end(JSON.stringify({ data: [{ id: 'tiny-1', context_length: 1000 }, { id: 'embed-1' }] }));
  requests.push({ body, authorization: request.headers.authorization });
  const next = answers.shift();
  if (next) next(response, JSON.parse(body));
  else response.writeHead(500).end();
}

const say = (text: string, read?: number): Answer => stream({ content: text }, 'stop', read);
const call = (name: string, input: object): Answer =>
  stream({ tool_calls: [{ index: 0, id: 'x', function: { name, arguments: JSON.stringify(input) } }] }, 'tool_calls');
function stream(delta: object, finish: string, read = 50): Answer {
  return (response) => {
    response.writeHead(200, { 'content-type': 'text/event-stream' });
    const usage = { prompt_tokens: read, completion_tokens: 7 };
    for (const chunk of [{ choices: [{ delta }] }, { choices: [{ delta: {}, finish_reason: finish }], usage }]) {
      response.write(`data: ${JSON.stringify(chunk)}\n\n`);
    }
    response.end('data: [DONE]\n\n');
  };
}
const lastText = ({ view }: CodeViewEvent) => {
  const reply = view.messages.find((message) => message.type === 'assistant');
  return reply?.type === 'assistant'
    ? reply.content.flatMap((part) => (part.type === 'text' ? [part.text] : [])).join()
    : '';
};

test('a model works with tools, and neither commands nor files ever hold its key', async () => {
  answers = [
    call('read', { path: '.' }),
    call('shell', { command: 'env; tr "\\0" "\\n" < /proc/$PPID/environ' }),
    call('read', { path: `/proc/${host.process.pid}/environ` }),
    say('All fine.'),
  ];
  const yolo = { mode: 'yolo', custom: { edit: 'ask', shell: 'ask', external_directory: 'ask' } };
  await host.call('session.setPermissions', { directory: folder, profile: yolo });
  const session = await host.send(folder, 'Look');
  const done = await host.rest(session);
  expect(lastText(done)).toBe('All fine.');
  expect(done.view.messages[1]).toMatchObject({ model: { id: 'tiny-1' }, tokens: { input: 50, output: 7 } });
  expect(requests[0]?.authorization).toBe(`Bearer ${KEY}`);
  expect(requests.at(-1)?.body).toContain('VARNOK_CODE_HOME');
  expect(requests.map(({ body }) => body).join()).not.toContain(KEY);
  // 1 says that it is nowhere; a search that fails would say 2.
  expect(spawnSync('grep', ['-r', KEY, host.home]).status).toBe(1);
  expect(JSON.stringify(host.events) + host.errors()).not.toContain(KEY);
});

test('a failure that may pass is tried again; the thread shows the good reply alone', async () => {
  answers = [
    (response) => response.writeHead(429, { 'retry-after': '0.01' }).end('{}'),
    (response) => {
      response.writeHead(200, { 'content-type': 'text/event-stream' });
      response.write('data: {"choices":[{"delta":{"content":"Half"}}]}\n\n');
      setTimeout(() => response.destroy(), 30);
    },
    say('Whole.'),
  ];
  const session = await host.send(folder, 'Go');
  await host.until(session, ({ view }) => view.retrying);
  const done = await host.rest(session);
  expect(done.view.messages.map(({ type }) => type)).toEqual(['idle', 'assistant', 'user']);
  expect(lastText(done)).toBe('Whole.');
});

test.each<[string, Answer, RegExp, object]>([
  ['says nothing', () => {}, /said nothing/, { type: 'provider.timeout' }],
  [
    'answers nonsense',
    (response) => response.end('<h1>Router</h1>'),
    /VARNOK_MODEL_URL/,
    { type: 'provider.invalid-output' },
  ],
  [
    'refuses the key',
    (response) => response.writeHead(401).end(`{"error":"${KEY}?"}`),
    /VARNOK_MODEL_KEY/,
    { status: 401 },
  ],
])(
  'a server that %s: the turn fails with what to do, and the session stays usable',
  async (_, failing, words, error) => {
    answers = [failing, say('Better.')];
    const session = await host.send(folder, 'Go');
    const failed = await host.rest(session);
    expect(failed.view.messages[0]).toMatchObject({ type: 'idle', outcome: 'failed' });
    expect(failed.view.messages[1]).toMatchObject({ type: 'assistant', error });
    expect(lastText(failed)).toMatch(words);
    expect(JSON.stringify(host.events)).not.toContain(KEY);
    await host.call('session.retry', { directory: folder, session });
    const done = await host.until(session, (state) => !state.working && lastText(state) === 'Better.');
    expect(done.view.messages.map(({ type }) => type)).toEqual(['idle', 'assistant', 'user']);
    // The explanation was for the user, not for the model.
    expect(requests.at(-1)?.body).not.toMatch(words);
  },
);

test('a model that only calls tools wrongly is stopped, and the thread says why', async () => {
  answers = Array.from({ length: 20 }, () => call('no_such_tool', {}));
  const session = await host.send(folder, 'Go');
  const failed = await host.rest(session);
  expect(lastText(failed)).toMatch('choose another model');
  expect(answers).toHaveLength(12);
});

test('a name that no server takes doesn’t come back to it with each further request', async () => {
  answers = [call('read the file', {}), say('Now I know.')];
  const session = await host.send(folder, 'Go');
  expect(lastText(await host.rest(session))).toBe('Now I know.');
  expect(JSON.parse(requests[1]?.body ?? '').messages[2].tool_calls[0].function.name).toBe('read_the_file');
});

test('a full disk fails the request and costs nothing that was there', async () => {
  answers = [say('First.'), say('Second.')];
  const session = await host.send(folder, 'One');
  await host.rest(session);
  const log = join(host.home, 'data/sessions', session, 'log.jsonl');
  await rename(log, `${log}.kept`);
  await symlink('/dev/full', log);
  await expect(host.send(folder, 'Two', { session })).rejects.toThrow(
    'The disk is full. Free some space, then try again.',
  );
  await rename(`${log}.kept`, log);
  await host.send(folder, 'Two', { session });
  await host.until(session, (state) => !state.working && lastText(state) === 'Second.');
  expect(await readFile(log, 'utf8')).toContain('"First."');
});

test('a long conversation is put into a digest when the model says that it is too long', async () => {
  answers = [
    say('First.'),
    (response) => response.writeHead(400).end('{"error":{"message":"maximum context length exceeded"}}'),
    say('They asked for one.'),
    say('Second.'),
  ];
  await writeFile(join(folder, 'AGENTS.md'), 'Be kind.');
  const session = await host.send(folder, 'One');
  await host.rest(session);
  await host.send(folder, 'Two', { session });
  await host.until(session, (state) => !state.working && lastText(state) === 'Second.');
  const { messages } = JSON.parse(requests.at(-1)?.body ?? '');
  expect(messages.map(({ role }: { role: string }) => role)).toEqual(['system', 'user']);
  expect(messages[0].content).toContain('Be kind.');
  expect(messages[1].content).toContain('They asked for one.');
  expect(messages[1].content).toMatch(/\n\nTwo$/);
});

test('a full conversation is put into a digest once, in the middle of the work too, and the request stays word for word', async () => {
  answers = [say('First.', 900), say('Notes one.'), call('read', { path: '.' }), say('Second.')];
  const session = await host.send(folder, 'One');
  await host.rest(session);
  await host.call('session.compact', { directory: folder, session });
  await host.send(folder, 'Two', { session });
  await host.until(session, (state) => !state.working && lastText(state) === 'Second.');
  expect(requests).toHaveLength(4);

  const full = stream({ tool_calls: [{ function: { name: 'read', arguments: '{"path":"."}' } }] }, 'tool_calls', 900);
  answers = [full, say('Notes two.'), say('Third.')];
  await host.send(folder, 'Word for word', { session });
  await host.until(session, (state) => !state.working && lastText(state) === 'Third.');
  const { messages } = JSON.parse(requests.at(-1)?.body ?? '');
  expect(messages[1].content).toMatch(/Notes two\.\n\nWord for word\n\n\(You are working on this/);
});
