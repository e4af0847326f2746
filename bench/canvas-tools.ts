import { mkdtemp, rm } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { CanvasDocument, LayerNode } from '@varnok/canvas-core/document/types';
import { CanvasMcpServer } from '@varnok/canvas-core/mcp/canvas-server';
import type { CanvasRuntime } from '@varnok/canvas-core/render/render-records';
import { removeCodeHost, startCodeHost } from '../tests/support/code-host';
import { call, type ModelRequest, say, startModelServer } from '../tests/support/model-server';
import { median, medianRatio } from './measure';

interface CanvasToolFigures {
  /** Characters that the canvas adds to a request, before and after one came up. */
  idle: number;
  inUse: number;
  /** The most pictures in one request of a turn that takes forty. */
  pictures: number;
  /** How many times longer the tree of a screen takes than a bare request with the same bytes. */
  tree: number;
  /** How many times longer the context takes among forty canvases than with one. */
  context: number;
  /** How many times longer a user's edit takes than one save, while five agents write without pause. */
  edit: number;
}

const runtime: CanvasRuntime = {
  compileSections: async () => ({ sections: [], sourceStyles: {}, renderWarnings: [] }),
  measureRoots: async () => ({}),
  auditFrame: async () => [],
  captureFrame: async () => ({ pngBase64: 'iVBORw0KGgo=', width: 1, height: 1, scale: 1, warnings: [] }),
  unknownCss: async () => [],
  prepare() {},
  close: async () => {},
};

export async function measureCanvasTools(): Promise<CanvasToolFigures> {
  const home = await mkdtemp(join(tmpdir(), 'varnok-bench-'));
  const server = new CanvasMcpServer({ codeHome: home, runtime, repoRoot: home });
  try {
    return {
      ...(await measureRequests(server, home)),
      tree: await measureTree(server, home),
      context: await measureContext(server, home),
      edit: await measureEdits(server, home),
    };
  } finally {
    await server.close();
    await rm(home, { recursive: true, force: true });
  }
}

async function measureRequests(server: CanvasMcpServer, folder: string) {
  const model = await startModelServer({ memory: 200_000 });
  const host = await startCodeHost({ env: model.env });
  const { id } = await canvasWith(server, folder, 3);
  const talk = async (text: string) => {
    const from = model.requests.length;
    await host.rest(await host.send(folder, text));
    return model.requests.slice(from);
  };
  const length = (request: ModelRequest | undefined) => request?.body.length ?? 0;
  try {
    model.answers = [say('Hi.')];
    const [without] = await talk('Hello');
    await host.call('canvas.attach', { directory: folder, ...(await server.registerProject(folder)) });
    model.answers = [say('Hi.')];
    const [idle] = await talk('Hello');
    const captures = Array.from({ length: 40 }, (_, at) =>
      call('canvas_capture', { canvas_id: id, scale: 1 + at / 40 }),
    );
    model.answers = [...captures, say('Seen.')];
    const named = `varnok://canvas/${id}`;
    const requests = await talk(named);
    return {
      idle: length(idle) - length(without),
      inUse: length(requests[0]) - length(without) - named.length,
      pictures: Math.max(...requests.map(({ body }) => body.split('"image_url":{').length - 1)),
    };
  } finally {
    await removeCodeHost(host);
    model.close();
  }
}

async function measureTree(server: CanvasMcpServer, folder: string): Promise<number> {
  const { id } = await canvasWith(server, folder, 150);
  const { url, token } = await server.registerProject(folder);
  const params = { name: 'canvas_get_tree', arguments: { canvas_id: id } };
  const request = {
    method: 'POST',
    headers: { authorization: `Bearer ${token}` },
    body: JSON.stringify({ jsonrpc: '2.0', id: 1, method: 'tools/call', params }),
  };
  const answer = await (await fetch(url, request)).text();
  const bare = createServer((incoming, response) => {
    incoming.resume().on('end', () => response.end(answer));
  });
  await new Promise<void>((listening) => bare.listen(0, '127.0.0.1', listening));
  const { port } = bare.address() as AddressInfo;
  const [tree, same] = await inTurns(200, [
    () => fetch(url, request).then((response) => response.text()),
    () => fetch(`http://127.0.0.1:${port}`, request).then((response) => response.text()),
  ]);
  bare.closeAllConnections();
  bare.close();
  return medianRatio(tree ?? [], same ?? []);
}

async function measureContext(server: CanvasMcpServer, home: string): Promise<number> {
  const [few, many] = [join(home, 'one'), join(home, 'forty')];
  await canvasWith(server, few, 1000);
  for (let count = 0; count < 40; count += 1) await canvasWith(server, many, 1000);
  const ask = (folder: string) => () => server.callTool(folder, { name: 'canvas_context', args: {} });
  const [one, forty] = await inTurns(50, [ask(few), ask(many)]);
  return medianRatio(forty ?? [], one ?? []);
}

async function measureEdits(server: CanvasMcpServer, folder: string): Promise<number> {
  const { id, pages } = await canvasWith(server, folder, 4000);
  const engine = await server.getEngine(folder, id);
  const [frame] = pages[0]?.frames ?? [];
  const saves = await timesOf(15, () => server.store.save(folder, engine.snapshot()));
  let isOver = false;
  const agents = Array.from({ length: 5 }, async (_, agent) => {
    const layer_id = frame?.children[agent]?.id;
    const ask = (name: string, args: object) =>
      server.callTool(folder, { name, args: { canvas_id: id, ...args }, agentId: `ses_${agent}` });
    for (let round = 0; !isOver; round += 1) {
      const { isError } = await ask('canvas_edit_layers', { patches: [{ layer_id, set_text: `Round ${round}` }] });
      // Too much has happened since it looked.
      if (isError) await ask('canvas_get_tree', { layer_ids: [layer_id] });
    }
  });
  const edits = await timesOf(25, async () => {
    const { changedIds } = engine.editLayers([{ layerId: frame?.id ?? '', move: { x: Math.random() } }], {
      actor: 'user',
    });
    await server.saveAndNotify(engine, { projectDir: folder, changedIds });
  });
  isOver = true;
  await Promise.all(agents);
  return median(edits) / median(saves);
}

/** A saved canvas with a screen of so many texts. */
async function canvasWith(server: CanvasMcpServer, projectDir: string, texts: number): Promise<CanvasDocument> {
  const engine = server.canvases.create(projectDir, 'Bench');
  const children = Array.from(
    { length: texts },
    (_, at): LayerNode => ({
      id: '',
      name: `Text ${at}`,
      kind: 'text',
      content: 'Some words to read',
      style: { width: '100%', fill: 'var(--cv-color-surface)' },
      typography: { fontFamily: 'Manrope', fontSize: 14, color: '#111' },
    }),
  );
  engine.createFrame({ name: 'Screen', x: 0, y: 0, width: 1440, height: 900, children }, { actor: 'user' });
  return await server.saveAndNotify(engine, { projectDir, changedIds: [] });
}

async function timesOf(rounds: number, work: () => Promise<unknown>): Promise<number[]> {
  const [times = []] = await inTurns(rounds, [work]);
  return times;
}

async function inTurns(rounds: number, works: readonly (() => Promise<unknown>)[]): Promise<number[][]> {
  const times = works.map((): number[] => []);
  // The first rounds only warm up.
  for (let round = -3; round < rounds; round += 1) {
    for (const [at, work] of works.entries()) {
      const started = performance.now();
      await work();
      if (round >= 0) times[at]?.push(performance.now() - started);
    }
  }
  return times;
}
