/*
 * Drives the indicator through test windows and runs scripts in the overlay's page to see what is
 * shown there and what moves. Each test gets new windows, which are ended after it.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { CASHBOOK, NOTES } from '../../../../tests/support/windows-desktop';
import { type TestWindows, testWindows } from '../../../../tests/support/windows-only';
import { createIndicator, type Indicator } from './indicator';

let windows: TestWindows;
let indicator: Indicator;
beforeEach(() => {
  windows = testWindows(1);
  indicator = createIndicator({ windows, mark: 'none' });
});
afterEach(() => windows.end());

const shown = () => windows.overlays('Varnok Computer indicator');
/**
 * The tags must appear as plain characters, because the page sets the text as `textContent`.
 */
const pointTo = (x: number, y: number) => indicator.show(CASHBOOK.area, 'Varnok · <b>Cash</b>', false, { x, y });

test('words and pointer lie over the display of the window, and follow it to another', async () => {
  const read = `(() => {
    const { x, y } = document.querySelector('#pointer').getBoundingClientRect();
    return [document.querySelector('#pill').innerText, Math.round(x), Math.round(y)];
  })()`;
  for (const [x, y] of [
    [300, 200],
    [400, 300],
  ] as const) {
    await pointTo(x, y);
    const [overlay] = shown();
    const words = 'Varnok · <b>Cash</b>';
    // The pointer has a margin of -1px, so its box starts one pixel up and left of the point: 300,
    // 200 is read as 299, 199.
    expect([overlay?.visible, await overlay?.page.evaluate(read)]).toEqual([true, [words, x - 1, y - 1]]);
  }

  // This area is on the display that begins at 1280, so the first overlay is closed and just one
  // remains.
  await indicator.show(NOTES.area, 'Notes', true, { x: 1280 + 300, y: 150 });
  expect(shown().map(({ bounds }) => bounds.x)).toEqual([1280]);
  indicator.clear();
  expect(shown()).toEqual([]);
});

test.each([
  ['frame and pointer move', false, ['frame', 'pointer']],
  ['nothing moves for whoever has asked for that', true, []],
])('%s', async (_, reducedMotion, moving) => {
  windows.reducedMotion = reducedMotion;
  // Gives the pointer a place to glide from; a first paint sets it down without an animation.
  await pointTo(300, 200);
  // `paint` isn't awaited, so that its glide is still running when the animations are listed. The
  // turning border belongs to a pseudo-element, whose target is reported as `frame`.
  const seen = shown()[0]?.page.evaluate(`(() => {
    void paint({ text: '', paused: false, point: { x: 900, y: 700 } });
    return document.getAnimations().filter((one) => !(one instanceof CSSTransition)).map(({ effect }) => effect.target.id);
  })()`);
  expect(await seen).toEqual(moving);
});
