import type { LayerNode } from '@varnok/canvas-core/interface';
import { box, icon, shape, text } from '@varnok/canvas-core/testing/documents';
import { beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { boxOnStage, dragLayer, drawnLayer, pointer, stage } from '../testing/pointer';
import { showCanvas } from '../testing/show-canvas';

const badge = (style: object) =>
  shape('badge', { style: { width: '60px', height: '20px', fill: '#c8412b', ...style } });
const free = { position: 'absolute', x: 40, y: 60 };
const holder = (style: object, layout?: object, more: readonly LayerNode[] = []) =>
  box('holder', [badge(layout ? {} : free), ...more], {
    style: { position: 'relative', width: '240px', height: '200px', ...style },
    layout: layout as never,
  });
const heading = text('badge', { style: { margin: '0' }, typography: { textAlign: 'center' } });
const other = shape('other', { style: { width: '40px', height: '30px', fill: '#2f4fd8' } });

/** Where the layer is seen: itself, or what is shown of it while it leaves its row. */
const seen = () => boxOnStage(document.querySelector('.cv-flow-ghost') ?? drawnLayer('badge'));

const LAYERS: [name: string, layer: LayerNode][] = [
  ['centred', badge({ position: 'absolute', left: '50%', y: 60, transform: 'translateX(-50%)' })],
  ['centred by its margins', badge({ position: 'absolute', inset: '0', margin: 'auto' })],
  ['held by two sides', badge({ position: 'absolute', left: '20px', right: '60px', width: undefined, y: 60 })],
  ['held by all sides', badge({ position: 'absolute', inset: '40px 60px', width: undefined, height: undefined })],
  [
    'a label at the edge',
    text('badge', { content: 'New today', style: { position: 'absolute', right: '8px', y: 60 } }),
  ],
  ['turned', badge({ ...free, transform: 'rotate(30deg)' })],
  ['turned about a corner', badge({ ...free, transform: 'rotate(30deg)', transformOrigin: '0 0' })],
  ['with a margin', badge({ ...free, marginTop: '16px' })],
  ['in a scaled container with a border', holder({ transform: 'scale(0.5)', borderLeft: '6px solid' })],
  ['in a zoomed container', holder({ extraCss: { zoom: 0.5 } })],
  ['in a turned container', holder({ transform: 'rotate(90deg)' })],
  ['in a row', holder({}, { display: 'flex', padding: '20px', gap: '8px' }, [other])],
  ['a centred heading', box('holder', [heading], { style: { width: '200px' } })],
  ['in a grid', holder({}, { display: 'grid', gridColumns: '1fr 2fr 1fr', gap: '8px', align: 'center' }, [other])],
  [
    'placed from another than its container',
    box('card', [holder({ position: null }) as LayerNode], { style: { ...free } }),
  ],
];

beforeEach(() => page.viewport(1000, 700));

async function expectSeenAt(place: ReturnType<typeof seen>) {
  await vi.waitFor(() => expect(document.querySelector('.cv-flow-ghost')).toBeNull());
  await vi.waitFor(() => {
    const now = seen();
    // Rounded, two that are alike could fall on both sides of a half.
    for (const side of ['x', 'y', 'width', 'height'] as const)
      expect(Math.abs(now[side] - place[side])).toBeLessThan(1);
  });
}

test.each(LAYERS)('a layer stays where the preview showed it: %s', async (_name, layer) => {
  await showCanvas([layer]);
  // With Ctrl nothing is aligned, and a row is left.
  const way = { ctrlKey: true, shiftKey: false };
  const before = seen();
  dragLayer('badge', 30, 18, way, true);
  const dragged = seen();
  expect(Math.abs(dragged.x - before.x - 30)).toBeLessThan(1.5);
  expect(Math.abs(dragged.y - before.y - 18)).toBeLessThan(1.5);
  pointer('up', 0, 0, way);
  await expectSeenAt(dragged);

  await userEvent.keyboard('{Shift>}{ArrowDown}{/Shift}{Shift>}{ArrowUp}{/Shift}');
  await expectSeenAt(dragged);

  const { x, y, width, height } = boxOnStage(document.querySelector('.cv-select-box') as Element);
  pointer('down', x + width, y + height / 2);
  pointer('move', x + width + 24, y + height / 2 + 3, { ctrlKey: true });
  const wider = seen();
  expect(wider.width).toBeGreaterThan(width + 15);
  expect(Math.abs(wider.x - x)).toBeLessThan(1.5);
  pointer('up', x + width + 24, y + height / 2 + 3, { ctrlKey: true });
  await expectSeenAt(wider);
});

test.each([
  ['at the right side', badge({ position: 'absolute', right: '40px', y: 60 })],
  ['between two sides', badge({ position: 'absolute', left: '60px', right: '60px', width: undefined, y: 60 })],
  ['in the middle', badge({ position: 'absolute', inset: '0', margin: 'auto' })],
  ['an icon', icon('badge', { style: { position: 'absolute', right: '40px', top: '60px' } })],
])('a handle changes the side that it belongs to, whatever holds the layer: %s', async (_name, layer) => {
  await showCanvas([layer]);
  dragLayer('badge', 0, 0);
  const edges = () => {
    const { x, width } = seen();
    return [x, x + width].map(Math.round);
  };
  for (const side of [0, 1]) {
    const before = edges();
    const { y, height } = seen();
    const [from = 0, way] = [before[side], side === 0 ? -24 : 24];
    pointer('down', from, y + height / 2);
    pointer('move', from + way, y + height / 2, { ctrlKey: true });
    const shown = edges();
    pointer('up', from + way, y + height / 2, { ctrlKey: true });
    expect(Math.abs((shown[1 - side] ?? 0) - (before[1 - side] ?? 0))).toBeLessThan(2);
    expect(Math.abs((shown[side] ?? 0) - from)).toBeGreaterThan(10);
    await vi.waitFor(() => expect(edges()).toEqual(shown));
  }
});

const part = (id: string, style: object, children: readonly LayerNode[] = []) =>
  box(id, children, { style: { height: '60px', fill: '#f3d9b8', ...style } });
const line = (...children: readonly LayerNode[]) =>
  box('line', children, { layout: { display: 'flex', gap: '10px' } as never, style: { width: '280px' } });

test.each<[string, layer: LayerNode, across: number, down: number, isLoose?: boolean]>([
  ['a card with a share of its row', line(part('badge', { flex: '1' }), part('other', { flex: '1' })), 24, 0],
  ['a column beside a picture', line(part('badge', { flex: '1' }), part('other', { width: '140px' })), 24, 0],
  ['one of two that fill their row', line(part('badge', { width: '50%' }), part('other', { width: '50%' })), 24, 0],
  ['a column with a limit', part('badge', { width: '100%', maxWidth: '50%' }), 24, 0],
  ['a section with a least height', part('badge', { minHeight: '120px', height: undefined }), 0, -24],
  ['a card on the page with a limit', part('badge', { width: '80px', maxWidth: '80px' }), 24, 0, true],
])('a handle gives the size that it shows: %s', async (_name, layer, across, down, isLoose = false) => {
  await showCanvas(isLoose ? [] : [layer], isLoose ? [layer] : [], ['badge']);
  const { x, y, width, height } = seen();
  const [fromX, fromY] = across ? [x + width, y + height / 2] : [x + width / 2, y + height];
  pointer('down', fromX, fromY);
  pointer('move', fromX + across, fromY + down, { ctrlKey: true });
  const shown = seen();
  expect(Math.abs(shown.width - width - across)).toBeLessThan(2);
  expect(Math.abs(shown.height - height - down)).toBeLessThan(2);
  pointer('up', fromX + across, fromY + down, { ctrlKey: true });
  await expectSeenAt(shown);
});

test('a touch of a handle leaves what is selected as it is', async () => {
  await showCanvas([box('card', [part('badge', { width: '90px' })], { style: { height: '200px' } })], [], ['badge']);
  const { x, y, width, height } = seen();
  for (const shiftKey of [false, true]) {
    pointer('down', x + width + 3, y + height + 3, { shiftKey });
    pointer('up', x + width + 3, y + height + 3, { shiftKey });
    await new Promise(requestAnimationFrame);
    await expect.element(page.getByRole('treeitem', { name: 'badge' })).toHaveAttribute('aria-selected', 'true');
  }
});

test('a handle near the edge of the stage follows a hand that leaves it at once', async () => {
  await showCanvas([part('badge', {})], [], ['badge']);
  const { x, y, width, height } = seen();
  pointer('down', x + width, y + height / 2);
  const { left, right, top } = stage().getBoundingClientRect();
  const outside = { clientX: right + 9, clientY: top + y + height / 2, buttons: 1, pointerId: 1, ctrlKey: true };
  stage().dispatchEvent(new PointerEvent('pointerleave', outside));
  expect(Math.abs(seen().width - (right + 9 - left - x))).toBeLessThan(2);
  pointer('up', x, y);
});

test.each(LAYERS)('a layer stays where it is when it is grouped with those beside it: %s', async (_name, layer) => {
  await showCanvas([layer]);
  const before = seen();
  const beside = drawnLayer('badge').parentElement?.querySelectorAll<HTMLElement>('[data-layer-id="other"]') ?? [];
  for (const { dataset } of [drawnLayer('badge'), ...beside]) {
    dragLayer(dataset.layerId ?? '', 0, 0, { ctrlKey: true, shiftKey: dataset.layerId !== 'badge' });
  }
  await userEvent.keyboard('{Control>}g{/Control}');
  const group = () => drawnLayer('badge').parentElement;
  await vi.waitFor(() => expect(group()?.dataset.layerName).toBe('Group'));
  expect(group()?.children).toHaveLength(1 + beside.length);
  const around = boxOnStage(group() as Element);
  expect(before.x - around.x).toBeGreaterThan(-0.5);
  expect(around.x + around.width - before.x - before.width).toBeGreaterThan(-0.5);
  await expectSeenAt(before);
});

test('several layers go together into another container and out of it, and copies leave them where they are', async () => {
  const at = (x: number) => ({ position: 'absolute', x, y: 30, width: '40px', height: '40px', fill: '#c8412b' });
  const card = box('card', [], { style: { x: 340, y: 0, width: '200px', height: '200px', fill: '#f3f3f3' } });
  const { layer } = await showCanvas([shape('a', { style: at(20) }), shape('b', { style: at(80) })], [card]);
  const places = () => ['a', 'b'].map((id) => boxOnStage(drawnLayer(id)).x);
  const holders = () => ['a', 'b'].map((id) => drawnLayer(id).parentElement?.dataset.layerId);
  dragLayer('a', 0, 0);
  dragLayer('b', 0, 0, { shiftKey: true });
  const before = places();
  const way = boxOnStage(drawnLayer('card')).x + 20 - (before[0] ?? 0);
  const { x, y, width, height } = boxOnStage(drawnLayer('a'));
  dragLayer('a', way, 600, {}, true);
  pointer('move', x + width / 2 + way, y + height / 2);
  // Their sign is over the ring of the container, though that came later.
  expect(document.querySelectorAll('.cv-drop-container-ring ~ .cv-flow-ghost')).toHaveLength(2);
  pointer('up', 0, 0);
  await vi.waitFor(() => expect(holders()).toEqual(['card', 'card']));
  expect(places().map(Math.round)).toEqual(before.map((x) => Math.round(x + way)));

  // Copied back into the artboard.
  dragLayer('b', -way, 60, { altKey: true });
  await vi.waitFor(() => expect(document.querySelectorAll('[role="treeitem"]')).toHaveLength(6));
  expect(holders()).toEqual(['card', 'card']);
  expect(layer('card')).toMatchObject({ children: [{ id: 'a' }, { id: 'b' }] });
});

test('Escape takes back a drag and leaves what is selected', async () => {
  const { shell, layer } = await showCanvas([badge(free)]);
  const before = seen();
  dragLayer('badge', 60, 40, {}, true);
  expect(seen()).not.toEqual(before);
  await userEvent.keyboard('{Escape}');
  expect(seen()).toEqual(before);
  pointer('move', 200, 200);
  pointer('up', 200, 200);
  expect(shell.calls).not.toContain('editLayers');
  expect(layer('badge')?.style).toMatchObject(free);
  await expect.element(page.getByRole('treeitem', { name: 'badge' })).toHaveAttribute('aria-selected', 'true');
});

test('what is scaled with others keeps its proportions, but a text still grows with its words', async () => {
  const at = (y: number) => ({ position: 'absolute', x: 40, y, margin: '0' });
  const word = text('word', { style: at(140), typography: { whiteSpace: 'pre' } });
  const lines = text('lines', { style: { ...at(180), width: '80px' } });
  const { layer } = await showCanvas([badge(free), word, lines]);
  dragLayer('badge', 0, 0);
  for (const id of ['word', 'lines']) dragLayer(id, 0, 0, { shiftKey: true });
  const { x, y, width, height } = boxOnStage(document.querySelector('.cv-group-select-box') as Element);
  pointer('down', x + width, y + height);
  pointer('move', x + 2 * width, y + 2 * height);
  pointer('up', x + 2 * width, y + 2 * height);
  await vi.waitFor(() => expect(layer('badge')?.style).toMatchObject({ x: 40, width: '120px', height: '40px' }));
  expect(layer('word')?.style).toEqual(at(220));
  expect(layer('lines')?.style).toEqual({ ...at(300), width: '160px' });
});

const column = { display: 'flex', direction: 'column' };
const FILLED = { fill: '#b5533c' };

test.each([
  ['a button in a column', column, FILLED],
  ['a button in a grid', { display: 'grid' }, FILLED],
  ['a button from the page', column, { ...FILLED, x: 320, y: 0 }],
  ['a button with nothing but an outline', column, { stroke: { color: '#b5533c', width: 1, align: 'inside' } }],
  ['a button with a gradient', column, { gradient: 'linear-gradient(red, blue)' }],
])('where it is dropped %s doesn’t become a bar', async (_name, layout, style) => {
  const card = box('card', [text('title')], { layout: layout as never, style: { height: '200px', fill: '#f3f3f3' } });
  const order = text('order', { style });
  await ('x' in style ? showCanvas([card], [order]) : showCanvas([line(order), card], [], ['order']));
  const [{ x, width }, to] = [boxOnStage(drawnLayer('order')), boxOnStage(drawnLayer('card'))];
  dragLayer('order', to.x - x, to.height / 2);
  await vi.waitFor(() => expect(drawnLayer('order').parentElement?.dataset.layerId).toBe('card'));
  await vi.waitFor(() => expect(boxOnStage(drawnLayer('order')).width).toBeCloseTo(width, 0));
});

test('a label grows with its words in a group and in another container', async () => {
  const style = { position: 'absolute', x: 40, y: 40, margin: '0' };
  const label = text('label', { style, content: 'New', layout: { padding: '12px' } });
  const card = box('card', [], { style: { x: 340, y: 0, width: '200px', height: '200px', fill: '#f3f3f3' } });
  const { layer } = await showCanvas([label], [card]);
  const size = () => boxOnStage(drawnLayer('label'));
  const before = size();
  dragLayer('label', 0, 0);
  await userEvent.keyboard('{Control>}g{/Control}');
  await vi.waitFor(() => expect(drawnLayer('label').parentElement?.dataset.layerName).toBe('Group'));
  await userEvent.dblClick(drawnLayer('label'));
  await userEvent.keyboard('New today{Escape}');
  await vi.waitFor(() => expect(layer('label')).toMatchObject({ content: 'New today' }));
  expect(size().height).toBe(before.height);
  expect(size().width).toBeGreaterThan(before.width + 20);

  await userEvent.keyboard('{Control>}zz{/Control}');
  await vi.waitFor(() => expect(drawnLayer('label').parentElement?.dataset.layerName).toBeUndefined());
  dragLayer('label', boxOnStage(drawnLayer('card')).x + 20 - before.x, 0);
  await vi.waitFor(() => expect(drawnLayer('label').parentElement?.dataset.layerId).toBe('card'));
  expect(layer('label')?.style?.width).toBeUndefined();
});

test('what is drawn from the edge of an artboard inwards lies in it, and what is drawn away from it does not', async () => {
  await showCanvas([]);
  const { x, y } = boxOnStage(document.querySelector('.cv-artboard-shadow-host') as Element);
  const levels = () => Array.from(document.querySelectorAll('[role="treeitem"]'), (one) => one.ariaLevel);
  for (const [way, expected] of [
    [60, ['1', '2']],
    [-60, ['1', '1', '2']],
  ] as const) {
    stage().focus();
    await userEvent.keyboard('r');
    pointer('down', x - 2, y + 40);
    pointer('move', x + way, y + 90);
    pointer('up', x + way, y + 90);
    await vi.waitFor(() => expect(levels()).toEqual(expected));
  }
});

test('a copy is aligned with its original, which stays to be seen', async () => {
  const { layer } = await showCanvas([badge(free)]);
  const before = seen();
  dragLayer('badge', 150, 4, { altKey: true }, true);
  expect(seen()).toEqual(before);
  const [, copy] = drawnLayer('badge').parentElement?.children ?? [];
  expect(copy && boxOnStage(copy)).toMatchObject({ x: before.x + 150, y: before.y });
  // Over the page there is a sign in its place.
  pointer('move', 640, 300, { altKey: true });
  expect(drawnLayer('badge').parentElement?.children).toHaveLength(1);
  pointer('move', 400, 300, { altKey: true });
  pointer('up', 0, 0, { altKey: true });
  await vi.waitFor(() => expect(document.querySelectorAll('[role="treeitem"]')).toHaveLength(3));
  expect(layer('badge')?.style).toMatchObject(free);
});
