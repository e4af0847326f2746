import { expect, test } from 'vitest';
import { activity, type UsageSlot, weeklyUsage } from './usage';

const slot = (time: string, requests = 1, kind: UsageSlot['kind'] = 'chat'): UsageSlot => ({
  account: 'a',
  at: Date.parse(time),
  kind,
  requests,
});

test('the allowance starts anew every Monday at nine', () => {
  const slots = [slot('2026-03-02T08:45:00Z', 400), slot('2026-03-02T09:00:00Z', 5), slot('2026-04-01T00:00:00Z', 9)];
  expect(weeklyUsage(slots, 1000, Date.parse('2026-03-02T08:59:00Z'))).toMatchObject({
    remaining: 60,
    resetsAt: '2026-03-02T09:00:00.000Z',
  });
  expect(weeklyUsage(slots, 1000, Date.parse('2026-03-02T09:10:00Z'))).toEqual({
    enabled: true,
    remaining: 99.5,
    resetsAt: '2026-03-09T09:00:00.000Z',
    unknown: 0,
    exhausted: false,
  });
  const spent = [slot('2026-03-03T00:00:00Z', 5000)];
  expect(weeklyUsage(spent, 1000, Date.parse('2026-03-04T00:00:00Z'))).toMatchObject({ remaining: 0, exhausted: true });
  expect(weeklyUsage(spent, undefined, Date.parse('2026-03-04T00:00:00Z'))).toMatchObject({
    enabled: false,
    exhausted: false,
  });
});

test.each([
  // A quarter of an hour off the full ones; the clock of Berlin skips an hour on the 29th.
  { zone: 'Asia/Kathmandu', first: '2026-03-24', today: '2026-03-30', hour: 2, placed: ['2026-03-29', 5] },
  { zone: 'Europe/Berlin', first: '2026-03-23', today: '2026-03-29', hour: 22, placed: ['2026-03-29', 1] },
  { zone: 'America/Los_Angeles', first: '2026-03-23', today: '2026-03-29', hour: 13, placed: ['2026-03-28', 17] },
])('requests are placed by the clock of $zone', ({ zone, first, today, hour, placed: [date, at] }) => {
  const slots = [
    slot('2026-03-29T00:00:00Z', 2),
    slot('2026-03-29T00:00:00Z', 1, 'code'),
    slot('2026-03-20T00:00:00Z'),
  ];
  const report = activity(slots, zone, Date.parse('2026-03-29T20:30:00Z'));
  expect(report?.todayHour).toBe(hour);
  expect([report?.days.length, report?.days[0]?.date, report?.days[6]?.date]).toEqual([7, first, today]);
  const busy = report?.days.filter(({ hours }) => hours.some(Boolean));
  expect(busy).toEqual([{ date, chat: 2, code: 1, hours: Array.from({ length: 24 }, (_, i) => (i === at ? 3 : 0)) }]);
});

test('an unknown time zone has no report', () => {
  expect(activity([], 'Mars/Olympus', 0)).toBeUndefined();
});
