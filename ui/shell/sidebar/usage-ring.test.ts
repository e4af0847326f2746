/*
 * Checks the two text helpers of the usage ring without drawing it, with a fixed now for the reset
 * times.
 */
import { expect, test } from 'vitest';
import { formatResetTime, usagePercentLabel } from './usage-ring';

test('the last percent shows its tenths', () => {
  // Tenths are rounded, not cut: 0.25 becomes 2.5 tenths, then 3.
  expect([100, 99.9, 1.9, 0.5, 0.25, 0].map(usagePercentLabel)).toEqual(['100%', '99%', '1%', '0.5%', '0.3%', '0.0%']);
});

const HOUR = 3_600_000;
test.each([
  [40 * HOUR, ' · in\u00a02\u00a0days'],
  [35 * HOUR, ' · in\u00a035\u00a0hours'],
  [HOUR / 3, ' · in\u00a020\u00a0minutes'],
  [10_000, ' · in\u00a01\u00a0minute'],
  [-HOUR, ''],
])('a reset %i ms from now', (ahead, ending) => {
  const now = Date.UTC(2030, 4, 6, 12);
  const text = formatResetTime(new Date(now + ahead).toISOString(), now);
  // Day and hour depend on the time zone of the machine, so only their form is compared.
  expect(text).toMatch(/^[A-Z][a-z]{2},? \d+ May,? \d\d:\d\d/);
  expect(text.replace(/^.*?\d\d:\d\d/, '')).toBe(ending);
});

test('a time that cannot be read is shown as it came', () => {
  expect(formatResetTime('soon')).toBe('soon');
});
