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
/** Milliseconds until the pointer has arrived. */
async function pointTo(x: number, y: number): Promise<number> {
  const start = performance.now();
  await indicator.show(CASHBOOK.area, 'Varnok · <b>Cash</b>', false, { x, y });
  return performance.now() - start;
}

test('words and pointer lie over the display of the window, and follow it to another', async () => {
  await pointTo(300, 200);
  const [overlay] = shown();
  const read = `(() => {
    const { x, y } = document.querySelector('#pointer').getBoundingClientRect();
    return [document.querySelector('#pill').innerText, Math.round(x), Math.round(y)];
  })()`;
  expect([overlay?.visible, await overlay?.page.evaluate(read)]).toEqual([true, ['Varnok · <b>Cash</b>', 299, 199]]);
  expect(await pointTo(400, 300)).toBeGreaterThan(200);

  await indicator.show(NOTES.area, 'Notes', true, { x: 1280 + 300, y: 150 });
  expect(shown().map(({ bounds }) => bounds.x)).toEqual([1280]);
  indicator.clear();
  expect(shown()).toEqual([]);
});

test('nothing moves for whoever has asked for that', async () => {
  windows.reducedMotion = true;
  await pointTo(300, 200);
  const before = await shown()[0]?.page.evaluate('document.getAnimations().length');
  const still = shown()[0]?.page.evaluate(`paint({ text: '', paused: false, point: { x: 900, y: 700 } })
    .then(() => document.getAnimations().length)`);
  expect([before, await still]).toEqual([0, 0]);
});
