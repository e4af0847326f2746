import type { LayerNode } from '@varnok/canvas-core/interface';
import { box, shape, text } from '@varnok/canvas-core/testing/documents';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { boxOnStage, dragLayer, drawnLayer, pointer, stage } from '../testing/pointer';
import { showCanvas } from '../testing/show-canvas';
import { TEXT_FONT } from './text-color';

type Layers = readonly LayerNode[];

const sized = (width: number | string, height: number, more: Readonly<Record<string, unknown>> = {}) => ({
  width: typeof width === 'number' ? `${width}px` : width,
  height: `${height}px`,
  fill: '#f3d9b8',
  ...more,
});
const card = (id: string, children: Layers = [], style = sized(80, 60)) =>
  box(id, children, { style, layout: { display: 'flex', direction: 'column' } as never });
const row = (id: string, children: Layers, layout: object = {}, style: Readonly<Record<string, unknown>> = {}) =>
  box(id, children, { style, layout: { display: 'flex', gap: '12px', ...layout } as never });
const section = (id: string, height: number, children: Layers = [], width: number | string = '100%') =>
  box(id, children, { style: sized(width, height) });
const word = (id: string) => text(id, { style: { margin: '0' } });
const free = { position: 'absolute', x: 8, y: 8 };

const cards = row('cards', [card('a'), card('b'), card('c')]);
const grid = row('grid', [card('a'), card('b'), card('c'), card('d')], { display: 'grid', gridColumns: '1fr 1fr' });
const header = row('header', [
  word('logo'),
  row('nav', [word('shop'), word('visit')]),
  card('order', [], sized(60, 24)),
]);
const list = (id: string, children: Layers) =>
  box(id, children, {
    style: sized(100, 60 + 40 * children.length),
    layout: { display: 'flex', direction: 'column', padding: '8px' } as never,
  });
const note = (id: string) => card(id, [], sized(84, 70, { fill: '#fff' }));
const board = row('board', [list('todo', [note('x'), note('y')]), list('doing', [note('z')]), list('done', [])]);
const offer = (id: string, ...tags: Layers) => list(id, [word(`text-${id}`), ...tags]);
const offers = row('offers', [offer('a', card('tag', [], sized(30, 12, free))), offer('b')]);
const stack = [section('hero', 90, [cards]), section('news', 70), section('end', 50, [], '80%')];
const tagged = row('cards', [
  box('a', [row('rows', [card('x', [], sized(60, 40))]), card('tag', [], sized(30, 12, free))], {
    style: { position: 'relative', width: '120px', height: '90px' },
  }),
  card('b'),
]);

const pair = [row('group', [card('a'), card('b')]), card('c')];
const news = box('news', [word('new'), row('cards', pair)], {});
const item = (id: string) => box(`item-${id}`, [card(id, [], sized('100%', 60))], { style: { width: '80px' } });
const wide = section(
  'story',
  90,
  [box('inner', [row('pair', [card('tale', [], sized(230, 80)), card('fact', [], sized(40, 80))])], {})],
  300,
);
const heroWith = (photo: object) =>
  row('hero', [
    card('intro', [word('title')]),
    box('photo', [card('seal', [], sized(40, 20, { position: 'absolute', x: -15, y: 30 }))], {
      style: sized(120, 90, { position: 'relative', ...photo }),
    }),
  ]);
const hero = heroWith({});

beforeEach(() => page.viewport(1000, 700));

/** What is where, as "container(child child)". */
const outline = (list: Layers): string =>
  list
    .map(({ id, style, ...more }) => {
      const inside = 'children' in more && more.children.length > 0 ? `(${outline(more.children)})` : '';
      return `${id}${style?.position === 'absolute' ? '*' : ''}${inside}`;
    })
    .join(' ');

test.each<[string, Layers, [what: string, onto: string, at?: number, key?: object], expected: string]>([
  ['the next card', [cards], ['a', 'b', 0.2], 'cards(b a c)'],
  ['the last card', [cards], ['a', 'c', 0.2], 'cards(b c a)'],
  ['the first card', [cards], ['c', 'a', 0.8], 'cards(c a b)'],
  [
    'a card of a row from the right',
    [row('cards', cards.children, {}, { extraCss: { direction: 'rtl' } })],
    ['a', 'b'],
    'cards(b a c)',
  ],
  ['a card, into which Ctrl puts it', [cards], ['a', 'b', 0.5, { ctrlKey: true }], 'cards(b(a) c)'],
  ['the card below it in a grid', [grid], ['b', 'd', 0.2], 'grid(a c d b)'],
  ['the links of a header', [header], ['order', 'nav'], 'header(logo order nav(shop visit))'],
  ['a panel with room for it', [row('cards', [card('a'), card('b', [], sized(160, 200))])], ['a', 'b'], 'cards(b(a))'],
  ['the next section', stack, ['hero', 'news'], 'news hero(cards(a b c)) end'],
  ['a card in the section before it', stack, ['news', 'b'], 'news hero(cards(a b c)) end'],
  ['a wider section', stack, ['end', 'news'], 'hero(cards(a b c)) end news'],
  [
    'a card of another row',
    [cards, row('more', [card('x', [], sized(90, 50))])],
    ['x', 'b', 0.2],
    'cards(a x b c) more',
  ],
  [
    'a card that it fits into',
    [cards, row('more', [card('x', [], sized(40, 20))])],
    ['x', 'b'],
    'cards(a b(x) c) more',
  ],
  ['a card of the next column', [board], ['x', 'z', 0.8], 'board(todo(y) doing(z x) done)'],
  ['an empty column', [board], ['x', 'done'], 'board(todo(y) doing(z) done(x))'],
  ['a card like the one with the tag', [offers], ['tag', 'b'], 'offers(a(text-a) b(text-b tag*))'],
  ['a card beside their group', [news], ['group', 'c'], 'news(new cards(c group(a b)))'],
  ['a card in a group that has no ground', [row('cards', pair)], ['c', 'b', 0.2], 'cards(group(a c b))'],
  [
    'the next item of a list, which its card fills',
    [row('list', [item('a'), item('b')])],
    ['item-a', 'b'],
    'list(item-b(b) item-a(a))',
  ],
  [
    'the next card, though it fills most of its section',
    [wide, section('end', 50)],
    ['tale', 'fact'],
    'story(inner(pair(fact tale))) end',
  ],
  [
    'the ground beside its picture, which would cut it off',
    [heroWith({ overflow: 'hidden' })],
    ['seal', 'hero', 0.75],
    'hero(intro(title) photo) seal*',
  ],
  ['the row under a tag', [tagged], ['tag', 'x'], 'cards(a(rows(x) tag*) b)'],
])('what is dragged onto %s', async (_name, children, [what, onto, at = 0.5, keys = {}], expected) => {
  const { shell } = await showCanvas(children, [], [what]);
  drag(what, onto, at, keys);
  await vi.waitFor(() => expect(outline(shell.engine.snapshot().pages[0]?.frames[0]?.children ?? [])).toBe(expected));
});

test.each<[string, Layers, what: string, way: number]>([
  ['a seal beside its picture', [hero], 'seal', -15],
  ['a word on the card that it was written on', [hero, card('note', [], sized(30, 12, free))], 'note', 9],
])('what lies free stays so: %s', async (_name, children, what, way) => {
  const { shell, layer } = await showCanvas(children, [], [what]);
  const shown = () => outline(shell.engine.snapshot().pages[0]?.frames[0]?.children ?? []);
  const [before, place] = [shown(), layer(what)?.style?.x];
  dragLayer(what, way, 0, { ctrlKey: false });
  await vi.waitFor(() => expect(layer(what)?.style?.x).not.toBe(place));
  expect(shown()).toBe(before);
});

test.each<[string, LayerNode, LayerNode]>([
  [
    'of a card in a row',
    card('a', [shape('photo', { style: { height: '30px', fill: '#c8412b' } })]),
    row('more', [card('b')]),
  ],
  [
    'as high as its row in a plain card',
    row('a', [shape('photo', { style: { width: '100%', fill: '#c8412b' } }), card('x')]),
    box('more', [shape('b', { style: sized('100%', 90) })]),
  ],
  [
    'with a frame around it in a row',
    card('a', [box('photo', [shape('inside', { style: { height: '30px', fill: '#c8412b' } })])]),
    row('more', [card('b')]),
  ],
])('a picture that is only a ground is still seen: one %s', async (_name, from, to) => {
  await showCanvas([from, to], [], ['photo']);
  const { height } = boxOnStage(drawnLayer('photo'));
  drag('photo', 'more', 0.5, {});
  await vi.waitFor(() => expect(drawnLayer('photo').parentElement).toBe(drawnLayer('more')));
  const now = boxOnStage(drawnLayer('photo'));
  expect(now.height).toBeCloseTo(height, 0);
  expect(now.width).toBeGreaterThan(40);
});

test('a card that goes into another row gets as much room there as the others', async () => {
  const equal = (id: string) =>
    box(id, [word(`text-${id}`)], { style: { flex: '1', height: '60px', fill: '#f3d9b8' } });
  const rowOf = (id: string, ...ids: string[]) => row(id, ids.map(equal), {}, { width: '300px' });
  await showCanvas([rowOf('one', 'a', 'b'), rowOf('two', 'c', 'd')], [], ['a']);
  drag('a', 'd', 0.2, {});
  await vi.waitFor(() => expect(drawnLayer('a').parentElement).toBe(drawnLayer('two')));
  const [a, d] = ['a', 'd'].map((id) => boxOnStage(drawnLayer(id)).width);
  expect(a).toBeCloseTo(d ?? 0, 0);
});

test('a section from the page gets a place between those of an artboard', async () => {
  const loose = box('loose', [], { style: { ...sized(300, 80), x: 400, y: 0 } });
  const { shell } = await showCanvas(stack, [loose], ['loose']);
  drag('loose', 'news', 0.3, {});
  const shown = () => outline(shell.engine.snapshot().pages[0]?.frames[0]?.children ?? []);
  await vi.waitFor(() => expect(shown()).toBe('hero(cards(a b c)) loose news end'));
});

function drag(what: string, onto: string, at: number, keys: object) {
  const place = (id: string): [number, number] => {
    const { x, y, width, height } = boxOnStage(drawnLayer(id));
    return [x + width * at, y + height * at];
  };
  const [from, to] = [place(what), place(onto)];
  pointer('down', ...from);
  pointer('move', (from[0] + to[0]) / 2, (from[1] + to[1]) / 2, keys);
  pointer('move', ...to, keys);
  pointer('up', ...to, keys);
}

test('a text on the page can be read in both appearances, and on the card that it is put into', async () => {
  const style = sized(240, 200, { ...free, fill: '#101010' });
  const sign = text('sign', { typography: { color: 'light-dark(#111113, #fafafa)' } });
  const board = box('board', [sign], { style: { x: 0, y: 500, fill: '#ffffff' } });
  const { shell } = await showCanvas([box('card', [], { style })], [board]);
  stage().focus();
  await userEvent.keyboard('t');
  pointer('down', 20, 200);
  pointer('up', 20, 200);
  await userEvent.keyboard('Soup{Enter}');
  const { layers = [] } = shell.engine.snapshot().pages[0] ?? {};
  const id = layers.at(-1)?.id ?? '';
  onTestFinished(() => document.documentElement.removeAttribute('style'));
  for (const [appearance, color] of Object.entries({ dark: 'rgb(250, 250, 250)', light: 'rgb(17, 17, 19)' })) {
    document.documentElement.style.colorScheme = appearance;
    expect(getComputedStyle(drawnLayer(id)).color).toBe(color);
    expect(getComputedStyle(drawnLayer('sign')).color).toBe('rgb(17, 17, 19)');
  }
  dragLayer(id, boxOnStage(drawnLayer('card')).x + 40, 0);
  await vi.waitFor(() => expect(drawnLayer('card').contains(drawnLayer(id))).toBe(true));
  expect(getComputedStyle(drawnLayer(id)).color).toBe('rgb(250, 250, 250)');
  // Below the card there is the light ground of its artboard.
  const { height } = boxOnStage(drawnLayer('card'));
  dragLayer(id, 0, height);
  await vi.waitFor(() => expect(getComputedStyle(drawnLayer(id)).color).toBe('rgb(17, 17, 19)'));
  dragLayer(id, 0, -height);
  await vi.waitFor(() => expect(getComputedStyle(drawnLayer(id)).color).toBe('rgb(250, 250, 250)'));
  dragLayer(id, -boxOnStage(drawnLayer('card')).x - 40, 0);
  await vi.waitFor(() => expect(drawnLayer('card').contains(drawnLayer(id))).toBe(false));
  expect(getComputedStyle(drawnLayer(id)).color).toBe('rgb(17, 17, 19)');
});

test('words on a dark shape stay light when it comes along, and can be read beside it', async () => {
  const shade = shape('shade', { style: { ...sized(120, 60, { fill: '#101010' }), x: 400, y: 50 } });
  const typography = { fontFamily: TEXT_FONT, color: '#fafafa' };
  const { layer } = await showCanvas(
    [],
    [shade, text('soup', { style: { x: 430, y: 60 }, typography })],
    ['shade', 'soup'],
  );
  dragLayer('shade', -300, 0);
  await vi.waitFor(() => expect(layer('soup')?.style).toMatchObject({ position: 'absolute' }));
  expect(layer('soup')?.typography).toMatchObject(typography);
  // With Shift it is moved alone.
  dragLayer('soup', 0, 200, { shiftKey: true });
  await vi.waitFor(() => expect(layer('soup')?.typography).toMatchObject({ color: '#111113' }));
});
