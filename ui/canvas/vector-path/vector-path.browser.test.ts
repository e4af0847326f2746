import { icon, path } from '@varnok/canvas-core/testing/documents';
import { type MenuItem, menuStore } from '@varnok/shell/menu/menu-store';
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { showCanvas } from '../testing/show-canvas';

const row = (name: string) => page.getByRole('treeitem', { name, exact: true });
const points = page.getByRole('application', { name: 'Points of the path' });

test('one use of the path editor is one edit, and none without a change', async () => {
  const leaf = path('leaf', { viewBox: '0 0 100 100', primitives: [{ tag: 'path', d: 'm 20 20 h60 v60', attrs: {} }] });
  const { shell, layer } = await showCanvas([leaf]);
  await row('leaf').click();
  await page.getByRole('button', { name: 'Edit vector path' }).click();
  await expect.element(points).toHaveFocus();
  await page.getByRole('button', { name: 'Done' }).click();
  expect(shell.calls).not.toContain('editLayers');

  await page.getByRole('button', { name: 'Edit vector path' }).click();
  await expect.element(points).toHaveFocus();
  await userEvent.keyboard('{Shift>}{ArrowLeft}{/Shift}{PageDown}{Delete}');
  // Its buttons leave the keys in the editor.
  await page.getByRole('button', { name: 'Select points' }).click();
  await userEvent.keyboard('{Control>}z{/Control}');
  await page.getByRole('button', { name: 'Done' }).click();
  await vi.waitFor(() => expect(layer('leaf')).toMatchObject({ primitives: [{ d: 'M10 20L80 20L80 80' }] }));
  expect(layer('leaf')).not.toHaveProperty('fill');
  expect(shell.calls.filter((name) => name === 'editLayers')).toHaveLength(1);

  await page.getByRole('button', { name: 'Edit vector path' }).click();
  await expect.element(points).toHaveFocus();
  await userEvent.keyboard('{ArrowLeft}{Escape}');
  await expect.element(points).not.toBeInTheDocument();
  await expect.element(row('leaf')).toHaveAttribute('aria-selected', 'true');
  expect(shell.calls.filter((name) => name === 'editLayers')).toHaveLength(1);

  // Drawn out of its box a point is still seen.
  expect(layer('leaf')?.style?.overflow).toBeUndefined();
  await page.getByRole('button', { name: 'Edit vector path' }).click();
  await expect.element(points).toHaveFocus();
  await userEvent.keyboard('{Shift>}{ArrowLeft}{ArrowLeft}{/Shift}');
  await page.getByRole('button', { name: 'Done' }).click();
  await vi.waitFor(() => expect(layer('leaf')).toMatchObject({ style: { overflow: 'visible' } }));
});

test('a shape with a line of its own is seen whole, too', async () => {
  const attrs = { stroke: '#b5533c', 'stroke-width': '12' };
  const leaf = path('leaf', { viewBox: '0 0 100 100', primitives: [{ tag: 'path', d: 'M14 20h60v60', attrs }] });
  const { layer } = await showCanvas([leaf]);
  await row('leaf').click();
  await page.getByRole('button', { name: 'Edit vector path' }).click();
  await expect.element(points).toHaveFocus();
  await userEvent.keyboard('{Shift>}{ArrowLeft}{/Shift}');
  await page.getByRole('button', { name: 'Done' }).click();
  await vi.waitFor(() => expect(layer('leaf')).toMatchObject({ style: { overflow: 'visible' } }));
});

test('an icon becomes a path in its own colour, whose points open', async () => {
  const { layer, shell } = await showCanvas([icon('star', { color: '#c8412b', strokeWidth: 3 })]);
  await row('star').click({ button: 'right' });
  const entry = menuStore
    .getState()
    ?.items.find((item) => item !== 'separator' && item.label.startsWith('Convert icon'));
  (entry as MenuItem).run();
  await expect.element(points).toBeVisible();
  expect(layer('star')).toMatchObject({ kind: 'path', stroke: '#c8412b', strokeWidth: '3', fill: 'none' });
  // Somebody else removes what is being edited.
  shell.agent((engine, meta) => engine.deleteLayers(['star'], meta));
  await expect.element(points).not.toBeInTheDocument();
  await expect.element(page.getByText('Change reverted: target layer was removed.')).toBeVisible();
});
