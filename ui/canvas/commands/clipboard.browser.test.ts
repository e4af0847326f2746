import { findItemInDoc, type LayerNode } from '@varnok/canvas-core/interface';
import { box, text } from '@varnok/canvas-core/testing/documents';
import { beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { showCanvas } from '../testing/show-canvas';

const color = 'rgb(12, 34, 56)';
const card = (id: string) => box(id, [text(`in ${id}`)], { style: { width: '90px', height: '60px', fill: '#eeeeee' } });
const cards = (id: string, children: readonly LayerNode[], typography = {}) =>
  box(id, children, { layout: { display: 'flex', gap: '8px' }, typography });
const order = text('order', { style: { fill: '#b5533c' } });
const hero = box('hero', [text('welcome')], { style: { height: '160px', fill: '#c8412b' } });

/** A page, and beside it two that have no hero, one of them with a container around all. */
async function showPages() {
  const { shell } = await showCanvas([hero, cards('breads', [card('a'), card('b'), order], { color }), text('hours')]);
  const children = [cards('cakes', [card('c'), card('d')]), text('end')];
  const layout = { display: 'flex', direction: 'column' };
  shell.agent((engine, meta) => {
    engine.createFrame({ id: 'other', name: 'other', x: 400, y: 0, width: 300, height: 400, layout, children }, meta);
    const main = box('main', [cards('pies', [card('e')]), card('f')]);
    engine.createFrame({ name: 'third', x: 800, y: 0, width: 300, height: 400, children: [main] }, meta);
  });
  return (id: string): readonly LayerNode[] => {
    const item = findItemInDoc(shell.engine.snapshot(), id);
    const holder = item && 'layer' in item ? item.layer : item?.frame;
    return holder && 'children' in holder ? holder.children : [];
  };
}

async function paste(copied: readonly string[], key: 'c' | 'x', chosen: string) {
  const row = (name: string) => page.getByRole('treeitem', { name, exact: true });
  for (const [at, name] of copied.entries()) await row(name).click({ modifiers: at === 0 ? [] : ['Shift'] });
  await userEvent.keyboard(`{Control>}${key}{/Control}`);
  await row(chosen).click();
  await userEvent.keyboard('{Control>}v{/Control}');
}

beforeEach(() => page.viewport(1000, 700));

test.each<[string, copied: string[], key: 'c' | 'x', chosen: string, holder: string, order: string[]]>([
  ['a section, onto the frame', ['hero'], 'c', 'other', 'other', ['hero copy', 'cakes', 'end']],
  ['a section, onto what holds all others', ['hero'], 'c', 'main', 'main', ['hero copy', 'pies', 'f']],
  ['a section, onto words in a card', ['hero'], 'c', 'in d', 'other', ['cakes', 'hero copy', 'end']],
  ['a card, onto words in a card', ['a'], 'c', 'in c', 'cakes', ['c', 'a copy', 'd']],
  ['words, onto words in a card', ['hours'], 'c', 'in c', 'c', ['in c', 'hours copy']],
  ['several that are cut, onto a card', ['b', 'a'], 'x', 'c', 'cakes', ['c', 'a copy', 'b copy', 'd']],
])('what stood in a flow joins that of another frame: %s', async (_name, copied, key, chosen, holder, order) => {
  const childrenOf = await showPages();
  const names = () => childrenOf(holder).map(({ name }) => name);
  const before = names();
  await paste(copied, key, chosen);
  await vi.waitFor(() => expect(names()).toEqual(order));
  expect(childrenOf(holder).some(({ style }) => style?.position)).toBe(false);
  await userEvent.keyboard('{Control>}z{/Control}');
  await vi.waitFor(() => expect(names()).toEqual(before));
});

test('cards that are cut keep their order where they came from, too, after they were put elsewhere', async () => {
  const childrenOf = await showPages();
  const names = (id: string) => childrenOf(id).map(({ name }) => name);
  await paste(['b', 'a'], 'x', 'c');
  await vi.waitFor(() => expect(names('cakes')).toHaveLength(4));
  await page.getByRole('treeitem', { name: 'hours' }).click();
  await userEvent.keyboard('{Control>}v{/Control}');
  await vi.waitFor(() => expect(names('breads')).toEqual(['order', 'a copy', 'b copy']));
});

test('a button that is cut keeps the colour that it had by its row, and doesn’t become a bar in a column', async () => {
  const childrenOf = await showPages();
  await paste(['order'], 'x', 'cakes');
  await vi.waitFor(() => expect(childrenOf('other')[1]).toMatchObject({ name: 'order copy' }));
  const [, copy] = childrenOf('other');
  expect(copy?.typography).toEqual({ color });
  expect(copy?.style).toMatchObject({ alignSelf: 'flex-start' });
});

test('words that are copied after a layer take its place', async () => {
  const { shell } = await showCanvas([hero]);
  const change = (...types: string[]) =>
    navigator.clipboard.dispatchEvent(Object.assign(new Event('clipboardchange'), { types }));
  await page.getByRole('treeitem', { name: 'hero' }).click();
  await userEvent.keyboard('{Control>}c{/Control}');
  change();
  await userEvent.keyboard('{Control>}v{/Control}');
  await vi.waitFor(() => expect(shell.calls).toEqual(['open', 'pasteLayers']));
  change('text/plain');
  await userEvent.keyboard('{Control>}v{/Control}');
  expect(shell.calls).toEqual(['open', 'pasteLayers']);
});
