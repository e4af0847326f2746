import { expect, test } from 'vitest';
import { computeSiblingFramePositions, VariantBatchRunner, type VariantWorker } from './variant-runner';

function batch(worker: VariantWorker, concurrency = 1) {
  const items = ['a', 'b', 'c'].map((frameId) => ({ frameId, name: frameId, direction: 'Calm' }));
  const runner = new VariantBatchRunner({ canvasId: 'cnv_1', destination: 'page', concurrency, items }, worker);
  const seen: string[] = [];
  const statuses = () => runner.snapshot().items.map(({ status }) => status);
  runner.subscribe(() => void seen.push(statuses().join(' ')));
  return { runner, seen, statuses };
}
const commit = () => Promise.resolve('committed' as const);

test('draws one after the other, or as many at once as allowed', async () => {
  const { runner, seen } = batch(commit);
  await runner.start();
  expect(seen).toEqual([
    'queued queued queued',
    'drawing queued queued',
    'ready queued queued',
    'ready drawing queued',
    'ready ready queued',
    'ready ready drawing',
    'ready ready ready',
  ]);
  const together = batch(commit, 2);
  await together.runner.start();
  expect(together.seen).toContain('drawing drawing queued');
  expect(together.seen).not.toContain('drawing drawing drawing');
});

test('stops what waits; what is drawn ends as its work does, and can be tried again', async () => {
  const { runner, statuses } = batch((_, signal) =>
    signal.aborted
      ? commit()
      : new Promise((_resolve, reject) => signal.addEventListener('abort', () => reject(signal.reason))),
  );
  const settled = runner.start();
  await Promise.resolve();
  await Promise.resolve();
  runner.stopAll();
  expect(statuses()).toEqual(['drawing', 'stopped', 'stopped']);
  expect((await settled).stopped).toBe(true);
  expect(statuses()).toEqual(['stopped', 'stopped', 'stopped']);
  void runner.retryFrame('b');
  expect(runner.snapshot()).toMatchObject({
    stopped: false,
    items: [{ status: 'stopped' }, { status: 'drawing' }, {}],
  });
});

test('a saved alternative is ready, also when everything was stopped meanwhile', async () => {
  const { runner, statuses } = batch(() => {
    runner.stopAll();
    return commit();
  });
  await runner.start();
  expect(statuses()).toEqual(['ready', 'stopped', 'stopped']);
});

test('one that fails says why and leaves the others alone', async () => {
  let fails = true;
  const { runner, statuses } = batch(({ frameId }) =>
    frameId === 'b' && fails ? Promise.reject(new Error('No room')) : commit(),
  );
  const { items } = await runner.start();
  expect(items[1]).toMatchObject({ status: 'failed', error: 'No room', attempt: 1 });
  expect(statuses()).toEqual(['ready', 'failed', 'ready']);
  fails = false;
  expect((await runner.retryFrame('b')).items[1]).toEqual({
    frameId: 'b',
    name: 'b',
    direction: 'Calm',
    status: 'ready',
    attempt: 2,
  });
  const before = runner.snapshot();
  await Promise.all([runner.retryFrame('b'), runner.retryFrame('x')]);
  expect(runner.snapshot()).toBe(before);
});

test('lays alternatives out side by side', () => {
  const specs = Array.from({ length: 5 }, () => ({ width: 200, height: 100 }));
  const places = (options: object) => computeSiblingFramePositions(specs, options).map(({ x, y }) => `${x},${y}`);
  expect(places({ startX: 1000 })).toEqual(['1000,0', '1228,0', '1456,0', '1000,136', '1228,136']);
  expect(places({ columns: 1 })).toEqual(['0,0', '0,136', '0,272', '0,408', '0,544']);
});
