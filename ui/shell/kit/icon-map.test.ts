import { expect, test } from 'vitest';
import { iconGlyph } from './icon-map';

test('names of the set, old names and own drawings give a glyph that takes its stroke from the wrapper', () => {
  for (const name of ['arrow-left', 'history', 'mountain-flag']) expect(iconGlyph(name)).toMatch(/^<(path|rect|g)/);
  expect(iconGlyph('arrow-left')).not.toMatch(/stroke/);
  // The product's file has lines of text, the set's has a folded corner.
  expect(iconGlyph('file')).toContain('M8.2 8h7.6');
});

test('a name nobody drew gives nothing', () => {
  expect(iconGlyph('arrow right')).toBeUndefined();
  expect(iconGlyph('constructor')).toBeUndefined();
});
