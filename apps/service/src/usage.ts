import type { ActivityDay, ActivityReport, WeeklyUsage } from '@varnok/desktop/shared/service-records';
import * as v from 'valibot';
import { json, Refusal, type SignedInRoutes } from './http/answer';
import { isWithin, listOf, type Store } from './store';

const HOUR_MS = 3_600_000;
const DAY_MS = 24 * HOUR_MS;
const WEEK_MS = 7 * DAY_MS;
const KEPT_MS = 8 * DAY_MS;
/** A Monday, 09:00 UTC. */
const FIRST_RESET = Date.UTC(2024, 0, 1, 9);
const WEEKLY_UNITS = 1000;
/** Requests are counted by the quarter of an hour, in which no time zone changes its hour or day. */
const SLOT_MS = HOUR_MS / 4;

const slot = v.object({
  account: v.string(),
  /** Start of the quarter of an hour. */
  at: v.number(),
  kind: v.picklist(['chat', 'code']),
  requests: v.number(),
  units: v.number(),
});
export type UsageSlot = v.InferOutput<typeof slot>;

export interface Usage {
  routes: SignedInRoutes;
  /** Notes a request and what it takes from the weekly allowance. */
  count: (account: string, kind: UsageSlot['kind'], units: number) => Promise<void>;
  forget: (account: string) => Promise<void>;
}

export async function openUsage(store: Store, now: () => number): Promise<Usage> {
  const usage = await store.open('usage', (stored) => v.parse(v.object({ slots: listOf(slot) }), stored ?? {}));
  const ofAccount = (account: string) => usage.value.slots.filter((entry) => entry.account === account);
  return {
    routes: {
      'GET /api/quota': ({ account }) => json(weeklyUsage(ofAccount(account), now())),
      'GET /api/quota/activity': ({ account, url }) => {
        const zone = url.searchParams.get('timeZone') ?? '';
        const report = activity(ofAccount(account), zone, now());
        if (!report) throw new Refusal(400, 'This time zone is not known.');
        return json(report);
      },
    },
    count: (account, kind, units) =>
      usage.change((draft) => {
        const at = Math.floor(now() / SLOT_MS) * SLOT_MS;
        draft.slots = draft.slots.filter((entry) => isWithin(KEPT_MS, entry.at, now()));
        const same = draft.slots.find((entry) => entry.account === account && entry.kind === kind && entry.at === at);
        if (same) {
          same.requests++;
          same.units += units;
        } else draft.slots.push({ account, at, kind, requests: 1, units });
      }),
    forget: (account) =>
      usage.change((draft) => {
        draft.slots = draft.slots.filter((entry) => entry.account !== account);
      }),
  };
}

export function weeklyUsage(slots: readonly UsageSlot[], now: number): WeeklyUsage {
  const start = now - ((((now - FIRST_RESET) % WEEK_MS) + WEEK_MS) % WEEK_MS);
  const used = slots.filter(({ at }) => at >= start && at <= now).reduce((sum, { units }) => sum + units, 0);
  const remaining = Math.max(0, 100 - (100 * used) / WEEKLY_UNITS);
  return {
    enabled: true,
    remaining,
    resetsAt: new Date(start + WEEK_MS).toISOString(),
    unknown: 0,
    exhausted: remaining === 0,
  };
}

/** The last seven calendar days of the time zone, or nothing when there is no such zone. */
export function activity(slots: readonly UsageSlot[], timeZone: string, now: number): ActivityReport | undefined {
  let clock: Intl.DateTimeFormat;
  try {
    clock = new Intl.DateTimeFormat('en-CA', { timeZone, dateStyle: 'short', timeStyle: 'short', hourCycle: 'h23' });
  } catch {
    return undefined;
  }
  const placeOf = (time: number) => {
    const [date = '', clockTime = ''] = clock.format(time).split(', ');
    return { date, hour: Number(clockTime.slice(0, 2)) };
  };
  const today = placeOf(now);
  const days = Array.from({ length: 7 }, (_, index): ActivityDay => {
    // Calendar days, counted where all of them have 24 hours.
    const date = new Date(Date.parse(today.date) - (6 - index) * DAY_MS).toISOString().slice(0, 10);
    return { date, code: 0, chat: 0, hours: Array<number>(24).fill(0) };
  });
  for (const { at, kind, requests } of slots) {
    const { date, hour } = placeOf(at);
    const day = days.find((entry) => entry.date === date);
    if (!day || at > now) continue;
    day[kind] += requests;
    day.hours[hour] = (day.hours[hour] ?? 0) + requests;
  }
  return { days, todayHour: today.hour };
}
