import { expect, test } from 'vitest';
import { isValidCanvasId } from './ids';

test.each([
  ['lyr_0123456789ab', true],
  [`abcd_${'x'.repeat(48)}`, true],
  [`abcd_${'x'.repeat(49)}`, false],
  ['CNV_123456', false],
  ['cnv_12.34', false],
  ['cnv_../x', false],
  ['cnv_1234\n', false],
])('%s is an id: %s', (id, valid) => {
  expect(isValidCanvasId(id)).toBe(valid);
});
