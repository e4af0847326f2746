import type { LayerNode } from '@varnok/canvas-core/interface';
import { box, icon, shape, text } from '@varnok/canvas-core/testing/documents';
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { drawnLayer, pointer, stage } from '../testing/pointer';
import { showCanvas } from '../testing/show-canvas';

const row = (name: string) => page.getByRole('treeitem', { name, exact: true });
const field = (name: string) => page.getByRole('textbox', { name, exact: true });
const type = async (name: string, value: string) => {
  await field(name).fill(value);
  await userEvent.keyboard('{Enter}');
};

test('a field shows what the layers have in common and changes all of them', async () => {
  const { layer } = await showCanvas([
    shape('a', { style: { position: 'absolute', x: 0, width: '50px', fill: 'rgb(200, 65, 43)' } }),
    shape('b', { style: { position: 'absolute', x: 90, width: '50px', fill: '#2f4fd8' } }),
  ]);
  await row('a').click();
  await expect.element(field('Fill color')).toHaveValue('#c8412b');
  await row('b').click({ modifiers: ['Shift'] });
  await expect.element(field('Fill color')).toHaveValue('Mixed');
  await expect.element(field('W')).toHaveValue('50');
  await type('Fill color', 'no colour');
  await expect.element(field('Fill color')).toHaveValue('Mixed');
  await type('Fill color', '2f4fd8');
  await type('Opacity', '50%');
  for (const id of ['a', 'b']) expect(layer(id)?.style).toMatchObject({ fill: '#2f4fd8', opacity: 0.5 });
  await type('W', '0');
  await type('W', '');
  await vi.waitFor(() => expect(layer('b')?.style).not.toHaveProperty('width'));
  // Enter has given the stage its keys; whoever goes on by pointer needs no ring around it.
  expect(stage().matches(':focus-visible')).toBe(true);
  pointer('down', 5, 5);
  pointer('up', 5, 5);
  expect(stage().matches(':focus:not(:focus-visible)')).toBe(true);
});

test('a number may have a decimal comma, but one for thousands is not taken for it', async () => {
  const { layer } = await showCanvas([text('title', { style: { width: '80px' } })], [], ['title']);
  await type('Size', '42,5');
  await type('Line-height', '1,35');
  await type('W', '1,200');
  await vi.waitFor(() => expect(layer('title')?.typography).toEqual({ fontSize: 42.5, lineHeight: '1.35' }));
  expect(layer('title')?.style).toEqual({ width: '80px' });
});

test('a layer in the flow goes where its coordinates say, and stays as wide as it was', async () => {
  const { layer } = await showCanvas([
    box('card', [text('title', { tag: 'p' }), text('note', { tag: 'p' })], { style: { width: '200px' } }),
  ]);
  await row('note').click();
  await expect.element(page.getByRole('combobox', { name: 'Position' })).toHaveValue('Flow');
  await type('X', '24');
  await vi.waitFor(() => expect(layer('note')?.style).toMatchObject({ position: 'absolute', x: 24, width: '200px' }));
  expect(layer('card')?.style).toMatchObject({ position: 'relative' });
  await page.getByRole('combobox', { name: 'Position' }).selectOptions('Flow');
  await vi.waitFor(() => expect(layer('note')?.style).toMatchObject({ position: 'relative' }));
  expect(layer('note')?.style).not.toHaveProperty('x');
});

test('a button has two colours, and a note on its gradient where that covers one', async () => {
  const gradient = 'linear-gradient(red, blue)';
  const { layer } = await showCanvas([
    text('order', { style: { fill: '#b5533c' }, typography: { color: '#ffffff' } }),
    text('sale', { style: { gradient }, typography: { color: '#ffffff' } }),
    text('title', { typography: { color: '#222222' } }),
    box('card', [], { style: { gradient, height: '40px' } }),
  ]);
  const note = page.getByText('A gradient covers the base color.');
  await row('order').click();
  await type('Background color', '#1f7a4a');
  await type('Text color', '#eeeeee');
  await vi.waitFor(() =>
    expect(layer('order')).toMatchObject({ style: { fill: '#1f7a4a' }, typography: { color: '#eeeeee' } }),
  );
  await expect.element(note).not.toBeInTheDocument();
  await row('sale').click();
  await expect.element(note).toBeVisible();
  await row('title').click({ modifiers: ['Shift'] });
  await expect.element(field('Fill color')).toHaveValue('Mixed');
  await expect.element(note).not.toBeInTheDocument();
  await row('card').click();
  await expect.element(note).toBeVisible();
});

test('the line on one side of a card is seen, and changed, taken away or put all around', async () => {
  const borderTop = '1px solid #c8412b';
  const { layer } = await showCanvas([box('card', [], { style: { borderTop, height: '40px' } })], [], ['card']);
  const style = () => layer('card')?.style;
  await expect.element(page.getByRole('heading', { name: 'Border: Top' })).toBeVisible();
  await expect.element(field('Border width')).toHaveValue('1px 0px 0px');
  await expect.element(field('Border color')).toHaveValue('#c8412b');
  await type('Border color', '#1f7a4a');
  await type('Border width', '2 0 0');
  await vi.waitFor(() => expect(style()).toMatchObject({ borderTop: '2px solid #1f7a4a', borderLeft: '0px' }));
  await type('Border width', '3');
  await vi.waitFor(() => expect(style()).toMatchObject({ stroke: { width: 3, color: '#1f7a4a' } }));
  expect(style()).not.toHaveProperty('borderTop');
  await userEvent.keyboard('{Control>}z{/Control}');
  await expect.element(field('Border width')).toHaveValue('2px 0px 0px');
  await type('Border width', '0');
  await expect.element(page.getByRole('heading', { name: 'Border: None' })).toBeVisible();
  expect(drawnLayer('card').style.borderTopWidth).toBe('0px');
});

test('a drawing takes a new colour, also where its shapes brought their own', async () => {
  const shapes = ['#b5533c', 'none'].map((fill) => ({ tag: 'path' as const, d: 'M0 0h24v24z', attrs: { fill } }));
  const logo: LayerNode = { id: 'logo', name: 'logo', kind: 'path', viewBox: '0 0 24 24', primitives: shapes };
  const { layer } = await showCanvas([logo]);
  await row('logo').click();
  await expect.element(field('Path fill')).toHaveValue('#b5533c');
  await type('Path fill', '#1f7a4a');
  const primitives = [{ attrs: {} }, { attrs: { fill: 'none' } }];
  await vi.waitFor(() => expect(layer('logo')).toMatchObject({ fill: '#1f7a4a', primitives }));
  expect(layer('logo')).not.toHaveProperty('primitives.0.attrs.fill');
});

test('while a colour is picked only the stage shows it, and a locked layer takes nothing', async () => {
  const { shell, layer } = await showCanvas(
    [],
    [shape('a', { style: { fill: '#ff0000', width: '40px', height: '40px' } })],
  );
  await row('a').click();
  const picker = page.getByLabelText('Fill color picker').element() as HTMLInputElement;
  const drawn = () => {
    const host = document.querySelector('[data-page-layer-id="a"] .cv-artboard-shadow-host');
    return getComputedStyle(host?.shadowRoot?.querySelector('[data-layer-id="a"]') as Element).backgroundColor;
  };
  const pick = (value: string, event: string) => {
    picker.value = value;
    picker.dispatchEvent(new Event(event, { bubbles: true }));
  };
  pick('#00ff00', 'input');
  await vi.waitFor(() => expect(drawn()).toBe('rgb(0, 255, 0)'));
  expect(shell.calls).not.toContain('editLayers');
  pick('#0000ff', 'change');
  await vi.waitFor(() => expect(layer('a')?.style).toMatchObject({ fill: '#0000ff' }));

  await row('a').getByRole('button', { name: 'Lock' }).click();
  await expect.element(page.getByText('Unlock the selection to edit styles.')).toBeVisible();
  await expect.element(field('Opacity')).toBeDisabled();
});

test('the tree is used by keys alone: fold, rename, hide, delete', async () => {
  const { layer } = await showCanvas([box('card', [icon('star'), text('title')])]);
  (row('menu').element() as HTMLElement).focus();
  await userEvent.keyboard('{ArrowRight}{ArrowLeft}');
  await expect.element(row('card')).toHaveAttribute('aria-expanded', 'false');
  expect(row('title').query()).toBeNull();
  await userEvent.keyboard('{ArrowRight}{ArrowRight} {F2}');
  await userEvent.keyboard('Headline{Enter}');
  await expect.element(row('Headline')).toHaveFocus();
  await expect.element(row('Headline')).toHaveAttribute('aria-selected', 'true');
  await userEvent.keyboard('{Tab}{Tab} ');
  await vi.waitFor(() => expect(layer('title')?.visible).toBe(false));
  await userEvent.keyboard('{Shift>}{Tab}{Tab}{/Shift}{Delete}');
  await vi.waitFor(() => expect(layer('title')).toBeUndefined());
  await expect.element(row('star')).toHaveFocus();
});

test('a layer dropped on a row joins the flow there and keeps the look that it had', async () => {
  const { layer } = await showCanvas([
    box('dark', [text('word', { typography: { fontSize: 12 } })], { typography: { color: 'rgb(255, 255, 255)' } }),
    box('row', [shape('a'), shape('b')], { layout: { display: 'flex' }, style: { width: '100px', height: '40px' } }),
  ]);
  await row('word').dropTo(row('row'));
  await vi.waitFor(() => expect(layer('row')).toMatchObject({ children: [{ id: 'a' }, { id: 'b' }, { id: 'word' }] }));
  expect(layer('word')?.typography).toMatchObject({ color: 'rgb(255, 255, 255)', fontSize: 12 });
  expect(layer('word')?.style ?? {}).not.toHaveProperty('position');
});

test('words dropped between the lines of a plain card stand there, wherever they lay', async () => {
  const { layer } = await showCanvas([text('note'), box('card', [text('day'), text('time')])], [text('loose')]);
  for (const [name, lines] of [
    ['note', ['day', 'note', 'time']],
    ['loose', ['day', 'loose', 'note', 'time']],
  ] as const) {
    await row(name).dropTo(row('day'), { targetPosition: { x: 80, y: 3 } });
    await vi.waitFor(() => expect(layer('card')).toMatchObject({ children: lines.map((id) => ({ id })) }));
    expect(layer(name)?.style ?? {}).not.toHaveProperty('position');
  }
});

test('a layer dropped on the row of an artboard stays where it is, or goes to where it is seen there', async () => {
  const at = (x: number) => ({ position: 'absolute', x, y: 40, width: '60px', height: '40px', fill: '#c8412b' });
  const { layer } = await showCanvas([], [shape('near', { style: at(100) }), shape('far', { style: at(700) })]);
  for (const [name, x] of [
    ['near', 100],
    ['far', 240],
  ] as const) {
    await row(name).dropTo(row('menu'));
    await vi.waitFor(() => expect(row(name).element().ariaLevel).toBe('2'));
    expect(layer(name)?.style).toMatchObject({ x, y: 40 });
  }
});

test('of thousands of rows those in view are drawn, and what is selected comes into view', async () => {
  const many = Array.from({ length: 3000 }, (_, at) =>
    shape(`s${at}`, { style: { x: at, width: '9px', height: '9px' } }),
  );
  await showCanvas([text('last')], many, ['s1500']);
  await expect.element(row('s1500')).toBeInViewport();
  expect(document.querySelectorAll('.cv-layer-row').length).toBeLessThan(100);
});

test('after a look at another tab a card is still where it is', async () => {
  const card = (id: string) => box(id, [], { style: { width: '100px', height: '40px' } });
  const { shell } = await showCanvas([box('row', [card('a'), card('b')], { layout: { display: 'flex' } })]);
  await row('b').click();
  await expect.element(field('X')).toHaveValue('100');
  const view = stage().closest('.cv-root') as HTMLElement;
  view.style.display = 'none';
  shell.agent((engine, meta) => engine.editLayers([{ layerId: 'a', setStyle: { width: '120px' } }], meta));
  await expect.poll(() => drawnLayer('a').style.width).toBe('120px');
  for (const _frame of [1, 2]) await new Promise(requestAnimationFrame);
  view.style.display = '';
  await expect.element(field('X')).toHaveValue('120');
});
