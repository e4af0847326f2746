import { expect, test, vi } from 'vitest';
import { toWorld } from './scene';
import { clampStageView, fitCreateView, restingView, viewShowing, zoomAt } from './stage-view';

const stage = { width: 1000, height: 700 };
const view = { x: 500, y: 350, scale: 1 };

test('what lies under the pointer stays there while one zooms, within limits', () => {
  const corner = { x: 990, y: 10 };
  const near = zoomAt(view, 1.6, corner, stage);
  expect(toWorld(near, corner)).toEqual({
    x: expect.closeTo(toWorld(view, corner).x, 6),
    y: expect.closeTo(toWorld(view, corner).y, 6),
  });
  expect([zoomAt(view, 9, corner, stage).scale, zoomAt(view, 0.1, corner, stage).scale]).toEqual([2.5, 0.25]);
});

test('the world always covers the stage, whatever size that has', () => {
  expect(clampStageView({ x: 99_999, y: -99_999, scale: 1 }, stage)).toEqual({ x: 10_832, y: -5407, scale: 1 });
  expect(clampStageView(view, { width: 0, height: 0 })).toBe(view);
});

test.each([
  ['few are shown as large as they are', [{ x: -115, y: -97 }], { x: 500, y: 350, scale: 1 }],
  [
    'many are made small',
    [
      { x: -1115, y: -97 },
      { x: 885, y: -97 },
    ],
    { x: 500, y: 350, scale: 952 / 2230 },
  ],
  [
    'one at the end of the world doesn’t take the others out of sight',
    [
      { x: -115, y: -97 },
      { x: -115, y: -97 },
      { x: 10_480, y: -97 },
    ],
    { x: 500, y: 350, scale: 0.25 },
  ],
])('fitting: %s', (_, nodes, { x, y, scale }) => {
  expect(fitCreateView(nodes, stage)).toEqual({
    x: expect.closeTo(x, 6),
    y: expect.closeTo(y, 6),
    scale: expect.closeTo(scale, 6),
  });
});

test('a view moves no further than it has to, and leaves room for the zoom buttons', () => {
  const half = { width: 71, height: 71 };
  expect(viewShowing(view, { x: 0, y: 0 }, half, stage)).toBe(view);
  expect(viewShowing(view, { x: 480, y: 0 }, half, stage)).toEqual({ ...view, x: 500 - 55 });
  expect(viewShowing(view, { x: 0, y: 260 }, half, stage)).toEqual({ ...view, y: 350 - 29 });
});

test('a view rests on whole pixels of the screen', () => {
  vi.stubGlobal('devicePixelRatio', 2);
  expect(restingView({ x: 10.3, y: -4.8, scale: 0.7 })).toEqual({ x: 10.5, y: -5, scale: 0.7 });
  const resting = { x: 10.5, y: 3, scale: 0.7 };
  expect(restingView(resting)).toBe(resting);
  vi.unstubAllGlobals();
});
