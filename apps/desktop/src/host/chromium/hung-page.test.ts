import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Session } from './devtools-pipe';
import { freeWhenHung } from './hung-page';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('only a page that has been silent for long loses its script', async () => {
  let busy = 0;
  const sent = vi.fn(async (method: string) => {
    if (method === 'Runtime.evaluate') await new Promise((resolve) => setTimeout(resolve, busy));
    return {};
  });
  const stop = freeWhenHung({ send: sent } as unknown as Session);
  const ended = () => sent.mock.calls.filter(([method]) => method === 'Runtime.terminateExecution').length;
  busy = 15_000;
  await vi.advanceTimersByTimeAsync(60_000);
  expect(ended()).toBe(0);
  busy = 1e9;
  await vi.advanceTimersByTimeAsync(60_000);
  expect(ended()).toBeGreaterThan(0);
  stop();
});
