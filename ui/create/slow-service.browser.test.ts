import type { CreateGraph, CreateRun } from '@varnok/desktop/shared/service-records';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { attachImages, placeAttachedImages } from './actions/attach-images';
import { generateFromNode } from './actions/generate-graph';
import { moveNode, nodeOf } from './actions/node-actions';
import { stopWaiting } from './actions/stop-waiting';
import { resultOf } from './graph/graph-records';
import { loadSession } from './session/open-session';
import { enterStudio, leaveStudio, startStudio } from './start-studio';
import type { Studio } from './studio';

const ADDRESS = '/api/chat/create';
let graph: CreateGraph;
let runs: CreateRun[];
/** What happens to a request before the service gets it. */
let onTheWay: Map<string, () => Promise<void>>;

beforeEach(() => {
  const nodes = [
    { id: 'text', x: 0, y: 0, kind: 'instruction' as const, prompt: 'A harbour' },
    { id: 'picture', x: 300, y: 0, kind: 'image' as const, key: 'first' },
  ];
  graph = { nodes, edges: [{ from: 'text', to: 'picture' }] };
  runs = [{ key: 'first', status: 'completed', result: { kind: 'generated', id: 'harbour' } }];
  onTheWay = new Map();
  vi.stubGlobal('fetch', async (address: string, { method = 'GET', body }: RequestInit = {}) => {
    const request = `${method} ${address.replace(ADDRESS, '')}`;
    await onTheWay.get(request)?.();
    const sent = typeof body === 'string' ? JSON.parse(body) : {};
    if (method === 'PATCH') graph = sent.graph;
    if (request === 'POST /one/run') runs = [...runs, { key: sent.key, status: 'queued' }];
    if (request === 'POST /one/cancel') {
      runs = runs.map((run) => (run.status === 'queued' ? { ...run, status: 'cancelled' } : run));
    }
    if (request === 'GET ') return Response.json({ sessions: [], image: true, video: true });
    return Response.json({ id: address.split('/').at(-1), name: 'Harbours', revision: 1, graph, runs });
  });
});
afterEach(() => void vi.unstubAllGlobals());

/** Requests that begin so wait from now on until the answer is called. */
function hold(request: string): () => void {
  let go = () => {};
  const held = new Promise<void>((resolve) => (go = resolve));
  onTheWay.set(request, () => held);
  return go;
}
const lose = async () => {
  throw new TypeError('Failed to fetch');
};
const opened = ({ store, work }: Studio) => (work.busy ? undefined : store.getState().session?.id);
const pictureIn = ({ store }: Studio) => nodeOf(store.getState(), 'picture');

test.each(['is still being saved', 'got lost', 'is on its way', 'has just begun'])(
  'a picture that is stopped while it %s isn’t made, and its bubble shows the one before',
  async (state) => {
    const { studio, end } = startStudio('ada', 'one');
    await expect.poll(() => opened(studio)).toBe('one');
    const held = { 'is still being saved': 'PATCH /one', 'is on its way': 'POST /one/run' }[state];
    const letGo = held ? hold(held) : () => {};
    if (state === 'got lost') for (const request of ['POST /one/run', 'GET /one']) onTheWay.set(request, lose);
    const picture = pictureIn(studio);
    if (!picture) throw new Error('There is no picture');
    const making = generateFromNode(studio, picture);
    await expect.poll(() => pictureIn(studio)?.before?.key).toBe('first');
    // It gets as far as it can.
    await new Promise((resolve) => setTimeout(resolve, 100));
    onTheWay.delete('POST /one/run');
    onTheWay.delete('GET /one');
    await stopWaiting(studio);
    letGo();
    await making;
    const shown = () => {
      const { session } = studio.store.getState();
      const node = pictureIn(studio);
      return session && node && resultOf(session, node)?.id;
    };
    // Sooner than the runs are looked at while nothing is made.
    await expect.poll(shown, { timeout: 3000 }).toBe('harbour');
    expect(runs.filter(({ status }) => status === 'queued')).toEqual([]);
    end();
  },
);

test('whoever leaves while a change is being saved comes back to it', async () => {
  const left = enterStudio('ada', 'one');
  await expect.poll(() => opened(left.studio)).toBe('one');
  const save = hold('PATCH /one');
  void moveNode(left.studio, 'picture', { x: 500, y: 0 });
  leaveStudio(left);
  const back = enterStudio('ada', 'one');
  setTimeout(save, 100);
  await expect.poll(() => opened(back.studio)).toBe('one');
  expect(pictureIn(back.studio)?.x).toBe(500);
  leaveStudio(back);
});

test('pictures that found no place on the canvas still can after a look at another product', async () => {
  const left = enterStudio('ada', 'one');
  await expect.poll(() => opened(left.studio)).toBe('one');
  onTheWay.set('PATCH /one', lose);
  left.studio.store.setState({ attachTo: 'picture' });
  await attachImages(left.studio, [new File(['Boats'], 'boats.png', { type: 'image/png' })]);
  leaveStudio(left);
  onTheWay.delete('PATCH /one');
  const back = enterStudio('ada', 'one');
  await expect.poll(() => opened(back.studio)).toBe('one');
  const { placement } = back.studio.store.getState();
  expect(placement && (await placeAttachedImages(back.studio, placement))).toBe(true);
  expect(pictureIn(back.studio)?.name).toBe('Harbours');
  leaveStudio(back);
});

test('a bubble that is let go while another canvas opens doesn’t bring the one before back', async () => {
  const { studio, end } = startStudio('ada', 'one');
  await expect.poll(() => opened(studio)).toBe('one');
  const open = hold('GET /two');
  const save = hold('PATCH /one');
  const opening = loadSession(studio, 'two');
  await expect.poll(() => studio.work.busy).toBe(true);
  void moveNode(studio, 'picture', { x: 500, y: 0 });
  open();
  setTimeout(save, 100);
  await opening;
  await studio.work.saves;
  expect(opened(studio)).toBe('two');
  end();
});
