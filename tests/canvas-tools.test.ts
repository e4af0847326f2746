import { setTimeout as wait } from 'node:timers/promises';
import type { CanvasDocument, CanvasFrame, LayerNode } from '@varnok/canvas-core/document/types';
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { type CodeWorkspace, openCodeWorkspace } from './support/code-workspace';
import { call, type ModelServer, type StreamOptions, say, startModelServer } from './support/model-server';
import { runningPrograms } from './support/running-programs';
import { startService, type TestService } from './support/service';

let service: TestService;
let model: ModelServer;
let code: CodeWorkspace;

beforeAll(async () => {
  service = await startService();
  model = await startModelServer({ memory: 200_000 });
  const env = { ...model.env, VARNOK_FONTS_URL: '', VARNOK_ICONS_URL: '' };
  code = await openCodeWorkspace(service, [], { env });
});
afterEach(() => {
  model.answers = [];
});
afterAll(async () => {
  await code.close();
  model.close();
  await service.close();
});

const section = (id: string, html: string) => ({ id, name: id, html });
const shop = section('Shop', '<button data-layer-name="Order" style="background: #b5533c">Order bread</button>');
const createFrame = call('canvas_create_frame', { canvas_name: 'Bakery', name: 'Form', width: 400, height: 500 });

/** The newest canvas of the project. */
const canvas = (): Promise<CanvasDocument> =>
  code.page.evaluate(async (folder) => {
    const { list, open } = window.varnokDesktop.canvas;
    const [newest] = await list(folder);
    if (!newest) throw new Error('There is no canvas');
    return await open(folder, newest.id);
  }, code.folder);
const frameOf = ({ pages }: CanvasDocument): CanvasFrame => pages[0]?.frames[0] ?? expect.fail('No frame');
const layersOf = (doc: CanvasDocument): readonly LayerNode[] => frameOf(doc).children;

const paint = async (layer: LayerNode | undefined, fill: string) => {
  const { id } = await canvas();
  await code.page.evaluate(
    ([folder, canvasId, layerId, color]) =>
      window.varnokDesktop.canvas.editLayers(folder, canvasId, [{ layerId, setStyle: { fill: color } }]),
    [code.folder, id, layer?.id ?? '', fill] as const,
  );
};

test('a screen appears while an agent writes it, and what the user changes meanwhile stays', async () => {
  const { page } = code;
  const note = section('Note', `<p>${'Warm by seven. '.repeat(40)}</p>`);
  let goOn = () => {};
  const until = new Promise<void>((resolve) => (goOn = resolve));
  const write = (sections: object[], options?: StreamOptions) =>
    call(
      'canvas_write_sections',
      ([frame]) => ({ canvas_id: frame.canvas_id, frame_id: frame.frame_id, sections }),
      options,
    );
  const others = [note, section('End', '<p>Bye</p>')];
  const pause = { before: '{"id":"End"', until };
  model.answers = [createFrame, write([shop]), write(others, { pause }), say('There it is.')];
  await code.say('Draw an order form');
  const stage = page.locator('.cv-stage');
  await stage.getByText('Order bread').waitFor();
  // Seen before its last section is written.
  await stage.getByText('Warm by seven.').first().waitFor();
  await page
    .getByText(/^Drawing/)
    .first()
    .waitFor();
  await paint(layersOf(await canvas())[0], '#00f');
  goOn();
  await page.getByText('There it is.').waitFor();
  const [order, ...written] = layersOf(await canvas());
  expect(order).toMatchObject({ name: 'Order', style: { fill: '#00f' } });
  expect(written.map(({ sectionId }) => sectionId)).toEqual(['Note', 'End']);
});

test('a stopped agent draws nothing more, and its last write can be taken back and brought again', async () => {
  const { page } = code;
  const { id: canvas_id, revision } = await canvas();
  const patch = { layer_id: layersOf(await canvas())[0]?.id, rename: 'Buy' };
  const late = section('Late', `<p>${'Too late. '.repeat(200)}</p>`);
  model.answers = [
    call('canvas_edit_layers', { canvas_id, patches: [patch] }),
    call('canvas_write_sections', { canvas_id, sections: [late] }, { pieceMs: 500 }),
  ];
  await code.say('Rename the button');
  await expect.poll(async () => (await canvas()).revision).toBe(revision + 1);
  await page.getByRole('button', { name: 'Stop', exact: true }).click();
  await page.getByRole('button', { name: 'Stop', exact: true }).waitFor({ state: 'hidden' });
  await wait(500);
  expect((await canvas()).revision).toBe(revision + 1);
  const name = async () => layersOf(await canvas())[0]?.name;
  const rail = page.locator('.cv-root');
  await rail.getByRole('button', { name: 'Undo' }).click();
  const notice = page.getByText('Took back an agent’s change. Redo brings it back.');
  await notice.waitFor();
  await expect.poll(name).toBe('Order');
  await rail.getByRole('button', { name: 'Redo' }).click();
  await expect.poll(name).toBe('Buy');
  await notice.waitFor({ state: 'hidden', timeout: 3000 });
});

test('the canvas outlives the program that runs agents, and a worktree draws on that of its project', async () => {
  const { page, folder } = code;
  const { id } = await canvas();
  const host = runningPrograms().find(
    ({ parent, command }) => parent === code.application.process.pid && command.includes('desktop-host'),
  );
  process.kill(host?.id ?? expect.fail('The Code host was not found'), 'SIGKILL');
  const isBack = (project: string) =>
    window.varnokDesktop.code.call('project.open', { directory: project }).then(
      () => true,
      () => false,
    );
  await expect.poll(() => page.evaluate(isBack, folder)).toBe(true);
  const directory = await page.evaluate(async (project) => {
    const draft = { session: null, files: [], skills: [] };
    const moved = await window.varnokDesktop.code.call('project.worktree', { directory: project, ...draft });
    return (moved as { directory: string }).directory;
  }, folder);
  expect(directory).not.toBe(folder);
  const listed: unknown[] = [];
  for (const place of [folder, directory]) {
    model.about(`Look ${place.length}`, [
      call('canvas_list', {}),
      (response, request) => {
        listed.push(request.results[0].canvases[0].id);
        return say('Seen.')(response, request);
      },
    ]);
    await page.evaluate(
      ([project, text]) => {
        const message = { session: null, id: `msg_${Date.now()}`, text, images: [], files: [], skills: [] };
        const choice = { kind: 'auto', profile: 'balanced' } as const;
        return window.varnokDesktop.code.call('session.send', { directory: project, choice, ...message });
      },
      [place, `Look ${place.length}`] as const,
    );
  }
  await expect.poll(() => listed).toEqual([id, id]);
});

test('what was changed right before quitting is there the next time', async () => {
  await paint(layersOf(await canvas())[0], '#0f0');
  code = await code.restart();
  expect(layersOf(await canvas())[0]).toMatchObject({ style: { fill: '#0f0' } });
});
