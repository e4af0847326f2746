import { box, icon, shape, text } from '@varnok/canvas-core/testing/documents';
import { beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { boxOnStage, drawnLayer, pointer, stage } from '../testing/pointer';
import { showCanvas } from '../testing/show-canvas';

beforeEach(() => page.viewport(1000, 700));

const placed = (x: number, y: number, width: number, height: number) => ({
  position: 'absolute',
  x,
  y,
  width: `${width}px`,
  height: `${height}px`,
});

/** A group with a shape, another group and a thin line in it. */
const logo = (style = {}) =>
  box(
    'logo',
    [
      shape('sun', { style: placed(0, 0, 40, 40) }),
      box('name', [text('word', { style: { ...placed(10, 20, 80, 20), margin: '0' } })], {
        style: placed(60, 20, 100, 60),
      }),
      shape('rule', { style: placed(0, 78, 160, 2) }),
    ],
    { style: { ...placed(20, 20, 160, 80), ...style } },
  );

function dragCorner(more: PointerEventInit = {}, id = 'sun') {
  const { left, top } = stage().getBoundingClientRect();
  const { right, bottom, width, height } = drawnLayer('logo').getBoundingClientRect();
  const [x, y] = [right - left, bottom - top];
  pointer('down', x, y);
  pointer('move', x - 5, y - 5);
  pointer('move', x - width / 2, y - height / 2, more);
  const seen = drawnLayer(id).getBoundingClientRect().width;
  pointer('up', x - width / 2, y - height / 2, more);
  return seen / (width / 2);
}

async function typeSize() {
  for (const [label, value] of Object.entries({ W: '80', H: '40' })) {
    await page.getByRole('textbox', { name: label, exact: true }).fill(value);
    await userEvent.keyboard('{Enter}');
  }
}

const half = {
  logo: { width: '80px', height: '40px' },
  sun: { x: 0, y: 0, width: '20px', height: '20px' },
  name: { x: 30, y: 10, width: '50px', height: '30px' },
  word: { x: 5, y: 10, width: '40px', height: '10px' },
  rule: { x: 0, y: 39, width: '80px', height: '2px' },
};

test('what lies in a group scales with it while its corner is dragged, and is one step to undo', async () => {
  const { layer } = await showCanvas([logo()], [], ['logo']);
  expect(dragCorner()).toBeCloseTo(40 / 160, 1);
  for (const [id, style] of Object.entries(half)) await vi.waitFor(() => expect(layer(id)?.style).toMatchObject(style));
  await userEvent.keyboard('{Control>}z{/Control}');
  await vi.waitFor(() => expect(layer('logo')?.style).toMatchObject({ width: '160px' }));
  expect(layer('word')?.style).toMatchObject({ x: 10, width: '80px' });
});

test('a group keeps its new size when an agent takes something out of it meanwhile', async () => {
  const { shell, layer } = await showCanvas([logo()], [], ['logo']);
  const { x, y, width, height } = boxOnStage(drawnLayer('logo'));
  pointer('down', x + width, y + height);
  pointer('move', x + width / 2, y + height / 2);
  shell.agent((engine, meta) => engine.deleteLayers(['sun'], meta));
  pointer('up', x + width / 2, y + height / 2);
  for (const id of ['logo', 'word'] as const) {
    await vi.waitFor(() => expect(layer(id)?.style).toMatchObject(half[id]));
  }
});

test('what lies in a group, though that is turned, scales with a typed size', async () => {
  const { layer } = await showCanvas([logo({ transform: 'rotate(180deg)' })], [], ['logo']);
  await typeSize();
  for (const [id, style] of Object.entries(half)) await vi.waitFor(() => expect(layer(id)?.style).toMatchObject(style));
});

test.each([['logo'], ['logo,claim']])('with Shift %s scale as a whole: letters, too', async (ids) => {
  const claim = text('claim', { style: { ...placed(30, 30, 90, 20), margin: '0' } });
  const word = text('word', { style: { position: 'absolute', x: 60, y: 20, margin: '0' } });
  const { layer } = await showCanvas(
    [box('logo', [word], { style: placed(20, 20, 160, 80) }), claim],
    [],
    ids.split(','),
  );
  const { offsetWidth: wide } = drawnLayer('word');
  const seen = dragCorner({ shiftKey: true }, 'word');
  expect(seen * 80, 'as it is dragged').toBeCloseTo(wide / 2, -1);
  await vi.waitFor(() => expect(layer('logo')?.style).toMatchObject({ x: 20, width: '80px' }));
  expect(layer('word')?.style).toMatchObject({ x: 30, y: 10 });
  expect(drawnLayer('word').offsetWidth).toBeCloseTo(wide / 2, -1);
  await userEvent.keyboard('{Control>}z{/Control}');
  await vi.waitFor(() => expect(drawnLayer('word').offsetWidth).toBe(wide));
  expect(layer('claim')?.style).toMatchObject({ x: 30, width: '90px' });
});

test.each([
  ['a fill', { fill: '#c8412b' }],
  ['a line above', { borderTop: '1px solid #c8412b' }],
])('a price stays in a group with %s that gets narrower', async (_, style) => {
  const price = text('price', {
    style: { position: 'absolute', x: 120, y: 0, margin: '0' },
    typography: { fontSize: 12, whiteSpace: 'pre' },
  });
  await showCanvas([box('logo', [price], { style: { ...placed(20, 20, 160, 80), ...style } })], [], ['logo']);
  const right = (id: string) => drawnLayer(id).getBoundingClientRect().right;
  await typeSize();
  await vi.waitFor(() => expect(drawnLayer('logo').offsetWidth).toBe(80));
  expect(right('price')).toBeLessThanOrEqual(right('logo') + 1);
});

test('a card keeps what lies on it as it is', async () => {
  const { layer } = await showCanvas([logo({ fill: '#c8412b' })], [], ['logo']);
  dragCorner();
  await vi.waitFor(() => expect(layer('logo')?.style).toMatchObject({ width: '80px' }));
  expect(layer('sun')?.style).toEqual(placed(0, 0, 40, 40));
});

test('what lies freely on an artboard stays where it is while one drags its left side, but for what is locked', async () => {
  const layers = [
    shape('sun', { style: placed(100, 20, 40, 40) }),
    shape('sky', { style: placed(100, 80, 40, 40), locked: true }),
  ];
  const { shell, layer } = await showCanvas(layers, [], ['menu']);
  const before = boxOnStage(drawnLayer('sun'));
  const { x, y, height } = boxOnStage(document.querySelector('.cv-frame-wrap') as Element);
  pointer('down', x, y + height / 2);
  pointer('move', x + 30, y + height / 2);
  expect(boxOnStage(drawnLayer('sun')).x).toBeCloseTo(before.x);
  pointer('up', x + 30, y + height / 2);
  await vi.waitFor(() => expect(shell.engine.snapshot().pages[0]?.frames[0]?.width).toBe(280));
  expect(boxOnStage(drawnLayer('sun')).x).toBeCloseTo(before.x);
  expect(layer('sky')?.style?.x).toBe(100);
});

test('an icon in a row is shown where it will be while one drags its upper side', async () => {
  const { layer } = await showCanvas([box('row', [icon('star', { size: 80 })])], [], ['star']);
  const { x, y, width } = boxOnStage(drawnLayer('star'));
  pointer('down', x + width / 2, y);
  pointer('move', x + width / 2, y + width / 2, { ctrlKey: true });
  expect(boxOnStage(drawnLayer('star')).y).toBeCloseTo(y);
  pointer('up', x + width / 2, y + width / 2, { ctrlKey: true });
  await vi.waitFor(() => expect(layer('star')).toMatchObject({ size: 60 }));
});
