import type { ActivityDay, ActivityReport, Time, WeeklyUsage } from '@varnok/desktop/shared/service-records';
import * as v from 'valibot';
import { json, Refusal, type SignedInRoutes } from './http/answer';
import { isWithin, listOf, type Store } from './store';

const HOUR_MS = 3_600_000;
const DAY_MS = 24 * HOUR_MS;
const WEEK_MS = 7 * DAY_MS;
const KEPT_MS = 8 * DAY_MS;
/** A Monday, 09:00 UTC. */
const FIRST_RESET = Date.UTC(2024, 0, 1, 9);
/** Requests are counted by the quarter of an hour, in which no time zone changes its hour or day. */
const SLOT_MS = HOUR_MS / 4;

const slot = v.object({
  account: v.string(),
  /** Start of the quarter of an hour. */
  at: v.number(),
  kind: v.picklist(['chat', 'code']),
  requests: v.number(),
});
export type UsageSlot = v.InferOutput<typeof slot>;

export interface Usage {
  routes: SignedInRoutes;
  /** Counts a request, unless the weekly allowance is used up: then it answers when that starts anew. */
  take: (account: string) => Promise<Time | undefined>;
  forget: (account: string) => Promise<void>;
}

/** `weekly` is how many requests an account has a week; without it there is no limit. */
export async function openUsage(store: Store, weekly: number | undefined, now: () => number): Promise<Usage> {
  const usage = await store.open('usage', (stored) => v.parse(v.object({ slots: listOf(slot) }), stored ?? {}));
  const ofAccount = (account: string) => usage.value.slots.filter((entry) => entry.account === account);
  const state = (account: string) => weeklyUsage(ofAccount(account), weekly, now());
  const count = (account: string, kind: UsageSlot['kind']) =>
    usage.change((draft) => {
      const at = Math.floor(now() / SLOT_MS) * SLOT_MS;
      draft.slots = draft.slots.filter((entry) => isWithin(KEPT_MS, entry.at, now()));
      const same = draft.slots.find((entry) => entry.account === account && entry.kind === kind && entry.at === at);
      if (same) same.requests++;
      else draft.slots.push({ account, at, kind, requests: 1 });
    });
  return {
    routes: {
      // The application tells of each message in Code, where nothing is refused.
      'POST /api/quota/code': async ({ account }) => {
        await count(account, 'code');
        return json();
      },
      'GET /api/quota': ({ account }) => json(state(account)),
      'GET /api/quota/activity': ({ account, url }) => {
        const zone = url.searchParams.get('timeZone') ?? '';
        const report = activity(ofAccount(account), zone, now());
        if (!report) throw new Refusal(400, 'This time zone is not known.');
        return json(report);
      },
    },
    async take(account) {
      const { exhausted, resetsAt } = state(account);
      if (exhausted) return resetsAt;
      await count(account, 'chat').catch((error: unknown) => {
        console.error(error);
        // Without a limit it is only a number for the user to look at.
        if (weekly) throw new Error('Couldn’t verify your usage. Try again shortly.');
      });
      return undefined;
    },
    forget: (account) =>
      usage.change((draft) => {
        draft.slots = draft.slots.filter((entry) => entry.account !== account);
      }),
  };
}

export function weeklyUsage(slots: readonly UsageSlot[], weekly: number | undefined, now: number): WeeklyUsage {
  const start = now - ((((now - FIRST_RESET) % WEEK_MS) + WEEK_MS) % WEEK_MS);
  const used = slots.filter(({ at }) => at >= start && at <= now).reduce((sum, { requests }) => sum + requests, 0);
  const remaining = weekly ? Math.max(0, 100 - (100 * used) / weekly) : 100;
  return {
    enabled: weekly !== undefined,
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
