/*
 * Checks the colour reader with accepted and refused notations, and the contrast with see-through
 * colours on either side.
 */
import { expect, test } from 'vitest';
import { contrastRatio, parseRgbaColor } from './contrast';

test.each([
  ['#abc', { r: 170, g: 187, b: 204, a: 1 }],
  [' #FF000080 ', { r: 255, g: 0, b: 0, a: 128 / 255 }],
  ['rgb(255 0 0 / 50%)', { r: 255, g: 0, b: 0, a: 0.5 }],
  ['rgba(1.5, 2, 999, .25)', { r: 1.5, g: 2, b: 255, a: 0.25 }],
  ['transparent', { r: 0, g: 0, b: 0, a: 0 }],
  ['rgb(1.2.3, 0, 0)', undefined],
  ['#abcd', undefined],
  ['hsl(0 0% 0%)', undefined],
  ['', undefined],
])('reads the colour %j', (text, color) => {
  expect(parseRgbaColor(text)).toEqual(color);
});

// Half black over white is the grey 127.5, which gives 3.98 as text and 5.28 behind black; a
// background alpha of 0.04 is below the visible bar and gives nothing.
test.each([
  ['#000', '#fff', 21],
  ['#777', '#fff', 4.48],
  ['rgba(0, 0, 0, 0.5)', '#fff', 3.98],
  ['#000', 'rgba(0, 0, 0, 0.5)', 5.28],
  ['#000', 'rgba(0, 0, 0, 0.04)', undefined],
  ['red', '#fff', undefined],
])('the contrast of %j on %j is %j', (fg, bg, ratio) => {
  expect(contrastRatio(fg, bg)).toBe(ratio);
});
