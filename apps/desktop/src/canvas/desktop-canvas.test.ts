import { testFolder } from '@varnok/common/test-folder';
import { beforeEach, expect, test, vi } from 'vitest';
import type { CanvasUpdateEvent } from '../shared/canvas-records';
import { createDesktopCanvas, type DesktopCanvas } from './desktop-canvas';

const project = '/project';
const worktree = '/worktrees/run-1';
const frame = { name: 'Screen', x: 0, y: 0, width: 400, height: 300 };
const text = { name: 'Title', kind: 'text', content: 'Hello' };

let canvas: DesktopCanvas;
let updates: CanvasUpdateEvent[];

beforeEach(async () => {
  vi.stubEnv('VARNOK_CODE_HOME', await testFolder());
  updates = [];
  canvas = createDesktopCanvas({
    repoRoot: project,
    key: (folder) => folder,
    projectOf: (folder) => (folder === worktree ? project : folder),
    onUpdated: (event) => void updates.push(event),
  });
  return async () => {
    await canvas.close();
    vi.unstubAllEnvs();
  };
});

test('the user’s commands change one canvas, and all of it can be taken back', async () => {
  const { id } = await canvas.create(project, 'Plan');
  const screen = await canvas.createFrame(project, id, frame, 0);
  const frameId = screen.frame.id;
  const title = await canvas.createLayer(project, id, { frameId, layer: text }, screen.revision);
  expect(title).toMatchObject({ frameId, revision: 2, canUndo: true, canRedo: false });
  const layerId = title.layer.id;
  const edited = await canvas.editLayers(project, id, [{ layerId, setText: 'Welcome' }], 2);
  expect(edited.changedIds).toEqual([layerId]);
  const { createdIds } = await canvas.duplicateLayers(project, id, [layerId], { x: 5 }, 3);
  expect((await canvas.groupLayers(project, id, [layerId, ...createdIds], '', 4)).group.name).toBe('Group');
  await expect(canvas.deleteLayers(project, id, [layerId], 1)).rejects.toMatchObject({ code: 'REVISION_CONFLICT' });
  expect(updates.map(({ revision }) => revision)).toEqual([1, 2, 3, 4, 5]);

  const same = await canvas.editLayers(project, id, [{ layerId, setText: 'Welcome' }], 5);
  expect([same.revision, updates.length]).toEqual([5, 5]);
  for (let step = 5; step > 0; step -= 1) expect(await canvas.undo(project, id)).toMatchObject({ changed: true });
  expect(await canvas.undo(project, id)).toMatchObject({ changed: false, canUndo: false, canRedo: true });
  expect(updates).toHaveLength(10);
});

test.each<[string, (id: string) => unknown]>([
  ['Invalid canvas clipboard', (id) => canvas.pasteLayers(project, id, [{ kind: 'frame', frame }, null], 0)],
  [
    'Invalid canvas clipboard',
    (id) => canvas.pasteLayers(project, id, [{ kind: 'layer', layer: { ...text, kind: 'frame', children: [{}] } }], 0),
  ],
  ['Invalid canvas layer', (id) => canvas.createLayer(project, id, { layer: { ...text, content: 7 } })],
  ['Invalid canvas frame', (id) => canvas.createFrame(project, id, { ...frame, width: 'wide' })],
  ['Invalid canvas change', (id) => canvas.editLayers(project, id, [{ layerId: 'x', setStyle: 'red' }])],
  ['Variant batch unavailable', (id) => canvas.controlVariants(project, id, 'b', 'stop')],
])('%s: the canvas stays as it was', async (message, command) => {
  const { id } = await canvas.create(project, 'Plan');
  await expect(Promise.resolve().then(() => command(id))).rejects.toThrow(message);
  expect((await canvas.openSession(project, id)).doc.revision).toBe(0);
});

test('a folder is attached once for each host, and a worktree with its project’s endpoint', async () => {
  const call = vi.fn<(method: string, params: Record<string, unknown>) => Promise<unknown>>(async () => null);
  call.mockRejectedValueOnce(new Error('gone'));
  const both = await Promise.allSettled([canvas.attachProject(project, call), canvas.attachProject(project, call)]);
  expect(both.map(({ status }) => status)).toEqual(['rejected', 'rejected']);
  for (const folder of [project, project, worktree]) await canvas.attachProject(folder, call);
  canvas.resetAttachments();
  await canvas.attachProject(project, call);
  const offers = call.mock.calls.map(([method, params]) => [method, params.directory]);
  expect(offers).toEqual([project, project, worktree, project].map((folder) => ['canvas.attach', folder]));
  expect(new Set(call.mock.calls.map(([, { url, token }]) => `${url} ${token}`)).size).toBe(1);
});
