/*
 * Checks with a faked clock that a DelayedStatus renders nothing until its 400 ms are over.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { settled, show } from '../testing/show';
import { DelayedStatus } from './loading';

beforeEach(() => {
  // Only these two are faked; whatever else the rendering waits for keeps running on real time.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
});
afterEach(() => {
  vi.useRealTimers();
});

test('a load is only spoken of once it takes noticeably long', async () => {
  const place = await show(<DelayedStatus>Loading chat…</DelayedStatus>);
  await settled(() => vi.advanceTimersByTime(399));
  expect(place.textContent).toBe('');
  await settled(() => vi.advanceTimersByTime(1));
  expect(place.textContent).toBe('Loading chat…');
});
