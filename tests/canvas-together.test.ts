import { afterAll, beforeAll, expect, test } from 'vitest';
import { type CodeWorkspace, openCodeWorkspace } from './support/code-workspace';
import { call, type ModelServer, type Result, say, startModelServer } from './support/model-server';
import { startService, type TestService } from './support/service';

let service: TestService;
let model: ModelServer;
let workspace: CodeWorkspace;

beforeAll(async () => {
  service = await startService();
  model = await startModelServer();
  workspace = await openCodeWorkspace(service, [], { env: model.env });
});
afterAll(async () => {
  await workspace?.close();
  model?.close();
  await service?.close();
});

const section = (id: string, text: string) => ({
  id,
  html: `<p>${text}</p>`,
  css: 'p { margin: 12px; font-size: 20px }',
});
const madeFrames = (results: Result[]) => results.filter((result) => result?.frame_id);

test('a design is watched while it is drawn, and what the user changes meanwhile stays', async () => {
  const { page, folder, say: ask, composer } = workspace;
  let goOn: () => void = () => undefined;
  const until = new Promise<void>((resolve) => {
    goOn = resolve;
  });
  const frame = { width: 300, height: 500 };
  model.answers.push(
    call('canvas_context', {}),
    call('canvas_create_frame', { canvas_name: 'Orders', name: 'Order form', ...frame }),
    call('canvas_create_frame', (results) => ({
      canvas_id: madeFrames(results)[0].canvas_id,
      name: 'Ready to serve',
      ...frame,
    })),
    call(
      'canvas_write_sections',
      (results) => {
        const [{ canvas_id, frame_id }] = madeFrames(results);
        return { canvas_id, frame_id, sections: [section('head', 'Table 12'), section('total', 'In all')] };
      },
      { pause: { before: '{"id":"total"', until } },
    ),
    say('The form is ready.'),
  );
  await ask('Draw an order form on a canvas');

  // The model pauses, and what it has finished is seen nevertheless.
  await page.getByText('Drawing 1 section').waitFor();
  await page.getByRole('button', { name: 'Expand canvas' }).click();
  const drawn = page.locator('.cv-frame-wrap').first();
  await drawn.getByText('Table 12').waitFor();
  await drawn.locator('.cv-artboard').click();
  expect(await page.locator('[data-selected-id]').count()).toBe(0);

  await page.getByRole('region', { name: 'Orders' }).getByText('Ready to serve').click();
  await page.locator('[data-selected-id]').waitFor();
  for (let step = 0; step < 3; step += 1) await page.keyboard.press('Shift+ArrowDown');
  goOn();
  await page.getByText('The form is ready.').waitFor({ state: 'attached' });
  await page.getByText('Drawing 1 section').waitFor({ state: 'detached' });

  const { frames } = await page.evaluate(async (directory) => {
    const { canvas } = window.varnokDesktop;
    const [listed] = await canvas.list(directory);
    const doc = await canvas.open(directory, listed?.id ?? '');
    return { frames: doc.pages.flatMap((shown) => shown.frames) };
  }, folder);
  expect(frames).toMatchObject([
    { name: 'Order form', children: [{ sectionId: 'head' }, { sectionId: 'total' }] },
    { name: 'Ready to serve', y: 30 },
  ]);

  // The next message is about this canvas without a word on it.
  model.answers.push(say('It is.'));
  await composer.click();
  await page.keyboard.type('Is it done?');
  await page.keyboard.press('Enter');
  await page.getByText('It is.').waitFor({ state: 'attached' });
  expect(model.requests.at(-1)?.body).toContain('varnok://canvas/cnv_');
});
