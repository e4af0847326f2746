import { expect, test } from 'vitest';
import type { CanvasDocument } from '../document/types';
import { CanvasSessionEngine } from '../engine/session-engine';
import type { CanvasRuntime } from '../render/render-records';
import { box, documentWith, frame, text } from '../testing/documents';
import { AgentVariants, type CommitWrite } from './variant-batches';
import type { VariantBatchState } from './variant-runner';

/** Compiles "a|b" to one root for each part, with that text; "!" fails. */
const compileSections: CanvasRuntime['compileSections'] = async ({ sections }) => {
  const html = sections[0]?.html ?? '';
  if (html === '!') throw new Error('The page crashed');
  const layers = html
    .split('|')
    .map((words, at) => box(`same${at}`, [text('inner', { content: words })], { name: 'div', tag: 'div' }));
  return {
    sections: sections.map(({ id }) => ({ id, layers, warnings: ['Subset.'] })),
    sourceStyles: { inner: { opacity: '0.5' } },
    renderWarnings: ['Font.'],
  };
};

const design = (name: string, html = name) => ({ name, direction: `${name} idea`, html });
const items = ['Calm', 'Loud', 'Warm', 'Cold'].map((name) => design(name));

function canvas(doc: CanvasDocument = documentWith([])) {
  const engine = new CanvasSessionEngine(doc);
  const events: VariantBatchState[] = [];
  const commits: Parameters<CommitWrite>[] = [];
  let onCommit: () => void = () => {};
  const measureRoots = () => Promise.resolve({});
  const variants = new AgentVariants(engine, '/project', { compileSections, measureRoots }, (event) =>
    events.push(event),
  );
  const commit: CommitWrite = (...write) => {
    commits.push(write);
    onCommit();
    return Promise.resolve({ saved: true });
  };
  const ask = (args: object, signal?: AbortSignal) =>
    variants.execute(
      { request_id: 'r', base_revision: engine.revision, width: 320, height: 200, items, ...args },
      'trn_1',
      commit,
      'agent',
      signal,
    );
  return { engine, variants, events, commits, ask, during: (act: () => void) => void (onCommit = act) };
}
const statusesOf = ({ items: rows }: { readonly items: readonly { readonly status: string }[] }) =>
  rows.map(({ status }) => status);

test('draws four alternatives side by side, each as a write of its own', async () => {
  const { engine, events, commits, ask } = canvas();
  const report = await ask({});
  expect(report).toMatchObject({ complete: true, destination: 'page', revision: 4 });
  expect(report.items[0]).toMatchObject({ name: 'Calm', status: 'ready', attempt: 1, result: { saved: true } });
  const layers = engine.snapshot().pages[0]?.layers ?? [];
  expect(layers.map(({ name, style, variant }) => [name, style?.x, style?.y, style?.width, variant?.index])).toEqual([
    ['Calm', 0, 0, '320px', 0],
    ['Loud', 348, 0, '320px', 1],
    ['Warm', 0, 236, '320px', 2],
    ['Cold', 348, 236, '320px', 3],
  ]);
  expect(layers.map(({ id }) => id)).toEqual(report.items.map(({ target_id }) => target_id));
  expect(events[0]?.items.every(({ status }) => status === 'queued')).toBe(true);
  const [, , source = {}, warnings] = commits[1] ?? [];
  const inner = layers[1]?.kind === 'frame' ? layers[1].children[0]?.id : '';
  expect(source).toEqual({ [inner ?? '']: { opacity: '0.5' } });
  expect(warnings).toEqual(['Font.', 'Subset.']);
});

test('answers a repeated request without drawing again, and says what was deleted since', async () => {
  const { engine, ask, commits } = canvas();
  const args = { base_revision: 0 };
  const { items: drawn } = await ask(args);
  engine.deleteLayers([drawn[1]?.target_id ?? ''], { actor: 'user' });
  const again = await ask(args);
  expect(statusesOf(again)).toEqual(['ready', 'removed', 'ready', 'ready']);
  expect(again.complete).toBe(false);
  expect(commits).toHaveLength(4);
  await expect(ask({ ...args, width: 300 })).rejects.toThrow('Use a different request_id for a new batch.');
});

test.each([
  ['several roots', design('Loud', 'a|b'), 'Use one editable HTML root for this alternative.'],
  ['a missing fact', design('Loud', 'Only 8 €'), 'Missing shared text: 9 €'],
  ['a renderer that fails', design('Loud', '!'), 'The page crashed'],
])('with %s one alternative fails, and a corrected one takes its place', async (_, wrong, error) => {
  const { engine, variants, ask } = canvas();
  const fine = design('Calm', 'Now 9€');
  const report = await ask({ items: [fine, wrong, { ...fine, name: 'Warm' }], shared_text: ['9 €'] });
  expect(statusesOf(report)).toEqual(['ready', 'failed', 'ready']);
  const { target_id } = report.items[1] ?? {};
  const { batch_id } = report;
  expect(variants.pending()).toEqual([{ batch_id, target_id, name: 'Loud', status: 'failed', error }]);
  const retry = (name: string) => ask({ batch_id, target_id, replacement: design(name, 'for 9 €') });
  await expect(retry('Other')).rejects.toThrow('Keep the original alternative name and direction.');
  expect(await retry('Loud')).toMatchObject({ complete: true, items: [{}, { attempt: 2, status: 'ready' }, {}] });
  expect(engine.snapshot().pages[0]?.layers?.[2]?.style).toMatchObject({ x: 348, y: 0 });
  expect(variants.pending()).toEqual([]);
});

test('stopped alternatives keep their places, and can be drawn after the call that asked for them was cancelled', async () => {
  const { engine, variants, ask, during } = canvas();
  const call = new AbortController();
  during(() => {
    call.abort();
    during(() => {});
  });
  const first = await ask({}, call.signal);
  expect(statusesOf(first)).toEqual(['ready', 'failed', 'failed', 'failed']);
  const second = await ask({ request_id: 's', items: items.slice(0, 1) });
  expect(engine.snapshot().pages[0]?.layers?.[1]?.style).toMatchObject({ x: 668 + 32 });
  expect(second.complete).toBe(true);
  const retried = await variants.retry(first.batch_id, first.items[2]?.target_id);
  expect(statusesOf(retried)).toEqual(['ready', 'failed', 'ready', 'failed']);

  during(() => variants.stop(first.batch_id));
  await variants.retry(first.batch_id, first.items[1]?.target_id);
  expect(statusesOf(variants.snapshot() ?? { items: [] })).toEqual(['ready', 'ready', 'ready', 'failed']);
});

test('only one batch runs at a time', async () => {
  const { ask, during } = canvas();
  const refused: Promise<unknown>[] = [];
  const args = { base_revision: 0 };
  during(() =>
    refused.push(
      ask({ request_id: 'other' }).catch((error: unknown) => error),
      ask(args),
    ),
  );
  await ask(args);
  const [error, report] = await Promise.all(refused);
  expect(error).toMatchObject({ message: 'Wait for the running batch to settle.' });
  expect(report).toMatchObject({ complete: false, items: [{ status: 'drawing' }, {}, {}, {}] });
});

test('frames are the targets themselves', async () => {
  const { engine, ask } = canvas();
  const { items: rows } = await ask({ destination: 'frames', items: items.slice(0, 1) });
  expect(engine.snapshot().pages[0]?.frames).toMatchObject([
    {
      id: rows[0]?.target_id,
      name: 'Calm',
      direction: 'Calm idea',
      width: 320,
      variant: { index: 0 },
      children: [{ name: 'Calm' }],
    },
  ]);
});

test.each([
  [200, 260],
  [720, 840],
])('rows of frames %i high leave room for the names between them', async (height, next) => {
  const { engine, ask } = canvas();
  await ask({ destination: 'frames', height });
  expect(engine.snapshot().pages[0]?.frames.map(({ y }) => y)).toEqual([0, 0, next, next]);
});

test.each([
  [
    'locked',
    (engine: CanvasSessionEngine) => engine.editLayers([{ layerId: 'board', locked: true }], { actor: 'user' }),
  ],
  [
    'made smaller',
    (engine: CanvasSessionEngine) =>
      engine.editLayers([{ layerId: 'board', resize: { width: 500 } }], { actor: 'user' }),
  ],
  ['deleted', (engine: CanvasSessionEngine) => engine.deleteLayers(['board'], { actor: 'user' })],
])('a board that is %s meanwhile takes no more alternatives', async (_, change) => {
  const { engine, ask, during } = canvas(documentWith([frame('board', [], { width: 700, height: 500 })]));
  during(() => void change(engine));
  const { items: rows } = await ask({ destination: 'board', frame_id: 'board', items: items.slice(0, 2) });
  expect(rows[1]).toMatchObject({
    status: 'failed',
    error: 'Destination changed. Inspect the canvas before retrying.',
  });
});

test.each([
  [{ base_revision: 9 }, 'name its revision as base_revision'],
  [{ destination: 'wall' }, 'Unknown variant destination.'],
  [{ frame_id: 'board' }, 'Use destination board with frame_id.'],
  [{ destination: 'board', frame_id: 'gone' }, 'Select an editable board.'],
  [{ destination: 'board', frame_id: 'board' }, 'Alternatives do not fit this board.'],
  [{ destination: 'board', frame_id: 'board', concurrency: 2 }, 'Use sequential writes on a shared board.'],
  [{ page_id: 'pg_9' }, 'Page not found.'],
  [{ width: 0 }, 'width must be positive.'],
  [{ items: [] }, 'Provide the requested alternatives in items.'],
  [{ items: [{ name: ' · ' }] }, 'name is required.'],
  [{ shared_text: [''] }, 'shared_text is required.'],
  [{ columns: 1.5 }, 'columns must be an integer.'],
  [{ batch_id: 'op_1' }, 'Batch is no longer active. Read canvas_context.'],
])('refuses %j and stays ready', async (args, message) => {
  const { engine, variants, ask } = canvas(documentWith([frame('board')]));
  await expect(ask(args)).rejects.toThrow(message);
  expect([engine.revision, variants.busy, variants.snapshot()]).toEqual([0, false, undefined]);
});
