import { box } from '@varnok/canvas-core/testing/documents';
import { expect, test } from 'vitest';
import { type FlowItem, flowAxis, flowIndexes, flowInsertion, placesAround } from './flow-insertion';

const item = (index: number, left: number, top: number): FlowItem => ({
  index,
  rect: { left, top, width: 100, height: 40 },
});
const container = { left: 0, top: 0, width: 400, height: 400 };
const flex = (flexDirection: string, flexWrap = 'nowrap', direction = 'ltr') => ({
  display: 'flex',
  flexDirection,
  flexWrap,
  direction,
});

test('a container lines up its children in rows, columns or both', () => {
  const wrapped = [item(0, 0, 0), item(1, 0, 40)];
  expect(flowAxis(flex('row', 'wrap'), wrapped)).toEqual({ axis: 'grid', reversed: false });
  expect(flowAxis(flex('column-reverse'), wrapped)).toEqual({ axis: 'column', reversed: true });
  expect(flowAxis(flex('row', 'nowrap', 'rtl'), wrapped)).toEqual({ axis: 'row', reversed: true });
  const grid = { ...flex('row'), display: 'grid' };
  expect(flowAxis(grid, [item(0, 0, 0), item(1, 120, 0)]).axis).toBe('row');
  expect(flowAxis(grid, [item(0, 0, 0), item(1, 120, 0), item(2, 0, 60)]).axis).toBe('grid');
  expect(flowAxis(grid, [item(0, 0, 0)]).axis).toBe('column');
});

test('what comes from the top of a column goes between the two that the pointer is between', () => {
  const items = [item(0, 0, 50), item(1, 0, 100), item(2, 0, 150)];
  const found = flowInsertion({
    axis: 'column',
    reversed: false,
    items,
    pointer: { x: 10, y: 145 },
    container,
  });
  expect(found).toEqual({
    index: 2,
    indicator: { orientation: 'horizontal', left: 0, top: 144, width: 100, height: 2 },
  });
});

test.each([
  ['before the first of a row', { axis: 'row', reversed: false }, 10, 0],
  ['behind the last of a row', { axis: 'row', reversed: false }, 390, 2],
  ['before the first on screen, which is the last', { axis: 'row', reversed: true }, 10, 2],
  ['behind the last on screen, which is the first', { axis: 'row', reversed: true }, 390, 0],
  ['beside the nearest of a grid', { axis: 'grid', reversed: false }, 190, 2],
] as const)('the place %s', (_name, { axis, reversed }, x, index) => {
  const items = reversed ? [item(0, 120, 0), item(1, 0, 0)] : [item(0, 0, 0), item(1, 120, 0)];
  const input = { axis, reversed, items, container };
  expect(flowInsertion({ ...input, pointer: { x, y: 20 } }).index).toBe(index);
});

test('a card that is dragged by less than its own size stays in its place of a grid', () => {
  const items = [item(0, 0, 0), item(1, 120, 0), item(2, 0, 60)].map((one) => ({ ...one, stays: one.index !== 0 }));
  const grid = { axis: 'grid', reversed: false } as const;
  const indexes = (x: number, y: number) => placesAround({ x, y }, items, grid).map(({ index }) => index);
  expect([indexes(70, 38), indexes(70, 62)]).toEqual([[0], [1, 2]]);
});

test.each([
  ['out of one row into the end of another', ['x', 'y'], undefined, false, [4, 5]],
  ['together within their own', ['a', 'c'], 'd', false, [2, 2]],
  ['nowhere, being there', ['b', 'c'], 'd', false, [2, 2]],
  ['as copies beside their originals', ['b', 'c'], 'd', true, [3, 4]],
])('several layers go %s', (_name, ids, nextId, isCopy, indexes) => {
  const children = ['a', 'b', 'c', 'd'].map((id) => box(id));
  const isSame = ids.join() === 'b,c' && !isCopy;
  expect(flowIndexes({ children, nextId }, ids, isCopy)).toEqual({ indexes, isSame });
});
