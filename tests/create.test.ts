import { randomUUID } from 'node:crypto';
import type {
  CreateNode,
  CreateReference,
  CreateRun,
  CreateRunRequest,
  CreateSession,
} from '@varnok/desktop/shared/service-records';
import type { MakePicture } from '@varnok/service/results/picture';
import sharp from 'sharp';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { chatsOf } from './support/chats';
import { startService, type TestService } from './support/service';

let service: TestService;
let { read, upload } = {} as ReturnType<typeof chatsOf>;
const start = async (options?: Parameters<typeof startService>[0]) => {
  service = await startService(options);
  ({ read, upload } = chatsOf(service));
};
// Pictures and clips are the built-in ones unless a test brings an engine.
beforeEach(() => void vi.stubEnv('VARNOK_MODEL_URL', ''));
afterEach(async () => {
  await service.close();
  vi.unstubAllEnvs();
});

const node: CreateNode = { id: 'n1', x: 0, y: 0, kind: 'image' };
const begin = async (temporary = false): Promise<CreateSession> =>
  read('POST /api/chat/create', { id: randomUUID(), title: 'Harbour', node, temporary });
const graph = (x: number, more: object = {}) => ({ nodes: [{ ...node, x, ...more }], edges: [] });
const save = (id: string, revision: number, x: number) =>
  read(`PATCH /api/chat/create/${id}`, { title: 'Harbour', revision, graph: graph(x) });

const SETTINGS = { model: 'ambrel', aspectRatio: '4:3', resolution: '1K', quality: 'low', transparent: false } as const;
const run = async (session: string, request: Partial<CreateRunRequest> = {}) => {
  const body = {
    key: randomUUID(),
    kind: 'image',
    prompt: 'A harbour',
    references: [],
    settings: SETTINGS,
    ...request,
  };
  expect(await read(`POST /api/chat/create/${session}/run`, body)).toEqual({ status: 200 });
  return body.key;
};
const stateOf = async (session: string, key: string): Promise<CreateRun | undefined> =>
  (await read(`GET /api/chat/create/${session}`)).runs.find((each: CreateRun) => each.key === key);
const resultOf = async (session: string, key: string): Promise<CreateReference> => {
  await expect.poll(() => stateOf(session, key)).toMatchObject({ status: 'completed' });
  return (await stateOf(session, key))?.result as CreateReference;
};
const uploadPhoto = async () => {
  const photo = sharp({ create: { width: 40, height: 30, channels: 3, background: 'red' } }).png();
  return await upload(await photo.toBuffer());
};

test('a graph is kept as the page made it, also when answers get lost, and no other device writes over it', async () => {
  await start();
  const { id, revision } = await begin();
  expect(await read('GET /api/chat/create')).toMatchObject({
    sessions: [{ id, title: 'Harbour' }],
    image: true,
    video: true,
  });
  service.loseAnswer(`PATCH /api/chat/create/${id}`);
  await expect(save(id, revision, 10)).rejects.toThrow();
  expect(await save(id, revision, 20)).toMatchObject({ status: 200, revision: revision + 2 });

  const other = await service.signUp(service.account.email);
  const body = { title: 'Quay', revision: revision + 2, graph: graph(30, { glow: 'soft' }) };
  expect((await service.ask(`PATCH /api/chat/create/${id}`, { token: other, body })).status).toBe(200);
  expect(await save(id, revision + 2, 40)).toMatchObject({ status: 409 });
  await service.goAway();
  await service.comeBack();
  expect(await read(`GET /api/chat/create/${id}`)).toMatchObject({ title: 'Quay', graph: graph(30, { glow: 'soft' }) });
});

test('a picture leads to a clip, and that to the next one', async () => {
  await start();
  const { id } = await begin();
  const photo = await uploadPhoto();
  const picture = await resultOf(id, await run(id, { references: [{ kind: 'attachment', id: photo.id }] }));
  expect(picture.kind).toBe('generated');
  const settings = { duration: 2, resolution: '480p', aspect_ratio: '1:1', mode: 'first_frame' } as const;
  const clip = await resultOf(id, await run(id, { kind: 'video', settings, references: [picture] }));
  expect(clip.kind).toBe('video');
  const frame = await service.ask(`GET /api/chat/create/${id}/frame?video=${clip.id}&offset=0.25`);
  expect(await sharp(await frame.arrayBuffer()).metadata()).toMatchObject({ width: 480, height: 480 });
  const next = await run(id, { kind: 'video', settings: { ...settings, frameOffset: 0.25 }, references: [clip] });
  expect(await resultOf(id, next)).toMatchObject({ kind: 'video' });
});

test('what a bubble showed is an earlier version of the picture that is attached in its place', async () => {
  await start();
  const { id } = await begin();
  const key = randomUUID();
  await read(`PATCH /api/chat/create/${id}`, { title: 'Harbour', revision: 1, graph: graph(0, { key }) });
  await run(id, { key });
  const made = await resultOf(id, key);
  const own = await uploadPhoto();
  const attachment = { kind: 'attachment', id: own.id };
  await read(`PATCH /api/chat/create/${id}`, { title: 'Harbour', revision: 2, graph: graph(0, { attachment }) });
  const { history } = await read(`GET /api/chat/files/${own.id}?kind=attachment&conversation=${id}`);
  expect(history).toMatchObject([{ reference: made }, { reference: attachment }]);
});

test('the same key makes nothing twice, runs wait for each other, and stopping ends them all', async () => {
  const made: string[] = [];
  const picture: MakePicture = ({ prompt }, signal) => {
    made.push(prompt);
    return new Promise((_, reject) => signal.addEventListener('abort', () => reject(new Error('Stopped'))));
  };
  await start({ engines: { picture } });
  const { id } = await begin();
  const key = await run(id);
  await run(id, { key });
  const second = await run(id, { prompt: 'Another' });
  await expect.poll(() => made).toEqual(['A harbour']);
  expect(await stateOf(id, key)).toEqual({ key, status: 'responding' });
  expect(await stateOf(id, second)).toEqual({ key: second, status: 'queued' });
  await read(`POST /api/chat/create/${id}/cancel`);
  expect([await stateOf(id, key), await stateOf(id, second)]).toMatchObject([
    { status: 'cancelled' },
    { status: 'cancelled' },
  ]);
  const third = await run(id, { prompt: 'Later' });
  await expect.poll(() => made).toEqual(['A harbour', 'Later']);
  await service.goAway();
  await service.comeBack();
  expect(await stateOf(id, third)).toEqual({ key: third, status: 'failed', error: 'Generation interrupted' });
});

test.each<[string, Partial<CreateRunRequest>, string]>([
  [
    'a reference that is gone',
    { references: [{ kind: 'attachment', id: 'gone' }] },
    'A connected picture is no longer available. Attach it again.',
  ],
  [
    'five references',
    { references: Array(5).fill({ kind: 'attachment', id: 'a' }) },
    'This generation can’t be understood. Check its settings.',
  ],
])('a run with %s tells so in its bubble', async (_, request, error) => {
  await start();
  const { id } = await begin();
  const key = await run(id, request);
  await expect.poll(() => stateOf(id, key)).toEqual({ key, status: 'failed', error });
});

test('a used-up allowance is told in short', async () => {
  await start({ weeklyRequests: 1 });
  const { id } = await begin();
  await resultOf(id, await run(id));
  const key = await run(id);
  await expect.poll(() => stateOf(id, key)).toEqual({ key, status: 'failed', error: 'Weekly limit reached.' });
});

test('a temporary canvas can always be left, and a kept one stays', async () => {
  let now = Date.now();
  await start({ temporaryForMs: 60_000, now: () => now });
  const [left, kept] = [await begin(true), await begin(true)];
  const status = async (id: string, name: string) => (await read(`POST /api/chat/create/${id}/${name}`)).status;
  expect([await status(kept.id, 'keep'), await status(kept.id, 'keep'), await status(kept.id, 'finish')]).toEqual([
    200, 200, 409,
  ]);
  expect(await read('GET /api/chat/create')).toMatchObject({ sessions: [{ id: kept.id }] });
  now += 50_000;
  expect(await status(left.id, 'activity')).toBe(200);
  now += 50_000;
  expect(await read(`GET /api/chat/create/${left.id}`)).toMatchObject({ status: 200, temporary: true });
  now += 61_000;
  expect(await read(`GET /api/chat/create/${left.id}`)).toMatchObject({ status: 410 });
  expect([await status(left.id, 'activity'), await status(left.id, 'finish'), await status(left.id, 'keep')]).toEqual([
    200, 200, 410,
  ]);
  expect(await read(`GET /api/chat/create/${kept.id}`)).toMatchObject({ status: 200 });
});
