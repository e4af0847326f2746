import { expect, test } from 'vitest';
import { EMPTY_HISTORY, redoStep, remember, undoStep } from './mark-history';
import type { MarkItem } from './marks-record';

const dot = (x: number): MarkItem => ({ kind: 'ink', points: [[x, 0]] });

test('128 changes can be undone; what is older, or came with the picture, goes mark by mark', () => {
  let items: readonly MarkItem[] = [];
  let history = EMPTY_HISTORY;
  for (let x = 0; x < 129; x += 1) {
    history = remember(history, items);
    items = [...items, dot(x)].slice(-3);
  }
  const latest = items;
  for (let step = 0; step < 128; step += 1) ({ history, items } = undoStep(history, items) ?? { history, items });
  expect(items).toEqual([dot(0)]);
  ({ history, items } = undoStep(history, items) ?? { history, items });
  expect(items).toEqual([]);
  expect(undoStep(history, items)).toBeUndefined();

  for (let step = redoStep(history, items); step; step = redoStep(history, items)) ({ history, items } = step);
  expect(items).toEqual(latest);
  expect(redoStep(remember(history, items), [])).toBeUndefined();
});
