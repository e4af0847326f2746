/*
 * Checks the three calculations behind the greeting's tone with plain numbers, without a page or a
 * picture.
 */
import { expect, test } from 'vitest';
import { medianLuminance, regionUnder, toneOn } from './greeting-tone';

const pixel = (grey: number, opacity = 255) => [grey, grey, grey, opacity];

test('the middle of what can be seen decides', () => {
  expect(medianLuminance([...pixel(0), ...pixel(255), ...pixel(255)])).toBeCloseTo(1);
  expect(medianLuminance([...pixel(255, 100), ...pixel(0)])).toBe(0);
  expect(medianLuminance(pixel(255, 127))).toBeNull();
});

test.each([
  [1, undefined, 'graphite'],
  [0, undefined, 'light'],
  // White and graphite text are equally legible at about 0.209.
  [0.22, undefined, 'graphite'],
  [0.22, 'light', 'light'],
  [0.2, undefined, 'light'],
  [0.2, 'graphite', 'graphite'],
])('on luminance %d a greeting that was %s is %s', (luminance, current, tone) => {
  expect(toneOn(luminance, current)).toBe(tone);
});

// The picture is scaled by 0.5, the larger of 100/400 and 100/200, to 200 by 100, which cuts 50
// from each side. The left edge is thus 50 / 0.5 = 100 in its own pixels.
test('a wide picture in a square place is cut at both sides', () => {
  const place = { left: 10, top: 20, width: 100, height: 100 };
  const region = regionUnder({ left: 10, top: 20, width: 50, height: 50 }, place, { width: 400, height: 200 });
  expect(region).toEqual({ left: 100, top: 0, width: 100, height: 100 });
});
