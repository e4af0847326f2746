import type { CreateSessionSummary } from '@varnok/desktop/shared/service-records';

/** A conversation or a Create session, as the history lists it. */
export type HistoryEntry = CreateSessionSummary;

interface RecencyGroup {
  name: string;
  entries: HistoryEntry[];
}

/** Midnight that began the day, so many days before. A calendar day may have 23 or 25 hours. */
export function startOfDay(now: number, daysBefore = 0): number {
  const day = new Date(now);
  return new Date(day.getFullYear(), day.getMonth(), day.getDate() - daysBefore).getTime();
}

/** Entries under the day they were last used on, in the order in which they come. */
export function groupByRecency(entries: readonly HistoryEntry[], now = Date.now()): RecencyGroup[] {
  const days = [
    ['Today', startOfDay(now)],
    ['Yesterday', startOfDay(now, 1)],
    ['Previous 7 days', startOfDay(now, 7)],
  ] as const;
  const groups = new Map<string, HistoryEntry[]>();
  for (const entry of entries) {
    const used = Date.parse(entry.updated_at);
    const name = days.find(([, start]) => used >= start)?.[0] ?? 'Older';
    const group = groups.get(name);
    if (group) group.push(entry);
    else groups.set(name, [entry]);
  }
  return [...groups].map(([name, group]) => ({ name, entries: group }));
}
