import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createUpdateSchedule } from './schedule';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const MINUTE = 60_000;

function setUp() {
  let ready: string | undefined;
  const check = vi.fn(async (): Promise<'current' | 'ready'> => 'current');
  const states: string[] = [];
  const schedule = createUpdateSchedule({
    current: '1.0.0',
    check,
    ready: () => ready,
    onState: ({ status, version }) => states.push(version ? `${status} ${version}` : status),
  });
  const stage = (version: string) => {
    check.mockImplementationOnce(async () => {
      schedule.downloading(version);
      ready = version;
      return 'ready';
    });
  };
  return { schedule, check, states, stage };
}

test('looks come hourly, sooner after an error, and end with an update', async () => {
  const { schedule, check, states, stage } = setUp();
  schedule.start(20_000);
  check.mockRejectedValueOnce(new Error('offline'));
  await vi.advanceTimersByTimeAsync(22_000);
  expect(schedule.state).toMatchObject({ status: 'error', checkedAt: expect.any(Number) });
  await vi.advanceTimersByTimeAsync(11 * MINUTE);
  expect(check).toHaveBeenCalledTimes(2);
  await vi.advanceTimersByTimeAsync(50 * MINUTE);
  expect(check).toHaveBeenCalledTimes(2);
  stage('1.1.0');
  await vi.advanceTimersByTimeAsync(16 * MINUTE);
  expect(states.join(', ')).toBe('checking, error, checking, current, checking, downloading 1.1.0, ready 1.1.0');
  await vi.advanceTimersByTimeAsync(24 * 60 * MINUTE);
  expect(await schedule.check()).toMatchObject({ status: 'ready', version: '1.1.0' });
  expect(check).toHaveBeenCalledTimes(3);
});

test('two who ask share one look', async () => {
  const { schedule, check } = setUp();
  await Promise.all([schedule.check(), schedule.check()]);
  expect(check).toHaveBeenCalledOnce();
});

test('waking up and hints look at once, but not for nothing', async () => {
  const { schedule, check } = setUp();
  const looks = async (act: () => void) => {
    check.mockClear();
    act();
    await vi.advanceTimersByTimeAsync(0);
    return check.mock.calls.length;
  };
  expect(await looks(() => schedule.resume())).toBe(1);
  expect(await looks(() => schedule.resume())).toBe(0);
  vi.setSystemTime(Date.now() + 11 * MINUTE);
  expect(await looks(() => schedule.resume())).toBe(1);
  for (const version of ['1.0.0', '0.9.0', 'latest', '../2.0.0']) {
    expect(await looks(() => schedule.hint(version))).toBe(0);
  }
  expect(await looks(() => schedule.hint('1.1.0'))).toBe(1);
  expect(await looks(() => schedule.hint('1.1.0'))).toBe(0);
});
