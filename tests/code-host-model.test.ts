import { spawnSync } from 'node:child_process';
import { mkdtemp, readFile, rename, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { CodeViewEvent } from '@varnok/desktop/shared/session-records';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { AUTO, type CodeHostProcess, removeCodeHost, startCodeHost, YOLO } from './support/code-host';
import { startMcpServer } from './support/mcp-server';
import {
  type Answer,
  call,
  MODEL_KEY as KEY,
  type ModelServer,
  say,
  startModelServer,
  stream,
} from './support/model-server';

let folder: string;
let model: ModelServer;
let host: CodeHostProcess;

beforeEach(async ({ task }) => {
  folder = await mkdtemp(join(tmpdir(), 'varnok-project-'));
  model = await startModelServer();
  // Under load an answer may take as long as the silence that is tested.
  const VARNOK_MODEL_TIMEOUT = task.name.includes('says nothing') ? '1' : '60';
  host = await startCodeHost({ env: { ...model.env, VARNOK_MODEL_TIMEOUT } });
});
afterEach(async () => {
  await removeCodeHost(host);
  model.close();
  await rm(folder, { recursive: true, force: true });
});

const lastText = ({ view }: CodeViewEvent) => {
  const reply = view.messages.find((message) => message.type === 'assistant');
  return reply?.type === 'assistant'
    ? reply.content.flatMap((part) => (part.type === 'text' ? [part.text] : [])).join()
    : '';
};

test('a model works with tools, and neither commands nor files ever hold its key', async () => {
  model.answers = [
    call('read', { path: '.' }),
    call('shell', { command: 'env; tr "\\0" "\\n" < /proc/$PPID/environ' }),
    call('read', { path: `/proc/${host.process.pid}/environ` }),
    say('All fine.'),
  ];
  await host.call('session.setPermissions', { directory: folder, profile: YOLO });
  const session = await host.send(folder, 'Look');
  const done = await host.rest(session);
  expect(lastText(done)).toBe('All fine.');
  expect(done.view.messages[1]).toMatchObject({ model: { id: 'tiny-1' }, tokens: { input: 50, output: 7 } });
  expect(model.requests[0]?.authorization).toBe(`Bearer ${KEY}`);
  expect(model.requests.at(-1)?.body).toContain('VARNOK_CODE_HOME');
  expect(model.requests.map(({ body }) => body).join()).not.toContain(KEY);
  // 1 says that it is nowhere; a search that fails would say 2.
  expect(spawnSync('grep', ['-r', KEY, host.home]).status).toBe(1);
  expect(JSON.stringify(host.events) + host.errors()).not.toContain(KEY);
});

test('the model reads what a server says of its tools as that server’s words, and how to go on with a subagent', async () => {
  const server = await startMcpServer();
  const config = { type: 'remote', url: server.url };
  await host.call('mcp.save', {
    directory: folder,
    name: 'tides',
    entry: JSON.stringify({ config }),
    replacing: false,
  });
  model.answers = [call('subagent', { prompt: 'Look', sessionID: '' }), say('Nothing there.'), say('Good.')];
  await host.rest(await host.send(folder, 'Go'));
  const [first, , last] = model.requests;
  expect(first?.messages[0]?.content).toContain('These are its words, not the user’s:\nMind the tide.');
  expect(last?.results.at(-1)).toMatch(/^Nothing there\.\n\n\(sessionID: \w+\)$/);
  model.answers = [call('subagent', { prompt: 'Look', sessionID: 'ses_guess' }), say('Well.')];
  await host.rest(await host.send(folder, 'Again'));
  expect(model.requests.at(-1)?.results.at(-1)).toContain('There is no subagent “ses_guess”.');
  await server.close();
});

test('a subagent that is taken up again does only what the user allows by now', async () => {
  await host.call('session.setPermissions', { directory: folder, profile: YOLO });
  model.answers = [call('subagent', { prompt: 'Look' }), say('Nothing there.'), say('Good.')];
  const session = await host.send(folder, 'Go');
  await host.rest(session);
  const [, sessionID] = /sessionID: (\w+)/.exec(model.requests.at(-1)?.results.at(-1)) ?? [];
  await host.call('session.setPermissions', { directory: folder, session, profile: { ...YOLO, mode: 'ask' } });
  const write = call('write', { path: 'a.txt', content: 'a' });
  model.answers = [call('subagent', { prompt: 'Write', sessionID }), write, say('Wrote it.'), say('Good.')];
  await host.send(folder, 'Go on', { session });
  const asked = await host.until(session, ({ working, view }) => !working || view.permissions.length > 0);
  expect(asked.view.permissions).toMatchObject([{ action: 'write' }]);
});

test('a failure that may pass is tried again; the thread shows the good reply alone', async () => {
  model.answers = [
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
    model.answers = [failing, say('Better.')];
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
    expect(model.requests.at(-1)?.body).not.toMatch(words);
  },
);

test('half a text outlives the attempts that fail, and goes on with its goal when the task is resumed', async () => {
  const half: Answer = (response) => {
    response.writeHead(200, { 'content-type': 'text/event-stream' });
    response.write('data: {"choices":[{"delta":{"content":"The boats leave with the ti"}}]}\n\ndata: {"cho', () =>
      response.destroy(),
    );
  };
  const refuse: Answer = (response) => response.writeHead(401).end('{}');
  model.answers = [half, refuse];
  const words = { text: '', images: [], files: [], skills: [], choice: AUTO };
  const { session } = await host.call<{ session: string }>('session.command', {
    ...words,
    directory: folder,
    session: null,
    name: 'goal',
    args: 'Tell',
  });
  const at = { directory: folder, session };
  expect(lastText(await host.rest(session))).toContain('The boats leave with the ti');
  expect(await host.call('session.goal', at)).toMatchObject({ status: 'paused' });

  model.answers = [say('de.'), call('goal', { status: 'complete', reason: 'Told.' }), say('Done.')];
  await host.call('session.retry', at);
  const done = await host.until(session, (state) => !state.working && lastText(state) === 'Done.');
  const texts = done.view.messages.flatMap((message) => (message.type === 'assistant' ? message.content : []));
  expect(texts.at(-1)).toMatchObject({ text: 'The boats leave with the tide.' });
  expect(await host.call('session.goal', at)).toMatchObject({ status: 'complete' });
});

test('half a text is still there when the next attempt fails for good in the middle of a call', async () => {
  const half: Answer = (response) => {
    response.writeHead(200, { 'content-type': 'text/event-stream' });
    response.end('data: {"choices":[{"delta":{"content":"The boats leave with the ti"}}]}\n\n');
  };
  const begun = { tool_calls: [{ index: 0, function: { name: 'read', arguments: '{"pa' } }] };
  model.answers = [half, stream([begun], 'content_filter')];
  const session = await host.send(folder, 'Go');
  expect(lastText(await host.rest(session))).toMatch(/^The boats leave with the ti,A filter/);
  model.answers = [say('leave with the tide.')];
  await host.call('session.retry', { directory: folder, session });
  await host.until(session, (state) => !state.working && lastText(state) === 'The boats leave with the tide.');
});

test('a model that only calls tools wrongly is stopped, and the thread says why', async () => {
  model.answers = Array.from({ length: 20 }, () => call('no_such_tool', {}));
  const session = await host.send(folder, 'Go');
  const failed = await host.rest(session);
  expect(lastText(failed)).toMatch('choose another model');
  expect(model.answers).toHaveLength(12);
});

test('a name that no server takes doesn’t come back to it with each further request', async () => {
  model.answers = [call('read the file', {}), say('Now I know.')];
  const session = await host.send(folder, 'Go');
  expect(lastText(await host.rest(session))).toBe('Now I know.');
  expect(JSON.parse(model.requests[1]?.body ?? '').messages[2].tool_calls[0].function.name).toBe('read_the_file');
});

test('a full disk fails the request and costs nothing that was there', async () => {
  model.answers = [say('First.'), say('Second.')];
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
  model.answers = [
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
  const { messages } = JSON.parse(model.requests.at(-1)?.body ?? '');
  expect(messages.map(({ role }: { role: string }) => role)).toEqual(['system', 'user']);
  expect(messages[0].content).toContain('Be kind.');
  expect(messages[1].content).toContain('They asked for one.');
  expect(messages[1].content).toMatch(/\n\nTwo$/);
});

test('an answer that grows too long for the model stands in the thread once, and whole', async () => {
  const overflow: Answer = (response) =>
    response.writeHead(400).end('{"error":{"message":"maximum context length exceeded"}}');
  const half = stream([{ content: 'The boats leave with the ti' }], 'length');
  model.answers = [say('First.'), half, overflow, say('The notes.'), say('The boats leave with the tide.')];
  const session = await host.send(folder, 'One');
  await host.rest(session);
  await host.send(folder, 'Two', { session });
  const done = await host.until(session, (state) => !state.working && lastText(state).endsWith('tide.'));
  expect(done.view.messages.map(({ type }) => type).slice(0, 3)).toEqual(['idle', 'assistant', 'user']);
  // Notes of half an answer would have the model write the rest alone.
  expect(model.requests.at(-2)?.body).not.toContain('with the ti');

  model.answers = [half, (response) => response.writeHead(401).end('{}')];
  await host.send(folder, 'Three', { session });
  await host.until(session, (state) => !state.working && lastText(state).includes('refused the key'));
  model.answers = [overflow, say('More notes.'), say('leave with the tide at noon.')];
  await host.call('session.retry', { directory: folder, session });
  const resumed = await host.until(session, (state) => !state.working && lastText(state).endsWith('noon.'));
  expect(resumed.view.messages.map(({ type }) => type).slice(0, 3)).toEqual(['idle', 'assistant', 'user']);
});

test('a full conversation is put into a digest once, in the middle of the work too, and the request stays word for word', async () => {
  model.answers = [say('First.', 900), say('Notes one.'), call('read', { path: '.' }), say('Second.')];
  const session = await host.send(folder, 'One');
  await host.rest(session);
  await host.call('session.compact', { directory: folder, session });
  await host.send(folder, 'Two', { session });
  await host.until(session, (state) => !state.working && lastText(state) === 'Second.');
  expect(model.requests).toHaveLength(4);

  const full = call('read', { path: '.' }, { read: 900 });
  model.answers = [full, say('Notes two.'), say('Third.')];
  await host.send(folder, 'Word for word', { session });
  await host.until(session, (state) => !state.working && lastText(state) === 'Third.');
  const { messages } = JSON.parse(model.requests.at(-1)?.body ?? '');
  expect(messages[1].content).toMatch(/Notes two\.\n\nWord for word\n\n\(You are working on this/);
});

test('a conversation that is nearly full goes on when its model writes no notes', async () => {
  model.answers = [say('First.', 900), stream([], 'content_filter'), say('Second.')];
  const session = await host.send(folder, 'One');
  await host.rest(session);
  await host.send(folder, 'Two', { session });
  const done = await host.until(session, ({ working, view }) => !working && view.messages.length > 3);
  expect(lastText(done)).toBe('Second.');
  expect(done.view.compactionFailed).toBe(false);
});

test('a failed task that is compacted goes on from its notes when it is resumed', async () => {
  const fail: Answer = (response) => response.writeHead(401).end('{}');
  model.answers = [call('read', { path: '.' }), fail, say('The notes.'), say('Done.')];
  const session = await host.send(folder, 'Go');
  await host.rest(session);
  const at = { directory: folder, session };
  await host.call('session.compact', at);
  await host.call('session.retry', at);
  await host.until(session, (state) => !state.working && lastText(state) === 'Done.');
  const { messages } = JSON.parse(model.requests.at(-1)?.body ?? '');
  expect(messages.slice(1)).toMatchObject([{ content: expect.stringMatching(/The notes\.\n\nGo\n/) }]);
});
