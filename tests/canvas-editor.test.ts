import type { CanvasDocument, CanvasFrame, LayerNode } from '@varnok/canvas-core/interface';
import type { Locator, Page } from 'playwright';
import { expect, test } from 'vitest';
import type { CodeWorkspace } from './support/code-workspace';
import { open, restart } from './support/test-workspace';

/** A new canvas beside the conversation, expanded, so that there is room to draw. */
async function openCanvas({ page }: CodeWorkspace) {
  await page.getByRole('button', { name: 'Side panel' }).click();
  await page.getByRole('button', { name: /^New canvas/ }).click();
  await page.getByRole('button', { name: 'Expand canvas' }).click();
  const stage = page.locator('.cv-stage');
  await stage.waitFor();
  return stage;
}

const saved = ({ page, folder }: CodeWorkspace): Promise<CanvasDocument> =>
  page.evaluate(async (directory) => {
    const { canvas } = window.varnokDesktop;
    const [listed] = await canvas.list(directory);
    return canvas.open(directory, listed?.id ?? '');
  }, folder);
const framesOf = async (code: CodeWorkspace): Promise<readonly CanvasFrame[]> =>
  (await saved(code)).pages.flatMap(({ frames }) => frames);
const namesIn = ({ children }: { children: readonly LayerNode[] }) => children.map(({ name }) => name);

async function drag(page: Page, from: [number, number], to: [number, number], keys: readonly string[] = []) {
  await page.mouse.move(...from);
  await page.mouse.down();
  for (const key of keys) await page.keyboard.down(key);
  await page.mouse.move(...to, { steps: 12 });
  await page.mouse.up();
  for (const key of keys) await page.keyboard.up(key);
}
async function middleOf(element: Locator): Promise<[number, number]> {
  const { x, y, width, height } = (await element.boundingBox()) ?? { x: 0, y: 0, width: 0, height: 0 };
  return [x + width / 2, y + height / 2];
}

test('one draws with keys and pointer, takes back, and finds everything after a restart', async () => {
  const code = await open();
  const { page } = code;
  const { x = 0, y = 0 } = (await (await openCanvas(code)).boundingBox()) ?? {};
  const at = (dx: number, dy: number): [number, number] => [x + dx, y + dy];

  await page.keyboard.press('f');
  await drag(page, at(100, 100), at(400, 420));
  await page.keyboard.press('r');
  await drag(page, at(130, 140), at(230, 200));
  await page.keyboard.press('t');
  await page.mouse.click(...at(130, 240));
  await page.keyboard.type('Menu');
  await page.keyboard.press('Enter');
  await page.locator('.cv-frame-wrap').getByText('Menu').dblclick();
  await page.keyboard.type('Our menu');
  await page.keyboard.press('Enter');
  await expect.poll(async () => (await framesOf(code)).map(namesIn)).toEqual([['Rectangle', 'Our menu']]);
  expect((await framesOf(code))[0]).toMatchObject({ width: 300, height: 320, children: [{}, { content: 'Our menu' }] });

  // Aligned with the text below it, though the hand was two pixels off.
  const shape = page.locator('[data-layer-name="Rectangle"]');
  await drag(page, await middleOf(shape), at(212, 172));
  await drag(page, await middleOf(shape), at(182, 310));
  const rectangle = async () => (await framesOf(code))[0]?.children[0]?.style;
  await expect.poll(async () => (await rectangle())?.x).toBe(30);

  await drag(page, await middleOf(shape), at(182, 380), ['Alt']);
  await page.locator('[data-layer-name="Rectangle copy"]').waitFor();
  await shape.click({ modifiers: ['Shift'] });
  await page.keyboard.press('Control+g');
  await expect.poll(async () => (await framesOf(code)).map(namesIn)).toEqual([['Group', 'Our menu']]);
  for (let steps = 0; steps < 12; steps += 1) await page.keyboard.press('Control+z');
  await expect.poll(async () => (await saved(code).catch(() => undefined))?.pages[0]?.frames.length ?? 0).toBe(0);
  for (let steps = 0; steps < 12; steps += 1) await page.keyboard.press('Control+Shift+z');
  await expect.poll(async () => (await framesOf(code)).map(namesIn)).toEqual([['Group', 'Our menu']]);

  // Everything is where it was left, though the tab is closed right after the last drag and under a text.
  const label = page.locator('.cv-frame-label');
  const [labelX, labelY] = await middleOf(label);
  await drag(page, [labelX, labelY], [labelX + 60, labelY + 40]);
  await page.keyboard.press('t');
  await page.mouse.click(...at(600, 200));
  await page.keyboard.type('Closed on Mondays');
  await page.keyboard.press('Control+w');
  await page.locator('.cv-stage').waitFor({ state: 'detached' });
  const again = await restart();
  await expect.poll(async () => (await framesOf(again)).map((frame) => [frame.x, frame.y])).toEqual([[80, 60]]);
  expect((await saved(again)).pages[0]?.layers).toMatchObject([{ content: 'Closed on Mondays' }]);
});

test('a layer goes into a row that somebody else has made, and out onto the page', async () => {
  const code = await open();
  const { page, folder } = code;
  await openCanvas(code);
  await page.evaluate(async (directory) => {
    const { canvas } = window.varnokDesktop;
    const id = document.querySelector<HTMLElement>('.cv-root')?.dataset.canvasId ?? '';
    const { frame, revision } = await canvas.createFrame(
      directory,
      id,
      { name: 'Row', x: 0, y: 0, width: 400, height: 300, background: '#ffffff' },
      0,
    );
    const dish = (name: string) => ({
      id: '',
      name,
      kind: 'shape' as const,
      shape: 'rect' as const,
      style: { width: '60px', height: '40px', fill: '#c8412b' },
    });
    const row = {
      id: '',
      name: 'Dishes',
      kind: 'frame' as const,
      layout: { display: 'flex', gap: '12px' },
      style: { width: '360px', height: '60px' },
      children: [dish('Soup'), dish('Salad')],
    };
    const made = await canvas.createLayer(directory, id, { frameId: frame.id, layer: row }, revision);
    const free = { ...dish('Cake'), style: { ...dish('Cake').style, position: 'absolute', x: 40, y: 200 } };
    await canvas.createLayer(directory, id, { frameId: frame.id, layer: free }, made.revision);
  }, folder);
  const layer = (name: string) => page.locator(`[data-layer-name="${name}"]`);
  await layer('Cake').waitFor();
  await page.keyboard.press('Shift+Digit1');

  const between = async (): Promise<[number, number]> => {
    const [left, right] = [await middleOf(layer('Soup')), await middleOf(layer('Salad'))];
    return [(left[0] + right[0]) / 2, left[1]];
  };
  await drag(page, await middleOf(layer('Cake')), await between());
  const row = async () => (await framesOf(code))[0]?.children[0] as Extract<LayerNode, { kind: 'frame' }>;
  await expect.poll(async () => namesIn(await row())).toEqual(['Soup', 'Cake', 'Salad']);

  // By the keyboard alone: along the row, then away.
  await page.keyboard.press('ArrowRight');
  await expect.poll(async () => namesIn(await row())).toEqual(['Soup', 'Salad', 'Cake']);
  const { x = 0, y = 0 } = (await page.locator('.cv-stage').boundingBox()) ?? {};
  await drag(page, await middleOf(layer('Cake')), [x + 60, y + 60]);
  await expect.poll(async () => (await saved(code)).pages[0]?.layers?.map(({ name }) => name)).toEqual(['Cake']);

  // What is locked can't be hurt.
  await page.keyboard.press('Control+Shift+l');
  await page.locator('[data-tree-id][data-locked]').waitFor();
  await page.keyboard.press('Delete');
  await page.keyboard.press('ArrowLeft');
  await drag(page, await middleOf(layer('Cake')), [x + 90, y + 90]);
  expect((await saved(code)).pages[0]?.layers).toMatchObject([{ name: 'Cake', locked: true }]);

  // Beside the conversation the keys are the canvas's too.
  await page.getByRole('button', { name: 'Show chat' }).click();
  await page.locator('.cv-stage').click({ position: { x: 8, y: 8 } });
  await page.keyboard.press('Control+a');
  await expect.poll(() => page.locator('[data-selected-id]').count()).toBe(1);
});
