import { writeFile } from 'node:fs/promises';
import { testFolder } from '@varnok/common/test-folder';
import { beforeEach, expect, test, vi } from 'vitest';
import type { CanvasSessionEngine } from '../engine/session-engine';
import { CanvasStore } from '../storage/canvas-store';
import { CanvasMcpServer } from './canvas-server';
import type { CanvasUpdateEvent } from './records';

const project = '/project';
const frame = { name: 'Screen', x: 0, y: 0, width: 400, height: 300 };

let store: CanvasStore;
let server: CanvasMcpServer;
let updates: CanvasUpdateEvent[];

beforeEach(async () => {
  store = new CanvasStore(await testFolder());
  updates = [];
  server = new CanvasMcpServer({ store, onUpdated: (event) => void updates.push(event) });
});

const open = () => server.getEngine(project, server.createCanvas(project, 'Plan').id);
/** The user names the canvas's only frame, and everybody is told. */
const rename = (engine: CanvasSessionEngine, name: string) => {
  const layerId = engine.snapshot().pages[0]?.frames[0]?.id ?? '';
  const { changedIds } = engine.editLayers([{ layerId, rename: name }], { actor: 'user' });
  return server.saveAndNotify(engine, { projectDir: project, changedIds });
};
const nameOnDisk = async (id: string) => (await store.load(project, id)).pages[0]?.frames[0]?.name;

test('a canvas has a file while it has content, and comes back by an undo', async () => {
  const engine = await open();
  const { id } = engine.snapshot();
  const change = { projectDir: project, changedIds: [] };
  expect(await store.list(project)).toEqual([]);
  const { data } = engine.createFrame(frame, { actor: 'user' });
  await server.saveAndNotify(engine, change);
  expect(await store.list(project)).toMatchObject([{ id, frameCount: 1 }]);
  engine.deleteLayers([data.frame.id], { actor: 'user' });
  await server.saveAndNotify(engine, change);
  expect(await store.list(project)).toEqual([]);
  engine.undo();
  await server.saveAndNotify(engine, change);
  expect(await store.list(project)).toMatchObject([{ id, revision: 3 }]);
});

test('reads that overlap share one engine; other ids are refused', async () => {
  const engine = await open();
  const { id } = engine.snapshot();
  engine.createFrame(frame, { actor: 'user' });
  await server.saveAndNotify(engine, { projectDir: project, changedIds: [] });
  const other = new CanvasMcpServer({ store });
  const [first, second] = await Promise.all([other.getEngine(project, id), other.getEngine(`${project}/`, id)]);
  expect(first).toBe(second);
  await expect(other.getEngine(project, '../x')).rejects.toThrow('Invalid canvas_id "../x".');
  await expect(other.getEngine(project, 'cnv_gone')).rejects.toMatchObject({
    code: 'NOT_FOUND',
    message: 'Canvas "cnv_gone" not found in this project.',
  });
  await writeFile(store.filePath(project, 'cnv_torn'), '{"schema": 1, "id');
  await expect(other.getEngine(project, 'cnv_torn')).rejects.toThrow('JSON');
});

test('changes are told in order, and those that wait share one save', async () => {
  const engine = await open();
  engine.createFrame(frame, { actor: 'user' });
  const save = vi.spyOn(store, 'save');
  await Promise.all(['One', 'Two', 'Three', 'Four'].map((name) => rename(engine, name)));
  expect(updates.map(({ doc }) => doc.pages[0]?.frames[0]?.name)).toEqual(['One', 'Two', 'Three', 'Four']);
  expect(await nameOnDisk(engine.snapshot().id)).toBe('Four');
  expect(save.mock.calls.length).toBeLessThan(3);
});

test('what can’t be saved is told all the same, and tried again: by itself, by the next request, at the end', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const engine = await open();
  const { id } = engine.snapshot();
  engine.createFrame(frame, { actor: 'user' });
  const save = vi.spyOn(store, 'save');
  const fail = async (name: string) => {
    save.mockRejectedValueOnce(new Error('ENOSPC'));
    await expect(rename(engine, name)).rejects.toThrow('The canvas could not be saved yet. Varnok keeps trying.');
    expect(updates.at(-1)?.doc.pages[0]?.frames[0]?.name).toBe(name);
  };
  await fail('By itself');
  await vi.advanceTimersByTimeAsync(2000);
  vi.useRealTimers();
  await expect.poll(() => nameOnDisk(id)).toBe('By itself');
  await fail('By a request');
  await server.saves.settled(engine);
  expect(await nameOnDisk(id)).toBe('By a request');
  await fail('At the end');
  await server.close();
  expect(await nameOnDisk(id)).toBe('At the end');
  const failing = fail('While it ends');
  await Promise.all([server.saves.close(), failing]);
  expect(await nameOnDisk(id)).toBe('While it ends');
});

test('a change of a canvas that the window doesn’t show is marked', async () => {
  const engine = await open();
  engine.createFrame(frame, { actor: 'user' });
  await rename(engine, 'First');
  server.announcements.setSelection(project, { canvasId: 'cnv_other', selectedIds: [] });
  await rename(engine, 'Second');
  expect(updates.map(({ background }) => background)).toEqual([false, true]);
});
