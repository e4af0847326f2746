/*
 * Checks the pure view calculations of `image-zoom` with one picture larger than the viewport and
 * one smaller.
 */
import { expect, test } from 'vitest';
import { fitImage, moveImage, pressImageKey, START_VIEW, turnWheel, zoomImage } from './image-zoom';

/**
 * Less the margin of 32 this leaves 800 by 600, so the large picture fits at 800 / 4000 = 0.2.
 */
const viewport = { width: 832, height: 632 };
const large = { natural: { width: 4000, height: 3000 }, viewport };
const small = { natural: { width: 100, height: 100 }, viewport };

test('the whole picture fits, and is never enlarged for it', () => {
  expect([fitImage(large).zoom, fitImage(small).zoom]).toEqual([0.2, 1]);
});

test('the point under the pointer stays while zooming, up to the limits', () => {
  expect(zoomImage(START_VIEW, small, 1.2, { x: 100, y: 0 })).toMatchObject({ zoom: 1.2, x: -20, fit: false });
  expect(zoomImage({ ...START_VIEW, zoom: 6.5 }, small, 6.5 * 1.25).zoom).toBe(8);
  let view = START_VIEW;
  for (let turn = 0; turn < 100; turn += 1) view = turnWheel(view, small, { deltaY: 3, deltaMode: 2 }, { x: 5, y: 5 });
  expect(view.zoom).toBe(0.05);
});

test('the picture can’t be lost', () => {
  // The small picture is narrower than the viewport, so the limits are half the viewport: 832 / 2
  // and 632 / 2.
  expect(moveImage(START_VIEW, small, { x: 9000, y: -9000 })).toMatchObject({ x: 416, y: -316 });
  expect(pressImageKey(START_VIEW, small, 'ArrowLeft')).toMatchObject({ x: 40, fit: false });
  expect(pressImageKey(START_VIEW, small, 'a')).toBeUndefined();
});
