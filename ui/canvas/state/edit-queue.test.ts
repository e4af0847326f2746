import { CanvasSessionEngine } from '@varnok/canvas-core/interface';
import { documentWith, frame, text } from '@varnok/canvas-core/testing/documents';
import { expect, test } from 'vitest';
import { OptimisticEditQueue, type UserWrite } from './edit-queue';

/** A shell whose answers a test can hold back or replace. */
function startQueue() {
  const shell = new CanvasSessionEngine(documentWith([frame('f', [text('a'), text('b')])]));
  const notices: string[] = [];
  const bases: number[] = [];
  let fail: (() => unknown) | undefined;
  const shown = { doc: shell.snapshot(), count: 0 };
  const queue = new OptimisticEditQueue({
    onDocChange: (doc) => Object.assign(shown, { doc, count: shown.count + 1 }),
    onNotice: (notice) => notices.push(notice),
    fetchLatest: async () => structuredClone(shell.snapshot()),
  });
  queue.syncConfirmed(structuredClone(shell.snapshot()));
  const write = (layerId: string, setText: string): UserWrite => ({
    apply: (engine) => engine.editLayers([{ layerId, setText }], { actor: 'user' }),
    commit: async (baseRevision) => {
      bases.push(baseRevision);
      const error = fail?.();
      if (error) throw error;
      shell.editLayers([{ layerId, setText }], { actor: 'user', baseRevision });
      return { doc: structuredClone(shell.snapshot()) };
    },
  });
  const words = (doc = shown.doc) =>
    doc.pages[0]?.frames[0]?.children.map((layer) => (layer.kind === 'text' ? layer.content : ''));
  return { shell, queue, notices, bases, shown, write, words, failWith: (next: typeof fail) => (fail = next) };
}

test('edits show at once and are sent one after the other, each with the revision before it', async () => {
  const { shell, queue, bases, write, words, notices } = startQueue();
  queue.enqueue(write('a', 'A'));
  queue.enqueue(write('b', 'B'));
  expect(words()).toEqual(['A', 'B']);
  expect(bases).toEqual([0]);
  await queue.whenIdle();
  expect([bases, words(shell.snapshot()), notices]).toEqual([[0, 1], ['A', 'B'], []]);
});

test('of edits that wait and set the same values only the last is sent', async () => {
  const { shell, queue, bases, write, words } = startQueue();
  for (const word of ['1', '2', '3']) queue.enqueue({ ...write('a', word), sets: 'a' });
  queue.enqueue(write('b', 'B'));
  for (const word of ['4', '5']) queue.enqueue({ ...write('a', word), sets: 'a' });
  await queue.whenIdle();
  expect([words(shell.snapshot()), bases]).toEqual([
    ['5', 'B'],
    [0, 1, 2, 3],
  ]);
});

test('somebody else wrote first: the edit is made again on the newer document', async () => {
  const { shell, queue, bases, write, words, notices } = startQueue();
  shell.editLayers([{ layerId: 'b', setText: 'agent' }], { actor: 'agent' });
  queue.enqueue(write('a', 'A'));
  await queue.whenIdle();
  expect([words(), words(shell.snapshot()), bases, notices]).toEqual([['A', 'agent'], ['A', 'agent'], [0, 1], []]);
});

test('a refused edit is taken back with its reason, and the next one is tried', async () => {
  const { shell, queue, write, words, notices, failWith } = startQueue();
  const answers = [new Error('Invalid canvas change'), undefined];
  failWith(() => answers.shift());
  queue.enqueue(write('a', 'A'));
  queue.enqueue(write('b', 'B'));
  await queue.whenIdle();
  expect([words(), notices]).toEqual([['a', 'B'], ['Change reverted: could not save edit to the canvas.']]);

  shell.deleteLayers(['a'], { actor: 'agent' });
  queue.enqueue(write('a', 'late'));
  await queue.whenIdle();
  expect([words(), notices[1]]).toEqual([['B'], 'Change reverted: target layer was removed.']);
});

test('an edit that the shell holds but could not save yet stays, and its own words are shown', async () => {
  const { shell, queue, write, words, notices, failWith } = startQueue();
  failWith(() => {
    shell.editLayers([{ layerId: 'a', setText: 'A' }], { actor: 'user' });
    return new Error("Error invoking remote method 'canvas:editLayers': Error: The canvas could not be saved yet.");
  });
  queue.enqueue(write('a', 'A'));
  await queue.whenIdle();
  expect([words(), notices]).toEqual([['A', 'b'], ['The canvas could not be saved yet.']]);
});

test('a closed view says nothing more, but what was drawn is saved', async () => {
  const { shell, queue, write, words, shown } = startQueue();
  queue.enqueue(write('a', 'A'));
  queue.enqueue(write('b', 'B'));
  const { count } = shown;
  queue.dispose();
  await queue.whenIdle();
  expect([words(shell.snapshot()), shown.count]).toEqual([['A', 'B'], count]);
});

test('only what has changed gets new records', async () => {
  const { queue, write, shown } = startQueue();
  const [, before] = shown.doc.pages[0]?.frames[0]?.children ?? [];
  queue.enqueue(write('a', 'A'));
  const [changed, same] = shown.doc.pages[0]?.frames[0]?.children ?? [];
  await queue.whenIdle();
  const now = shown.doc.pages[0]?.frames[0]?.children;
  expect([now?.[0] === changed, now?.[1] === same, same?.id]).toEqual([true, true, before?.id]);
});
