import { expect, test } from 'vitest';
import { icon, shape, text } from '../testing/documents';
import { getLayerNumericBounds, parsePx, readLineHeight } from './layer-box';

test.each<[unknown, number | null]>([
  [12, 12],
  [Number.POSITIVE_INFINITY, null],
  [' 24px ', 24],
  ['-3.5', -3.5],
  ['40PX', 40],
  ...['+4', '.5', '5.', '1e3', '2em', '50%', 'auto', '', null, {}].map((value): [unknown, null] => [value, null]),
])('parsePx(%j) is %j', (value, pixels) => {
  expect(parsePx(value)).toBe(pixels);
});

test('lines are so many pixels high, or a share of their letters', () => {
  expect(['38', 24, '34px', '1.4', 2, 'normal'].map(readLineHeight)).toEqual([
    '38px',
    '24px',
    '34px',
    '1.4',
    2,
    'normal',
  ]);
});

test.each([
  [text('', { content: 'Hello', typography: { fontSize: 20 } }), { x: 0, y: 0, width: 62, height: 28 }],
  [text('', { content: '' }), { x: 0, y: 0, width: 24, height: 23 }],
  [text('', { content: 'a\nb', style: { width: '90px' } }), { x: 0, y: 0, width: 90, height: 46 }],
  [icon('', { size: 0, style: { width: '90px', top: '4px' } }), { x: 0, y: 4, width: 20, height: 20 }],
  [shape('', { style: { x: 3, left: '9px', height: '0' } }), { x: 3, y: 0, width: 160, height: 1 }],
])('the box of %o is estimated', (layer, bounds) => {
  expect(getLayerNumericBounds(layer)).toEqual(bounds);
});
