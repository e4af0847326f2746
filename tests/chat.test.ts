import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { readdir } from 'node:fs/promises';
import { createServer } from 'node:http';
import { join } from 'node:path';
import { buildThread } from '@varnok/desktop/shared/chat-thread';
import {
  type ChatMessage,
  type ChatPart,
  type ChatSnapshot,
  type ChatVideoOptions,
  isPendingState,
} from '@varnok/desktop/shared/service-records';
import { openDatabase } from '@varnok/service/database';
import { createPageReader } from '@varnok/service/results/web-page';
import sharp from 'sharp';
import { afterEach, expect, test, vi } from 'vitest';
import { chatsOf, message } from './support/chats';
import { type Answer, call, type ModelServer, say, startModelServer, stream } from './support/model-server';
import { startService, type TestService } from './support/service';

let service: TestService;
let model: ModelServer;
let { read, create, send, snapshot, lastOf, upload } = {} as ReturnType<typeof chatsOf>;
const start = async (options?: Parameters<typeof startService>[0]) => {
  model = await startModelServer();
  for (const [name, value] of Object.entries(model.env)) vi.stubEnv(name, value);
  service = await startService(options);
  ({ read, create, send, snapshot, lastOf, upload } = chatsOf(service));
};
afterEach(async () => {
  await service.close();
  model.close();
  vi.unstubAllEnvs();
});

test('a message is answered once, whatever gets lost', async () => {
  await start();
  model.answers.push(say('Hello there'), say('A greeting'));
  const chat = await create();
  const request = message('Hi, who are you?');
  service.loseAnswer('POST /api/chat/conversations');
  await expect(send(chat, request)).rejects.toThrow();
  expect(await send(chat, request)).toEqual({ status: 200 });
  await expect.poll(() => lastOf(chat)).toMatchObject({ state: 'completed', text: 'Hello there', model: 'tiny-1' });
  await expect.poll(async () => (await snapshot(chat)).conversation).toMatchObject({ title: 'A greeting' });
  expect(await send(chat, request)).toEqual({ status: 200 });
  expect((await snapshot(chat)).messages.map(({ role }) => role)).toEqual(['user', 'assistant']);
});

test('a message that is too long is refused by what one can do about it', async () => {
  await start();
  const chat = await create();
  const error = 'This message is too large. Shorten it or remove some attachments.';
  // The second one is more than any request may hold.
  for (const letters of [234_000, 600_000]) {
    expect(await send(chat, message('a'.repeat(letters)))).toEqual({ status: 413, error });
  }
});

/** The states that the event stream tells, until one fits. */
async function follow(chat: string, isLast: (snapshot: ChatSnapshot) => boolean): Promise<ChatSnapshot[]> {
  const response = await service.ask(`GET /api/chat/conversations/${chat}/events`);
  expect(response.headers.get('content-type')).toBe('text/event-stream');
  const seen: ChatSnapshot[] = [];
  let rest = '';
  for await (const piece of response.body?.pipeThrough(new TextDecoderStream()) ?? []) {
    const events = (rest + piece).split('\n\n');
    rest = events.pop() ?? '';
    for (const event of events) if (event.startsWith('data: ')) seen.push(JSON.parse(event.slice(6)));
    if (seen.some(isLast)) break;
  }
  return seen;
}
const isSettled = ({ messages }: ChatSnapshot) => !isPendingState(messages.at(-1)?.state ?? '');
const textOf = (snapshot: ChatSnapshot | undefined) => snapshot?.messages.at(-1)?.text ?? '';

test('whoever watches sees the words grow, also who comes too late', async () => {
  await start();
  let latest = '';
  model.answers.push(async (response) => {
    response.writeHead(200, { 'content-type': 'text/event-stream' });
    let written = '';
    for (const content of ['One', ' two', ' three', ' four']) {
      response.write(`data: ${JSON.stringify({ choices: [{ delta: { content } }] })}\n\n`);
      written += content;
      // The next one comes when this one has been seen.
      await expect.poll(() => latest).toBe(written);
    }
    response.end('data: {"choices":[{"delta":{},"finish_reason":"stop"}]}\n\ndata: [DONE]\n\n');
  });
  const chat = await create();
  await send(chat, message('Count'));
  const seen = await follow(chat, (snapshot) => {
    latest = textOf(snapshot);
    return isSettled(snapshot);
  });
  const texts = seen.map(textOf);
  expect(new Set(texts).size).toBeGreaterThan(3);
  for (const [index, text] of texts.entries()) expect(text.startsWith(texts[index - 1] ?? '')).toBe(true);
  expect(texts.at(-1)).toBe('One two three four');
  expect((await follow(chat, isSettled)).map(textOf)).toEqual(['One two three four']);
  // The page waits for the title too.
  expect((await follow(chat, ({ conversation }) => conversation.title_state === 'done')).length).toBeGreaterThan(0);
});

test('a stopped answer keeps its words, another version can be had, and the talk goes on from the shown one', async () => {
  await start();
  const endless: Answer = (response) => {
    response.writeHead(200, { 'content-type': 'text/event-stream' });
    response.write('data: {"choices":[{"delta":{"content":"Well, "}}]}\n\n');
  };
  model.answers.push(endless, say('Title'), say('Second'), say('Third'));
  const chat = await create();
  await send(chat, message('Tell me'));
  await expect.poll(() => lastOf(chat)).toMatchObject({ text: 'Well, ', state: 'responding' });
  expect(await send(chat, message('And this?'))).toMatchObject({ status: 409 });
  // A model that pauses may pause for long, and the service be ended meanwhile.
  const database = openDatabase(join(service.folder, 'chats.db'));
  await expect.poll(() => JSON.stringify(database.all('select record from messages'))).toContain('Well, ');
  database.close();
  expect(await read(`POST /api/chat/conversations/${chat}/cancel`)).toEqual({ status: 200 });
  expect(await lastOf(chat)).toMatchObject({ text: 'Well, ', state: 'cancelled' });
  await expect.poll(async () => (await snapshot(chat)).conversation.title).toBe('Title');

  const [asked, first] = (await snapshot(chat)).messages;
  const retry = message('', { retry: asked?.id, parts: undefined });
  await send(chat, retry);
  await expect.poll(() => lastOf(chat)).toMatchObject({ text: 'Second', state: 'completed', parent_id: asked?.id });
  const shown = async () => buildThread((await snapshot(chat)).messages).map(({ text }) => text);
  expect(await shown()).toEqual(['Tell me', 'Second']);
  await read(`POST /api/chat/conversations/${chat}/response`, { id: first?.id });
  await send(chat, message('Go on'));
  await expect.poll(() => lastOf(chat)).toMatchObject({ state: 'completed' });
  expect(await shown()).toEqual(['Tell me', 'Well, ', 'Go on', 'Third']);
  const sent = model.requests
    .at(-1)
    ?.messages.slice(1)
    .map(({ content }) => content);
  expect(sent).toEqual(['Tell me', 'Well, ', 'Go on']);
});

test('an answer that the service’s end cut off keeps its words, and can be had anew', async () => {
  await start();
  const words = Array.from({ length: 200 }, (_, index) => ({ content: `${index} ` }));
  model.answers.push(stream(words, 'stop', { pieceMs: 30 }), say('All of it'));
  const chat = await create();
  await send(chat, message('Count'));
  await expect.poll(async () => (await lastOf(chat))?.text).toMatch(/^0 1 2 /);
  await service.goAway();
  await service.comeBack();
  const { conversation, messages } = await snapshot(chat);
  expect(conversation).toMatchObject({ title: 'Count', title_state: 'done' });
  expect(messages[1]).toMatchObject({ state: 'failed', error: 'The response was interrupted. Try again.' });
  expect(messages[1]?.text).toMatch(/^0 1 2 /);
  await send(chat, message('', { retry: messages[0]?.id, parts: undefined }));
  await expect.poll(() => lastOf(chat)).toMatchObject({ text: 'All of it', state: 'completed' });
});

const answering =
  (status: number, body: string, type = 'application/json'): Answer =>
  (response) => {
    response.writeHead(status, { 'content-type': type }).end(body);
  };
test.each<[string, Answer[], Partial<ChatMessage>]>([
  ['refuses the key', [answering(401, '{}')], { error: expect.stringMatching(/refused the key/) }],
  ['sends a page', [answering(200, '<html>')], { error: expect.stringMatching(/no chat completion/) }],
  [
    'stops in the middle',
    [answering(200, 'data: {"choices":[{"delta":{"content":"Half a"}}]}\n\n', 'text/event-stream')],
    { text: 'Half a', error: expect.stringMatching(/closed the connection/) },
  ],
  ['has too many to serve', Array(3).fill(answering(429, '{}')), { error: 'The model is busy. Try again shortly.' }],
  [
    'can’t read so much',
    Array(15).fill(answering(400, '{"error":{"message":"maximum context length is 10 tokens"}}')),
    { error: 'This message is too large. Shorten it or remove some attachments.' },
  ],
])('a model server that %s', async (_, answers, expected) => {
  await start();
  model.answers.push(...answers);
  const chat = await create();
  await send(chat, message('Hi'));
  await expect.poll(() => lastOf(chat)).toMatchObject({ state: 'failed', ...expected });
  model.answers.splice(0, 15, say('Better'), say('Title'));
  const [asked] = (await snapshot(chat)).messages;
  await send(chat, message('', { retry: asked?.id, parts: undefined }));
  await expect.poll(() => lastOf(chat)).toMatchObject({ state: 'completed', text: 'Better' });
});

test('an answer that grows too long behind a file that it wrote goes on without writing it again', async () => {
  await start();
  const write = call('write_file', { name: 'tides.md', content: 'High at nine' });
  const overflow = answering(400, '{"error":{"message":"maximum context length is 10 tokens"}}');
  model.answers.push(write, overflow, (response, request) => {
    const isTold = request.body.includes('already made “tides.md”');
    return (isTold ? say('Here it is.') : write)(response, request);
  });
  const chat = await create();
  await send(chat, message('Write it down'));
  await expect.poll(() => lastOf(chat)).toMatchObject({ state: 'completed', text: 'Here it is.' });
  expect((await lastOf(chat))?.files).toHaveLength(1);
});

test('an answer searches, reads what it found, and names its sources', async () => {
  const asked: string[] = [];
  const results = [
    { url: 'https://tides.example/today', title: 'Tides', content: 'High at nine' },
    { url: 'javascript:alert(1)', title: 'Click', content: '' },
  ];
  const searchServer = createServer((request, response) => {
    asked.push(request.url ?? '');
    response.end(JSON.stringify({ results }));
  }).listen(0, '127.0.0.1');
  await once(searchServer, 'listening');
  const address = searchServer.address();
  vi.stubEnv('VARNOK_SEARCH_URL', `http://127.0.0.1:${typeof address === 'object' && address?.port}`);
  let tellSeen = () => {};
  const isSeen = new Promise<void>((resolve) => (tellSeen = resolve));
  await start({ engines: { readPage: (url) => isSeen.then(() => `The page at ${url}`) } });
  const read: unknown[] = [];
  model.answers.push(
    call('search_web', { query: 'tides today' }),
    call('read_source', { source: 1 }),
    (response, request) => {
      read.push(...request.results);
      return say('At nine [1](#source-1).')(response, request);
    },
    say('Tides'),
  );
  const chat = await create();
  await send(chat, message('When is high tide?'));
  const seen = await follow(chat, (snapshot) => {
    if (snapshot.messages[1]?.search_activity === 'sources') tellSeen();
    return isSettled(snapshot);
  });
  expect(seen.at(-1)?.messages[1]).toMatchObject({
    text: 'At nine [1](#source-1).',
    sources: [{ url: 'https://tides.example/today', title: 'Tides', highlight: 'High at nine' }],
  });
  expect(asked).toEqual(['/search?q=tides+today&format=json']);
  expect(read).toEqual([expect.stringContaining('Source 1: Tides'), 'The page at https://tides.example/today']);

  // What a later answer repeats keeps its source, though the numbers begin anew.
  results[0] = { url: 'https://wind.example/', title: 'Wind', content: 'Calm' };
  const note = call('write_file', { name: 'wind.md', content: 'Calm [1](#source-1)' });
  model.answers.push(call('search_web', { query: 'wind' }), note, (response, request) => {
    const before = request.messages.map(({ content }) => content).find((text) => String(text).startsWith('At nine'));
    return say(`Calm [1](#source-1). ${before}`)(response, request);
  });
  await send(chat, message('And the wind?'));
  await expect
    .poll(() => lastOf(chat))
    .toMatchObject({
      state: 'completed',
      text: 'Calm [1](#source-1). At nine [1](https://tides.example/today).',
      sources: [{ title: 'Wind' }, { title: 'Tides' }],
    });
  const { id = '' } = (await lastOf(chat))?.files?.[0] ?? {};
  const file = await service.ask(`GET /api/chat/files/${id}/content?kind=file&conversation=${chat}`);
  expect(await file.text()).toBe('Calm [1](https://wind.example/)');
  searchServer.close();
  searchServer.closeAllConnections();
});

test.each([
  'http://127.0.0.1/',
  'http://localhost/',
  'http://[::ffff:10.0.0.1]/',
  'http://169.254.169.254/',
  'file:///etc/passwd',
])('no answer reads %s', async (url) => {
  await start();
  const readPage = createPageReader(async (html) => html.toString());
  await expect(readPage(url, AbortSignal.timeout(5000))).rejects.toThrow('This address is not on the public web.');
});

const PNG = await sharp({ create: { width: 40, height: 30, channels: 3, background: 'red' } })
  .png()
  .toBuffer();
test('a picture and a clip are made, without a model that makes them too', async () => {
  await start();
  model.answers.push(say('Title'));
  const chat = await create();
  const { id: photo } = await upload(PNG);
  const settings = {
    model: 'ambrel',
    aspectRatio: '16:9',
    resolution: '1K',
    quality: 'low',
    transparent: false,
  } as const;
  const parts: ChatPart[] = [
    { type: 'image', options: { ...settings, references: [photo] } },
    { type: 'text', text: 'At night' },
  ];
  await send(chat, message('At night', { parts, attachments: [photo] }));
  expect(await lastOf(chat)).toMatchObject({ image: { references: [photo] } });
  await expect.poll(() => lastOf(chat)).toMatchObject({ state: 'completed', generated: { width: 1024, height: 576 } });
  const { generated } = (await lastOf(chat)) ?? {};
  const picture = await service.ask(`GET /api/chat/generated/${generated?.id}`);
  expect((await sharp(await picture.arrayBuffer()).metadata()).width).toBe(1024);

  const options: ChatVideoOptions = {
    duration: 2,
    resolution: '480p',
    aspect_ratio: '1:1',
    mode: 'text',
    reference_ids: [],
  };
  model.answers.push(say('Waves at night'));
  await send(chat, message('Waves', { parts: [{ type: 'video', options }] }));
  await expect.poll(() => lastOf(chat)).toMatchObject({ state: 'completed', video: { result: { width: 480 } } });
  const { reference } = (await lastOf(chat))?.video?.result ?? {};
  const address = `GET /api/chat/files/${reference?.id}/content?kind=${reference?.kind}&conversation=${chat}`;
  const clip = await service.ask(address);
  expect(clip.headers.get('content-type')).toBe('video/webm');
  expect(Buffer.from(await clip.arrayBuffer()).readUInt32BE(0)).toBe(0x1a45dfa3);

  // Deleting the chat takes its files along.
  await read(`DELETE /api/chat/conversations/${chat}`);
  expect([(await service.ask(address)).status, (await service.ask(`GET /api/chat/images/${photo}`)).status]).toEqual([
    404, 404,
  ]);
  expect(await readdir(join(service.folder, 'files'))).toEqual([]);
});

test('a temporary chat lives as long as something happens in it, and ends for good', async () => {
  let now = Date.now();
  await start({ temporaryForMs: 60_000, now: () => now });
  const id = randomUUID();
  const begin = (attachments: string[] = []) =>
    read('POST /api/chat/conversations', { id, temporary: true, attachments });
  const act = async (name: string) => (await read(`POST /api/chat/conversations/${id}/${name}`)).status;
  const { id: photo } = await upload(PNG);
  expect(await begin([photo])).toMatchObject({ id, temporary: true, expires_at: new Date(now + 60_000).toISOString() });
  expect(await begin()).toMatchObject({ id });
  model.answers.push(say('Hi'), say('Title'));
  now += 50_000;
  await send(id, message('Hi'));
  now += 50_000;
  expect(await act('activity')).toBe(200);
  expect(await act('reset')).toBe(409);
  expect(await (await service.ask('GET /api/chat/conversations')).json()).toEqual([]);
  now += 61_000;
  expect((await snapshot(id)) as object).toMatchObject({ status: 410 });
  expect(await act('activity')).toBe(410);
  expect([await act('finish'), await act('finish')]).toEqual([200, 200]);
  expect([(await begin()).status, (await upload(PNG, { 'x-chat-conversation': id })).status]).toEqual([410, 410]);
  // Nothing in the chat used it, so a draft may still name it.
  expect(await upload(PNG)).toMatchObject({ status: 200 });
  expect((await service.ask(`GET /api/chat/images/${photo}`)).status).toBe(200);
});

test('a temporary chat that was kept is like any other', async () => {
  await start();
  const id = randomUUID();
  await read('POST /api/chat/conversations', { id, temporary: true, attachments: [] });
  const act = async (name: string) => (await read(`POST /api/chat/conversations/${id}/${name}`)).status;
  expect([await act('keep'), await act('keep'), await act('finish'), await act('activity')]).toEqual([
    200, 200, 409, 409,
  ]);
  expect((await snapshot(id)).conversation).toMatchObject({ temporary: false, expires_at: null });
});

test('what belongs to another account is unknown', async () => {
  await start();
  model.answers.push(say('Hi'), say('Title'));
  const chat = await create();
  const { id: photo } = await upload(PNG);
  await send(chat, message('Hi', { attachments: [photo] }));
  const other = await service.signUp('eva@example.com');
  const status = async (request: string, body?: object) => (await service.ask(request, { body, token: other })).status;
  const at = `/api/chat/conversations/${chat}`;
  expect(await status(`GET ${at}`)).toBe(404);
  expect(await status(`GET ${at}/events`)).toBe(404);
  expect(await status(`POST ${at}/messages`, message('Mine'))).toBe(404);
  expect(await status(`DELETE ${at}`)).toBe(200);
  expect(await status(`GET /api/chat/images/${photo}`)).toBe(404);
  expect(await status(`GET /api/chat/files/${photo}?kind=attachment&conversation=${chat}`)).toBe(404);
  const own = await (await service.ask('POST /api/chat/conversations', { token: other })).json();
  expect(
    await status(`POST /api/chat/conversations/${own.id}/messages`, message('Mine', { attachments: [photo] })),
  ).toBe(400);
  expect((await snapshot(chat)).messages).toHaveLength(2);
});

test('an allowance that is used up is told with the day it starts anew', async () => {
  await start({ weeklyRequests: 1 });
  model.answers.push(say('Hi'), say('Title'));
  const chat = await create();
  await send(chat, message('Hi'));
  await expect.poll(() => lastOf(chat)).toMatchObject({ state: 'completed' });
  expect(await read('GET /api/quota')).toMatchObject({ enabled: true, remaining: 0, exhausted: true });
  await send(chat, message('Again'));
  await expect
    .poll(() => lastOf(chat))
    .toMatchObject({
      state: 'failed',
      error: expect.stringMatching(/^Weekly limit reached\. Resets at 20\d\d-.*Z\.$/),
    });
});
