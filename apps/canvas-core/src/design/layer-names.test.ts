import { expect, test } from 'vitest';
import type { FieldMap, LayerNode } from '../document/types';
import { box, icon, path, shape, text } from '../testing/documents';
import { prepareAgentLayer } from './layer-names';

const unnamed = { name: 'div', tag: 'div' };
const namesOf = (node: LayerNode): unknown =>
  node.kind === 'frame' ? [node.name, ...node.children.map(namesOf)] : node.name;
const words = (content: string) => text('t', { name: 'span', tag: 'span', content });

test.each<[string, LayerNode, unknown]>([
  [
    'a button by its label',
    box('b', [icon('i', { name: 'icon' }), words('Sign in')], { name: 'button', tag: 'button' }),
    ['Button Sign in', 'star', 'Sign in'],
  ],
  [
    'shapes by the section around them',
    box('b', [shape('s', { name: 'shape' }), path('p', { name: 'svg' })], { name: 'Hero', tag: 'section' }),
    ['Hero', 'Rectangle Hero', 'Illustration Hero'],
  ],
  ['a row of texts by its words', box('b', [words('One '), words('two')], unnamed), ['One two', 'One', 'two']],
  [
    'a box by its text',
    box('b', [words('Buy now')], { ...unnamed, layout: { display: 'flex' } }),
    ['Row Buy now', 'Buy now'],
  ],
  ['a link by its text once', text('t', { name: 'a', tag: 'a', content: 'More' }), 'Link More'],
  ['nothing but space', words('  '), 'Word spacing'],
  ['no text', words(''), 'Empty text'],
  ['a long text by its beginning', words('x'.repeat(60)), 'x'.repeat(48)],
])('names %s', (_, node, names) => {
  expect(namesOf(prepareAgentLayer(node, false))).toEqual(names);
});

test('a section lends its name to a layer without one', () => {
  expect(prepareAgentLayer(box('b', [words('Buy')], unnamed), false, undefined, 'Header').name).toBe('Header');
  expect(prepareAgentLayer(box('b', [], { name: 'Own', tag: 'div' }), false, undefined, 'Pricing').name).toBe('Own');
});

test('a portrait beside a text that grows stays round', () => {
  const portrait = (style: FieldMap) => shape('s', { shape: 'ellipse', style: { width: '44px', ...style } });
  const row = box('b', [words('Hi'), portrait({ height: '44px' }), portrait({ height: '9px' })], {
    layout: { display: 'flex' },
  });
  const { children } = prepareAgentLayer(row, false) as typeof row;
  expect(children.map(({ style }) => style?.flexShrink)).toEqual([undefined, 0, undefined]);
});

const button = (style: FieldMap, layout: FieldMap = {}) =>
  box('b', [icon('i'), words('Buy')], { name: 'Buy', tag: 'button', style, layout });

test.each<[string, LayerNode, 'content' | 'authored' | undefined, FieldMap]>([
  ['grows with its label', button({ width: '120px' }, { padding: '8px 16px' }), undefined, { width: 'max-content' }],
  [
    'keeps its size as the least without padding',
    button({ width: '120px', height: 40 }),
    undefined,
    { minWidth: '120px', width: 'max-content', minHeight: '40px' },
  ],
  ['keeps an authored size', button({ width: '120px' }), 'authored', { width: '120px' }],
  ['keeps a relative size', button({ width: '50%' }), undefined, { width: '50%' }],
  ['grows when asked to', button({ width: '50%' }), 'content', { width: 'max-content' }],
  [
    'stays when it has two labels',
    box('b', [words('a'), words('b')], { tag: 'button', style: { width: '9px' } }),
    undefined,
    { width: '9px' },
  ],
])('a button on the page %s', (_, node, sizing, style) => {
  expect(prepareAgentLayer(node, true, sizing).style).toEqual(style);
  expect(prepareAgentLayer(node, false, sizing).style).toEqual(node.style);
});
