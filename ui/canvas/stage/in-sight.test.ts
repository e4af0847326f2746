import { frame } from '@varnok/canvas-core/testing/documents';
import { expect, test } from 'vitest';
import { isInSight } from './in-sight';

test.each([
  ['a card inside', { x: 20, y: 20, width: 100, height: 60 }, true],
  ['a card of which only an edge peeks in', { x: 390, y: 20, width: 100, height: 60 }, false],
  ['a card of which a good part is seen', { x: 360, y: 20, width: 100, height: 60 }, true],
  ['a section wider than the screen', { x: -300, y: 0, width: 1200, height: 200 }, true],
  ['a card below the screen', { x: 20, y: 300, width: 100, height: 60 }, false],
])('what counts as seen in a screen: %s', (_name, box, isSeen) => {
  expect(isInSight(box, frame('screen', [], { width: 400, height: 300 }))).toBe(isSeen);
});
