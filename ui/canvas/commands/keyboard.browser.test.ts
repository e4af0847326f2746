import { box, icon, shape, text } from '@varnok/canvas-core/testing/documents';
import { closeMenu, menuStore } from '@varnok/shell/menu/menu-store';
import { beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { boxOnStage, dragLayer, drawnLayer, stage } from '../testing/pointer';
import { showCanvas } from '../testing/show-canvas';

const free = { position: 'absolute', x: 20, y: 20, width: '60px', height: '40px', fill: '#c8412b' };
const row = (name: string) => page.getByRole('treeitem', { name, exact: true });
const press = (id: string, more: PointerEventInit = {}) => dragLayer(id, 0, 0, more);
const copies = (name: string) => page.getByRole('treeitem', { name: `${name} copy` }).elements().length;

function chooseFromMenu(id: string, label: string) {
  const { x, y } = drawnLayer(id).getBoundingClientRect();
  const press = { clientX: x + 20, clientY: y + 20, bubbles: true, composed: true, cancelable: true };
  drawnLayer(id).dispatchEvent(new MouseEvent('contextmenu', press));
  const row = menuStore.getState()?.items.find((item) => item !== 'separator' && item.label === label);
  closeMenu();
  if (row && row !== 'separator') row.run();
}

beforeEach(() => page.viewport(1000, 700));

test('the keys are the canvas’s again after words were selected elsewhere or a list was chosen from', async () => {
  const { layer } = await showCanvas([box('card', [text('title')]), shape('a', { style: free })]);
  const words = document.body.appendChild(document.createElement('p'));
  words.textContent = 'What an agent said';
  document.getSelection()?.selectAllChildren(words);
  press('a');
  await userEvent.keyboard('{Control>}cv{/Control}');
  await vi.waitFor(() => expect(copies('a')).toBe(1));
  words.remove();

  await row('card').click();
  const list = page.getByRole('combobox', { name: 'Layout' });
  await list.selectOptions('Grid');
  await vi.waitFor(() => expect(layer('card')).toMatchObject({ layout: { display: 'grid' } }));
  await vi.waitFor(() => expect(document.activeElement).toBe(stage()));
  // Its keys are its own while it is open.
  await list.click();
  await userEvent.keyboard('{ArrowUp}{Escape}');
  await vi.waitFor(() => expect(document.activeElement).toBe(stage()));
  expect(layer('card')).toMatchObject({ layout: { display: 'grid' } });
  await expect.element(row('card')).toHaveAttribute('aria-selected', 'true');
  // Who goes through the fields by keys stays there, but may take back a choice.
  (list.element() as HTMLElement).focus();
  await userEvent.keyboard('{Control>}z{/Control}');
  await vi.waitFor(() => expect(layer('card')).not.toMatchObject({ layout: { display: 'grid' } }));
});

test.each(['menu', 'title'])(
  'what is copied goes into the artboard of the selected %s, where it is seen, and so do further ones',
  async (chosen) => {
    const { layer } = await showCanvas([text('title')], [shape('a', { style: { ...free, x: 700, y: 40 } })]);
    press('a');
    await userEvent.keyboard('{Control>}x{/Control}');
    await expect.element(row('a')).not.toBeInTheDocument();
    await row(chosen).click();
    await userEvent.keyboard('{Control>}v{/Control}');
    await vi.waitFor(() => expect(copies('a')).toBe(1));
    await userEvent.keyboard('{Control>}v{/Control}');
    await vi.waitFor(() => expect(copies('a')).toBe(2));
    const ids = Array.from(
      document.querySelectorAll('[data-tree-id]'),
      (one) => (one as HTMLElement).dataset.treeId ?? '',
    );
    const places = ids.flatMap((id) => (layer(id)?.name === 'a copy' ? [layer(id)?.style] : []));
    expect(places).toMatchObject([
      { position: 'absolute', x: 256, y: 56 },
      { position: 'absolute', x: 240, y: 40 },
    ]);
  },
);

test('keys that follow a copy at once are for the copy, however long the shell takes', async () => {
  const { shell, layer } = await showCanvas([shape('a', { style: free })]);
  press('a');
  let goOn = () => {};
  shell.busy = new Promise((resolve) => {
    goOn = resolve;
  });
  await userEvent.keyboard('{Control>}d{/Control}{Shift>}{ArrowRight}{/Shift}{Control>}d{/Control}{Delete}{ArrowUp}');
  goOn();
  await vi.waitFor(() =>
    expect(shell.calls.slice(1)).toEqual(['duplicateLayers', 'editLayers', 'duplicateLayers', 'deleteLayers']),
  );
  await vi.waitFor(() => expect(copies('a')).toBe(1));
  const [menu] = shell.engine.snapshot().pages[0]?.frames ?? [];
  expect(menu?.children.map(({ style }) => [style?.x, style?.y])).toEqual([
    [20, 20],
    [46, 36],
  ]);
  expect(layer('a')).toBeDefined();
});

test('a copy is made, too, when an agent wrote a moment before, and that isn’t announced yet', async () => {
  const { shell } = await showCanvas([shape('a', { style: free }), text('title')]);
  press('a');
  shell.engine.editLayers([{ layerId: 'title', setText: 'Soup' }], { actor: 'agent', agentId: 'agent-1' });
  await userEvent.keyboard('{Control>}d{/Control}');
  await vi.waitFor(() => expect(copies('a')).toBe(1));
});

test.each([
  ['a drag with Alt', () => dragLayer('a', 100, 0, { altKey: true })],
  ['the menu', () => chooseFromMenu('a', 'Duplicate')],
])('keys that follow a copy by %s at once are for the copy, too', async (_way, copy) => {
  const { shell } = await showCanvas([shape('a', { style: free }), shape('b', { style: { ...free, y: 200 } })]);
  press('a');
  let goOn = () => {};
  shell.busy = new Promise((resolve) => {
    goOn = resolve;
  });
  copy();
  await userEvent.keyboard('{ArrowRight}{Delete}');
  // What is selected meanwhile has them at once.
  press('b');
  await userEvent.keyboard('{Delete}');
  await expect.element(row('b')).not.toBeInTheDocument();
  goOn();
  const left = () => shell.engine.snapshot().pages[0]?.frames[0]?.children;
  await vi.waitFor(() => expect(shell.calls).toContain('editLayers'));
  await vi.waitFor(() => expect(left()).toMatchObject([{ id: 'a', style: { x: 20, y: 20 } }]));
});

test('who redoes more than there is hears nothing of agents', async () => {
  const { shell } = await showCanvas([shape('a', { style: free })]);
  press('a');
  await userEvent.keyboard('{Delete}{Control>}z{/Control}');
  await expect.element(row('a')).toBeVisible();
  await vi.waitFor(() => expect(page.getByRole('button', { name: 'Redo' }).element()).toBeEnabled());
  let goOn = () => {};
  shell.busy = new Promise((resolve) => {
    goOn = resolve;
  });
  await userEvent.keyboard('{Control>}{Shift>}zz{/Shift}{/Control}');
  goOn();
  await vi.waitFor(() => expect(shell.calls.filter((name) => name === 'redo')).toHaveLength(2));
  await expect.element(row('a')).not.toBeInTheDocument();
  expect(document.querySelector('.cv-notice')).toBeNull();
});

test('after a click on a button Space is the canvas’s, unless the button has opened a menu', async () => {
  await showCanvas([text('title')]);
  await page.getByRole('button', { name: 'Zoom in' }).click();
  expect(document.activeElement).toBe(stage());
  await page.getByRole('button', { name: 'Shapes' }).click();
  await userEvent.keyboard('{ArrowRight}');
  await expect.element(page.getByRole('menuitemradio').first()).toHaveFocus();
});

test('zooming by keys keeps what is in the middle, and Shift turns the wheel sideways', async () => {
  await showCanvas([shape('a', { style: { ...free, x: 120, y: 180 } })]);
  const middle = () => {
    const { x, y, width, height } = boxOnStage(drawnLayer('a'));
    return [x + width / 2, y + height / 2].map(Math.round);
  };
  const before = middle();
  stage().focus();
  await userEvent.keyboard('{Control>}==={/Control}');
  expect(middle()).toEqual(before);
  stage().dispatchEvent(new WheelEvent('wheel', { deltaY: 40, shiftKey: true, cancelable: true }));
  expect(middle()).toEqual([(before[0] ?? 0) - 40, before[1]]);
});

test('what lies in something selected moves and is copied with it, not by itself', async () => {
  const { shell, layer } = await showCanvas([shape('a', { style: free })]);
  await row('menu').click();
  await row('a').click({ modifiers: ['Shift'] });
  await userEvent.keyboard('{ArrowRight}');
  await vi.waitFor(() => expect(shell.engine.snapshot().pages[0]?.frames[0]?.x).toBe(1));
  expect(layer('a')?.style?.x).toBe(20);
  await userEvent.keyboard('{Control>}cv{/Control}');
  await vi.waitFor(() => expect(copies('menu')).toBe(1));
  expect(copies('a')).toBe(0);
});

test('in a column an arrow key goes past what is seen there, and never under the ground of the card', async () => {
  const lines = [shape('ground', { style: free }), text('b'), text('hidden', { visible: false }), text('a')];
  const { shell, layer } = await showCanvas([box('card', lines, { layout: { display: 'flex', direction: 'column' } })]);
  const expectOrder = (...ids: string[]) =>
    vi.waitFor(() => expect(layer('card')).toMatchObject({ children: ids.map((id) => ({ id })) }));
  await row('a').click();
  await userEvent.keyboard('{ArrowUp}');
  await expectOrder('ground', 'a', 'b', 'hidden');
  await userEvent.keyboard('{ArrowUp}{ArrowDown}');
  await expectOrder('ground', 'b', 'a', 'hidden');
  expect(shell.calls.filter((name) => name === 'editLayers')).toHaveLength(2);
});

test('a menu is for the layer under the pointer, and nothing is done to what is locked or lies behind it', async () => {
  const style = { position: 'absolute', x: 20, y: 100, width: '200px', height: '100px', fill: '#eeeeee' };
  const picture = shape('picture', { locked: true, style: { ...style, y: 220 } });
  const { shell } = await showCanvas([box('card', [icon('star')], { style }), picture]);
  const { x, y } = drawnLayer('star').getBoundingClientRect();
  const menu = { clientX: x + 4, clientY: y + 4, bubbles: true, composed: true, cancelable: true };
  drawnLayer('star').dispatchEvent(new MouseEvent('contextmenu', menu));
  await expect.element(row('star')).toHaveAttribute('aria-selected', 'true');
  closeMenu();
  // A small layer is mostly covered by its handles.
  document.querySelector('.cv-handle')?.dispatchEvent(new MouseEvent('contextmenu', menu));
  expect(menuStore.getState()?.label).toBe('star');
  closeMenu();

  await row('menu').click();
  dragLayer('picture', 60, 10);
  press('picture', { shiftKey: true });
  expect(document.querySelectorAll('[data-selected-id]')).toHaveLength(0);
  expect(shell.calls).not.toContain('editLayers');
});
