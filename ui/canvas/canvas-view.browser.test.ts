import { shape, text } from '@varnok/canvas-core/testing/documents';
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { boxOnStage, dragLayer, drawnLayer, pointer, stage } from './testing/pointer';
import { showCanvas } from './testing/show-canvas';

const row = (name: string) => page.getByRole('treeitem', { name, exact: true });
test('one goes on drawing while the shell is silent, and all of it arrives', async () => {
  const { shell } = await showCanvas([]);
  let answer: () => void = () => undefined;
  shell.busy = new Promise((resolve) => {
    answer = resolve;
  });
  stage().focus();
  await userEvent.keyboard('f');
  pointer('down', 20, 20);
  pointer('move', 120, 100);
  pointer('up', 120, 100);
  await expect.element(row('Frame 2')).toBeVisible();
  await userEvent.keyboard('{ArrowRight}{Control>}{Shift>}h{/Shift}{/Control}');
  await expect.element(row('Frame 2').getByRole('button', { name: 'Show' })).toBeVisible();
  expect(shell.engine.snapshot().pages[0]?.frames).toHaveLength(1);
  answer();
  await vi.waitFor(() => expect(shell.engine.snapshot().pages[0]?.frames[1]).toMatchObject({ visible: false }));
});

test('a layer that an agent deletes under the pointer is gone, and the next drag works', async () => {
  const style = { position: 'absolute', width: '80px', height: '80px', fill: '#c8412b' };
  const { shell, layer } = await showCanvas([
    shape('a', { style: { ...style, x: 20, y: 20 } }),
    shape('b', { style: { ...style, x: 20, y: 160 } }),
  ]);
  dragLayer('a', 30, 0, {}, true);
  shell.agent((engine, meta) => engine.deleteLayers(['a'], meta));
  pointer('move', 40, 40);
  pointer('up', 40, 40);
  await expect.element(row('a')).not.toBeInTheDocument();

  dragLayer('b', 60, 0);
  await vi.waitFor(() => expect(layer('b')?.style?.x).toBeGreaterThan(40));
});

test('redo says when an agent has made it impossible', async () => {
  const { shell } = await showCanvas([text('a'), text('b')]);
  for (const id of ['a', 'b']) shell.agent((engine, meta) => engine.editLayers([{ layerId: id, rename: 'New' }], meta));
  const redo = page.getByRole('button', { name: 'Redo' });
  for (let step = 0; step < 2; step += 1) await page.getByRole('button', { name: 'Undo' }).click();
  await expect.element(row('a')).toBeVisible();
  shell.agent((engine, meta) => engine.deleteLayers(['a'], meta));
  await expect.element(row('a')).not.toBeInTheDocument();
  await redo.click();
  await expect.element(page.getByText('Can’t redo: an agent has changed it since.')).toBeVisible();
  await redo.click();
  await expect.element(row('New')).toBeVisible();
  await expect.element(redo).toBeDisabled();
});

test('designs are hidden with what is around them', async () => {
  await showCanvas([text('Soup')], [text('Salad')]);
  (stage().closest('.cv-root') as HTMLElement).style.visibility = 'hidden';
  for (const id of ['Soup', 'Salad']) expect(getComputedStyle(drawnLayer(id)).visibility).toBe('hidden');
});

test('what somebody asked to see is selected and in the middle of the first view', async () => {
  const style = { x: 4000, y: 3000, width: '80px', height: '80px', fill: '#c8412b' };
  await showCanvas([text('Soup')], [shape('far', { style })], ['far']);
  await expect.element(row('far')).toHaveAttribute('aria-selected', 'true');
  await new Promise(requestAnimationFrame);
  const { x, y, width, height } = boxOnStage(drawnLayer('far'));
  const { clientWidth, clientHeight } = stage();
  expect([width, Math.round(x + width / 2), Math.round(y + height / 2)]).toEqual([
    120,
    Math.round(clientWidth / 2),
    Math.round(clientHeight / 2),
  ]);
});

test('what an agent adds comes into the view of whoever watches, and takes nobody away from their place', async () => {
  const { shell } = await showCanvas([text('Soup')]);
  const zoom = () => page.getByRole('button', { name: 'Fit canvas' }).element().textContent;
  const add = async (x: number) => {
    shell.agent((engine, meta) => engine.createFrame({ name: `at ${x}`, x, y: 0, width: 300, height: 400 }, meta));
    await expect.element(row(`at ${x}`)).toBeVisible();
    for (let frames = 0; frames < 2; frames += 1) await new Promise(requestAnimationFrame);
  };
  const first = zoom();
  await add(2000);
  const all = zoom();
  expect(all).not.toBe(first);
  await row('Soup').click();
  await add(4000);
  expect(zoom(), 'with a layer selected').toBe(all);
  await userEvent.keyboard('{Escape}{Escape}');
  await add(6000);
  expect(zoom(), 'watching again').not.toBe(all);
  const { left, top } = stage().getBoundingClientRect();
  const turn = { clientX: left + 90, clientY: top + 90, deltaY: -300, ctrlKey: true, bubbles: true, cancelable: true };
  stage().dispatchEvent(new WheelEvent('wheel', turn));
  const near = zoom();
  await add(8000);
  expect(zoom(), 'zoomed in').toBe(near);
});
