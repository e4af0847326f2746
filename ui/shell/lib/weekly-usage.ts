import type { WeeklyUsage } from '@varnok/desktop/shared/service-records';
import { isRecord } from '@varnok/desktop/shared/values';
import { requestJson } from './request-json';

const FAILURE = 'Could not load usage.';

/** How much of the account's weekly allowance is left. */
export async function requestWeeklyUsage(signal?: AbortSignal): Promise<WeeklyUsage> {
  const usage = readWeeklyUsage(await requestJson('/api/quota', { signal, failure: FAILURE }));
  if (!usage) throw new Error(FAILURE);
  return usage;
}

function readWeeklyUsage(value: unknown): WeeklyUsage | undefined {
  if (!isRecord(value) || typeof value.remaining !== 'number') return undefined;
  return {
    enabled: value.enabled === true,
    remaining: Math.max(0, Math.min(100, value.remaining)),
    resetsAt: typeof value.resetsAt === 'string' ? value.resetsAt : '',
    unknown: typeof value.unknown === 'number' ? value.unknown : 0,
    exhausted: value.exhausted === true,
  };
}
