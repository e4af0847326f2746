import type { CreateGraph } from '@varnok/desktop/shared/service-records';
import { afterEach, expect, test, vi } from 'vitest';
import { loadSession } from '../session/open-session';
import { startStudio } from '../start-studio';
import { deleteNode } from './node-actions';
import { undoLast } from './undo';

afterEach(() => void vi.unstubAllGlobals());

test('what is undone while another canvas opens doesn’t bring the one before back', async () => {
  const graph: CreateGraph = { nodes: [{ id: 'n', x: 0, y: 0, kind: 'image' }], edges: [] };
  /** Requests that begin so wait until it completes. */
  const held = new Map<string, Promise<void>>();
  const hold = (start: string) => {
    let go = () => {};
    held.set(start, new Promise((resolve) => (go = resolve)));
    return go;
  };
  vi.stubGlobal('fetch', async (address: string, { method = 'GET' }: RequestInit = {}) => {
    const request = `${method} ${address}`;
    await held.get(request);
    const id = address.split('/create/')[1];
    if (id) return Response.json({ id, title: id, revision: 1, graph, runs: [] });
    return Response.json({ sessions: [{ id: 'one', title: 'one' }], image: true, video: true });
  });
  const { studio, end } = startStudio('ada');
  const opened = () => (studio.store.getState().isLoading ? undefined : studio.store.getState().session?.id);
  await expect.poll(opened).toBe('one');
  await deleteNode(studio, 'n');

  const open = hold('GET /api/chat/create/two');
  const save = hold('PATCH /api/chat/create/one');
  const opening = loadSession(studio, 'two');
  await expect.poll(() => studio.work.busy).toBe(true);
  void undoLast(studio);
  open();
  await opening;
  save();
  await studio.work.saves;
  expect(opened()).toBe('two');
  end();
});
