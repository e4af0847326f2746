import { expect, test } from 'vitest';
import { compareVersions } from './versions';

test('versions in their order', () => {
  const ordered = [
    '0.1.23',
    '0.1.99',
    '0.2.0',
    '1.0.0',
    '1.0.0-rc.1',
    '1.2.9',
    '1.2.10',
    '1.2.10-beta',
    '1.2.10-beta.2',
  ];
  for (const [i, a] of ordered.entries()) {
    for (const [j, b] of ordered.entries()) expect(Math.sign(compareVersions(a, b))).toBe(Math.sign(i - j));
  }
  expect(compareVersions('1.2', '1.2.0')).toBe(0);
});
