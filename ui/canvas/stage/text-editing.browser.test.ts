import type { LayerNode } from '@varnok/canvas-core/interface';
import { box, text } from '@varnok/canvas-core/testing/documents';
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { keepWords, keptWords } from '../state/kept-words';
import { boxOnStage, drawnLayer, pointer, stage } from '../testing/pointer';
import { showCanvas } from '../testing/show-canvas';

const words = page.getByRole('region', { name: 'Menu' }).getByText('Soup');

async function edit(more: Parameters<typeof text>[1] = {}) {
  const canvas = await showCanvas([text('title', { content: 'Soup', ...more })]);
  await userEvent.dblClick(words);
  return canvas;
}

test.each([
  ['normal', 'pre-wrap'],
  ['nowrap', 'pre'],
])('a line end stays to be seen where white space is %s', async (before, after) => {
  const { layer } = await edit({ typography: { whiteSpace: before } });
  await userEvent.keyboard('a{Shift>}{Enter}{/Shift}b{Enter}');
  await vi.waitFor(() => expect(layer('title')).toMatchObject({ content: 'a\nb', typography: { whiteSpace: after } }));
});

test('Escape ends a text and keeps it, and undo takes it back', async () => {
  const { layer } = await edit();
  await userEvent.keyboard('Salad{Escape}');
  await vi.waitFor(() => expect(layer('title')).toMatchObject({ content: 'Salad' }));
  await userEvent.keyboard('{Control>}z{/Control}');
  await expect.element(words).toBeVisible();

  // A new one too, unless nothing was written.
  const rows = () => page.getByRole('treeitem').elements().length;
  for (const [typed, count] of [
    ['Cake', 3],
    ['', 3],
  ] as const) {
    await userEvent.keyboard('t');
    pointer('down', 60, 200);
    pointer('up', 60, 200);
    await expect.element(page.getByRole('textbox', { name: 'New text' })).toHaveFocus();
    await userEvent.keyboard(`${typed}{Escape}`);
    await vi.waitFor(() => expect(rows()).toBe(count));
    expect(document.activeElement).toBe(stage());
  }
});

test.each([
  ['a line typed', 'Salad{Enter}Bread roll', 'Salad\nBread roll'],
  ['a line in capitals', 'Salad{Enter}{CapsLock}BREAD', 'Salad\nBREAD'],
  ['a new paragraph', 'Salad{Enter}{Enter}Bread{Enter}{Enter}Roll', 'Salad\n\nBread\n\nRoll'],
  ['Backspace', 'Salad{Enter}{Backspace}s', 'Salads'],
  ['a single key for a tool', 'Salad{Enter}r', 'Salad'],
  ['Enter, where one only looked,', '{Enter}{Enter}Bread', 'Bread'],
])('after Enter %s is no loss', async (_, keys, content) => {
  const { layer } = await edit();
  await userEvent.keyboard(keys);
  const isWriting = document.activeElement !== stage();
  expect(isWriting).toBe(content !== 'Salad');
  await expect.element(page.getByRole('button', { name: 'Select' })).toHaveAttribute('aria-pressed', String(isWriting));
  await userEvent.keyboard('{Escape}');
  await vi.waitFor(() => expect(layer('title')).toMatchObject({ content }));
});

test('a line that begins with a key of the canvas changes neither the order nor the view', async () => {
  const { shell } = await showCanvas(['first', 'title', 'last'].map((id) => text(id, { content: id })));
  const [title] = page.getByRole('region', { name: 'Menu' }).getByText('title').elements();
  const order = () => shell.doc().pages[0]?.frames[0]?.children.map((layer) => 'content' in layer && layer.content);
  await userEvent.dblClick(title as Element);
  const before = boxOnStage(drawnLayer('first'));
  await userEvent.keyboard('Salad{Enter}[[ ] bread{Enter}{Shift>}@{/Shift}home{Escape}');
  await vi.waitFor(() => expect(order()).toEqual(['first', 'Salad\n[ ] bread\n@home', 'last']));
  expect(boxOnStage(drawnLayer('first'))).toEqual(before);
});

test('whoever thinks for a moment after Enter still goes on in their text, unless they bring it to the front', async () => {
  const { layer } = await edit();
  for (const keys of ['Salad{Enter}', 'Bread{Enter}', '+ roll{Enter}', '{Backspace}s{Enter}', ']]]{Escape}']) {
    await userEvent.keyboard(keys);
    await new Promise((resolve) => setTimeout(resolve, 1600));
  }
  expect(layer('title')).toMatchObject({ content: 'Salad\nBread\n+ rolls' });
});

test('a click at the edge of what is selected is for the text below the handles, and opens it the second time', async () => {
  const typography = { whiteSpace: 'pre' };
  const label = text('label', { content: 'Door 15', typography });
  const note = text('note', { typography, style: { position: 'absolute', x: 10, y: 14 } });
  const { shell, layer } = await showCanvas([box('facts', [label]), note], [], ['facts']);
  const row = (name: string) => page.getByRole('treeitem', { name, exact: true });
  const { height } = boxOnStage(drawnLayer('label'));
  const lowerEdge = { position: { x: 60, y: height - 1 }, force: true };
  const { left, top } = drawnLayer('label').getBoundingClientRect();
  expect(document.elementFromPoint(left + 60, top + height - 1)?.className).toContain('cv-handle');
  await userEvent.dblClick(drawnLayer('label'), lowerEdge);
  await userEvent.keyboard('{End}{Backspace}6{Escape}');
  await vi.waitFor(() => expect(layer('label')).toMatchObject({ content: 'Door 16' }));

  await userEvent.keyboard('{Enter}{Enter}');
  await userEvent.click(drawnLayer('note'), { position: { x: 10, y: 1 }, force: true });
  await expect.element(row('note')).toHaveAttribute('aria-selected', 'true');
  expect(shell.calls.filter((name) => name === 'editLayers')).toHaveLength(1);
  // The pace of Enter was for the other text.
  await userEvent.keyboard('{Enter}Soup{Enter}');
  await vi.waitFor(() => expect(layer('note')).toMatchObject({ content: 'Soup' }));
});

test('words that go beyond an edge move neither the artboard nor a card in it', async () => {
  const label = text('label', { style: { position: 'absolute', x: 60, y: 20 }, typography: { whiteSpace: 'pre' } });
  const style = { position: 'absolute', x: 180, y: 20, width: '100px', height: '60px', overflow: 'hidden' };
  const { layer } = await showCanvas([box('card', [label], { style })]);
  const card = drawnLayer('card');
  const before = boxOnStage(card);
  await userEvent.dblClick(drawnLayer('label'));
  await userEvent.dblClick(drawnLayer('label'));
  await userEvent.keyboard(`{End}${' and more'.repeat(8)}`);
  await expect.poll(() => boxOnStage(drawnLayer('label')).width).toBeGreaterThan(300);
  await expect.poll(() => card.scrollLeft).toBe(0);
  expect(boxOnStage(card)).toEqual(before);
  await userEvent.keyboard('{Escape}');
  await vi.waitFor(() => expect(layer('label')).toMatchObject({ content: `label${' and more'.repeat(8)}` }));
});

test('of a title that is cut off one sees what one writes', async () => {
  await edit({ style: { width: '60px', overflow: 'hidden' }, typography: { whiteSpace: 'nowrap' } });
  await userEvent.keyboard('{End} with bread and butter');
  const moved = () => drawnLayer('title')?.scrollLeft;
  await expect.poll(moved).toBeGreaterThan(50);
  await userEvent.keyboard('{Escape}');
  await expect.poll(moved).toBe(0);
});

test('a text without words goes, unless there is still something to see of it', async () => {
  const { layer } = await edit();
  await userEvent.keyboard('{Delete}{Escape}');
  await vi.waitFor(() => expect(layer('title')).toBeUndefined());
  await userEvent.keyboard('{Control>}z{/Control}');
  await expect.element(words).toBeVisible();
  expect(layer('title')).toMatchObject({ content: 'Soup' });
});

test('a badge stays without its words', async () => {
  const { layer } = await edit({ style: { width: '60px', height: '20px', fill: '#c8412b' } });
  await userEvent.keyboard('{Delete}{Escape}');
  await vi.waitFor(() => expect(layer('title')).toMatchObject({ content: '' }));
});

test('what is being written when the window closes is saved before it does', async () => {
  const { layer } = await edit();
  await userEvent.keyboard('Salad');
  const mayClose = () => window.dispatchEvent(new Event('beforeunload', { cancelable: true }));
  expect(mayClose()).toBe(false);
  await vi.waitFor(() => expect(mayClose()).toBe(true));
  expect(layer('title')).toMatchObject({ content: 'Salad' });
  await page.getByRole('treeitem', { name: 'title' }).dblClick();
  await userEvent.keyboard('Dish');
  expect(mayClose()).toBe(false);
  await vi.waitFor(() => expect(layer('title')).toMatchObject({ name: 'Dish' }));
});

test.each([
  ['in a new box', 'Salad', 'title'],
  ['in a text', 'Soup and salad', 'title'],
  ['in a text', 'Soup and salad', 'one that an agent put in its place'],
])('what is written %s outlives a look elsewhere, and a crash', async (where, content, id) => {
  const write = async () => {
    const canvas = await showCanvas([text('title', { content: 'Soup' })]);
    if (where === 'in a text') await userEvent.dblClick(words);
    else {
      stage().focus();
      await userEvent.keyboard('t');
      pointer('down', 60, 200);
      pointer('up', 60, 200);
    }
    await userEvent.keyboard(content);
    return canvas;
  };
  const contents = ({ shell }: Awaited<ReturnType<typeof write>>) => JSON.stringify(shell.doc());
  const left = await write();
  const kept = Object.entries(localStorage).filter(([key]) => key.startsWith('varnok-canvas-words:'));
  left.close();
  await vi.waitFor(() => expect(contents(left)).toContain(`"content":"${content}"`));

  for (const [key, value] of kept) localStorage.setItem(key, value);
  const again = await showCanvas([text(id, { content: 'Soup' })]);
  await vi.waitFor(() => expect(contents(again)).toContain(`"content":"${content}"`));
  again.close();
  const last = await showCanvas([text('title', { content: 'Soup' })]);
  expect(contents(last)).not.toContain(content);
});

test('a crash costs a text no line end', async () => {
  const written = { box: { targetFrameId: null, x: 0, y: 0, pageX: 0, pageY: 0, color: '', text: 'Soup\nand salad' } };
  keepWords('cvs_1', { ...written, layerId: 'title' });
  const { layer } = await showCanvas([text('title', { content: 'Soup' })]);
  const typography = { whiteSpace: 'pre-wrap' };
  await vi.waitFor(() => expect(layer('title')).toMatchObject({ content: 'Soup\nand salad', typography }));
});

test('after a crash a new box without words leaves nothing', async () => {
  await showCanvas([text('title')]);
  stage().focus();
  await userEvent.keyboard('t');
  pointer('down', 60, 200);
  pointer('up', 60, 200);
  await userEvent.keyboard('a');
  expect(keptWords('cvs_1')).toMatchObject({ box: { text: 'a' } });
  await userEvent.keyboard('{Backspace}');
  expect(keptWords('cvs_1')).toBeUndefined();
});

test('what is not touched leaves the words of others alone', async () => {
  const { shell, layer } = await edit();
  shell.agent((engine, meta) => engine.editLayers([{ layerId: 'title', setText: 'Soup of the day' }], meta));
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByRole('region', { name: 'Menu' }).getByText('Soup of the day')).toBeVisible();
  expect(layer('title')).toMatchObject({ content: 'Soup of the day' });
  expect(shell.calls).not.toContain('editLayers');
});

test('what one writes in a text goes in, though an agent locks it meanwhile', async () => {
  const { shell, layer } = await edit();
  await userEvent.keyboard('Salad');
  shell.agent((engine, meta) => engine.editLayers([{ layerId: 'title', locked: true }], meta));
  await expect.element(page.getByRole('button', { name: 'Unlock' })).toBeInTheDocument();
  await userEvent.keyboard('{Enter}');
  await vi.waitFor(() => expect(layer('title')).toMatchObject({ content: 'Salad', locked: true }));
});

const torch = () => text('torch', { content: 'Torch' });

async function drawAnew({ shell }: Awaited<ReturnType<typeof edit>>, layers: LayerNode[]) {
  const sections = [{ id: 'all', layers }];
  const input = { pageId: 'page_1', frameId: 'menu', sections, replaceAll: true };
  shell.agent((engine, meta) => engine.writeSections(input, meta));
  await expect.element(page.getByRole('region', { name: 'Menu' })).toBeVisible();
}

test.each([
  ['moved into a card', () => [box('card', [text('title', { content: 'Soup' })])], 'title', 'So, and saladup'],
  ['put behind another', () => [torch(), text('title', { content: 'Soup' })], 'title', 'So, and saladup'],
  ['drawn anew', () => [box('card', [text('new', { content: 'Soup' }), torch()])], 'new', 'So, and saladup'],
  ['taken away', () => [torch()], undefined, 'So,up and salad'],
  [
    'taken away, and others say the same',
    () => ['a', 'b'].map((id) => text(id, { content: 'Soup' })),
    undefined,
    'So,up and salad',
  ],
])('one goes on writing in a text that an agent has %s', async (_what, children, id, content) => {
  const canvas = await edit();
  await userEvent.keyboard('{Home}{ArrowRight}{ArrowRight},');
  await drawAnew(canvas, children());
  await userEvent.keyboard(' and salad{Escape}');
  const texts = () => JSON.stringify(canvas.shell.doc());
  await vi.waitFor(() => expect(texts()).toContain(`"content":"${content}"`));
  if (id) expect(texts()).not.toContain('"content":"Soup"');
});

test.each([
  ['drawn anew', () => [box('card', [text('new', { content: 'Soup' }), torch()])]],
  ['taken away', () => [torch()]],
])('a line that was just begun is still there when an agent has %s its text', async (_what, children) => {
  const canvas = await edit();
  await userEvent.keyboard('{End},{Shift>}{Enter}{/Shift}');
  await drawAnew(canvas, children());
  await userEvent.keyboard('salad{Escape}');
  await vi.waitFor(() => expect(JSON.stringify(canvas.shell.doc())).toContain('"content":"Soup,\\nsalad"'));
});

test('words that come after their text was taken away are a text of their own', async () => {
  const { shell } = await edit();
  let goOn = () => {};
  shell.busy = new Promise((resolve) => {
    goOn = resolve;
  });
  await userEvent.keyboard('Salad{Escape}');
  shell.agent((engine, meta) => engine.deleteLayers(['title'], meta));
  goOn();
  await vi.waitFor(() => expect(JSON.stringify(shell.doc())).toContain('"content":"Salad"'));
});

test.each([{}, { height: '60px' }])(
  'a button of style %o is written on as it will look, and is a button again',
  async (style) => {
    const { layer } = await edit({ tag: 'button', style });
    await userEvent.keyboard('To take away');
    const written = boxOnStage(drawnLayer('title'));
    await userEvent.keyboard('{Enter}');
    await vi.waitFor(() => expect(layer('title')).toMatchObject({ content: 'To take away', tag: 'button' }));
    await expect.element(page.getByRole('button', { name: 'To take away' })).toBeVisible();
    expect(boxOnStage(drawnLayer('title'))).toEqual(written);
  },
);
