import { expect, test } from 'vitest';
import { humanizeLayerName, layoutLabel } from './inspector-labels';
import { parseOpacity, parsePxLength, pxList, readableColor } from './inspector-values';

test.each([
  ['12', 12],
  ['-3.5px', -3.5],
  ['.5PX', 0.5],
  ['', Number.NaN],
  ['1rem', Number.NaN],
  ['1e9', Number.NaN],
  ['Infinity', Number.NaN],
  ['12 px', Number.NaN],
])('"%s" as a length', (text, length) => {
  expect(parsePxLength(text)).toBe(length);
});

test('what is typed and drawn is read as people mean it', () => {
  expect([pxList('8 12'), pxList('1rem  4')]).toEqual(['8px 12px', '1rem 4px']);
  expect(['50%', '0.25', '150%', '-0.1', 'x'].map(parseOpacity)).toEqual([0.5, 0.25, undefined, undefined, undefined]);
  expect(['rgb(200, 65, 43)', 'rgba(0, 0, 0, 0)', 'rgba(1, 2, 3, 0.5)', 'Mixed'].map(readableColor)).toEqual([
    '#c8412b',
    'transparent',
    'rgba(1, 2, 3, 0.5)',
    'Mixed',
  ]);
  expect(humanizeLayerName('lucide:arrow-up_right')).toBe('Arrow Up Right');
  expect([layoutLabel('inline-flex', 'row-reverse'), layoutLabel(undefined, 'column')]).toEqual(['Row', 'Stack']);
});
