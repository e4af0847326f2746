import { expect, test } from 'vitest';
import { type CodeAppearance, defaultCodeAppearance, readCodeAppearance } from './code-appearance';

const imported = { id: '0f8b2c1e-0000-4000-8000-00000000abcd', name: 'lake.jpg', format: 'jpg' } as const;
const base: CodeAppearance = { background: 'custom', imported, textSize: 'large', threadWidth: 'wide' };

test.each<[string, unknown, Partial<CodeAppearance>]>([
  ['nothing', undefined, {}],
  ['a retired background', { background: 'aurora' }, { background: 'moonlit-ocean' }],
  ['an unknown background', { background: 'constructor' }, {}],
  ['a removed import', { imported: null }, { imported: null, background: 'none' }],
  ['an import with a path for an id', { imported: { ...imported, id: '../../../../etc/passwd-0000-00000000' } }, {}],
  ['one field', { textSize: 'normal' }, { textSize: 'normal' }],
  ['wrong values', { textSize: 'huge', threadWidth: 4, imported: 'x' }, {}],
])('%s', (_, value, change) => {
  expect(readCodeAppearance(value, base)).toEqual({ ...base, ...change });
});

test('a custom background without a file reads as none', () => {
  expect(readCodeAppearance({ background: 'custom' })).toEqual(defaultCodeAppearance);
});
