import { expect, test } from 'vitest';
import { isValidImageMarks, type MarkItem } from './marks-record';

const style = { color: '#652bda', width: 8, opacity: 1 };
const corner = {
  points: [
    [0, 0],
    [10000, 10000],
  ] as MarkItem['points'],
};
const zone = (letter: number): MarkItem => ({ kind: 'rectangle', ...corner, zone: letter });
const ink = (points: number): MarkItem => ({ kind: 'ink', points: Array.from({ length: points }, () => [1, 1]) });
const fill: MarkItem = {
  kind: 'fill',
  ...corner,
  style,
  mask: { width: 512, height: 512, bits: `${'A'.repeat(43691)}=` },
};

test.each<[string, boolean, MarkItem[], object?]>([
  ['four zones in any order', true, [3, 1, 0, 2].map(zone)],
  ['a fifth zone', false, [0, 1, 2, 3, 4].map(zone)],
  ['a letter used twice', false, [zone(1), zone(1)]],
  ['a letter after Z', false, [zone(26)]],
  ['ink in the default style', true, [ink(4096)]],
  ['a stroke that is too long', false, [ink(4097)]],
  ['too much ink in all', false, [...Array.from({ length: 4 }, () => ink(4096)), ink(1)]],
  ['a line without a style', false, [{ kind: 'line', ...corner }]],
  ['pressure on an eraser', false, [{ ...ink(1), kind: 'erase', style, pressure: [1] }]],
  ['pressure for some points only', false, [{ ...ink(2), pressure: [1] }]],
  ['five full fills', true, Array.from({ length: 5 }, () => fill)],
  ['a sixth', false, Array.from({ length: 6 }, () => fill)],
  ['a point outside the picture', false, [{ ...ink(1), points: [[10001, 0]] }]],
  ['half a unit', false, [{ ...ink(1), points: [[5.5, 0]] }]],
  ['no items', false, []],
  ['a foreign id', false, [zone(0)], { id: 'abc' }],
  ['a picture without width', false, [zone(0)], { width: 0 }],
])('%s: %s', (_, valid, items, changes = {}) => {
  const marks = { id: '123e4567-e89b-12d3-a456-426614174000', width: 100, height: 50, items, ...changes };
  expect(isValidImageMarks(marks)).toBe(valid);
});
