/*
 * Checks the position for a tooltip of 100 by 30 pixels and an anchor of 40 by 20, one row for
 * each rule of the placement.
 */
import { expect, test } from 'vitest';
import { placeTooltip } from './tooltip-placement';

const tip = { width: 100, height: 30 };
const at = (left: number, top: number) => ({ left, top, width: 40, height: 20 });
const room = { width: 800, height: 500, titlebar: null };
/**
 * Ends at 660 of 800 pixels. A tooltip from 670 to 770 must therefore stay below 48, while one
 * from 270 to 370 may rise to 8.
 */
const titlebar = { left: 0, top: 0, width: 660, height: 40 };

test.each([
  ['centred above its anchor', at(300, 200), room, false, [270, 162]],
  ['inside the left edge', at(0, 200), room, false, [8, 162]],
  ['below an anchor at the top', at(300, 10), room, false, [270, 38]],
  ['below when the anchor prefers it', at(300, 200), room, true, [270, 228]],
  ['above in spite of that when there is no room below', at(300, 460), room, true, [270, 422]],
  ['under the window controls', at(700, 60), { ...room, titlebar }, false, [670, 88]],
  ['beside them as usual', at(300, 60), { ...room, titlebar }, false, [270, 22]],
] as const)('a tooltip lies %s', (_, anchor, space, preferBelow, [left, top]) => {
  expect(placeTooltip(anchor, tip, space, preferBelow)).toMatchObject({ left, top });
});
