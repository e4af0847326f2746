import type { ActivityDay, ActivityReport } from '@varnok/desktop/shared/service-records';
import { isRecord } from '@varnok/desktop/shared/values';

const HOURS = 6;
export const dayParts = [
  { name: 'Night', icon: 'moon' },
  { name: 'Morning', icon: 'sunrise' },
  { name: 'Afternoon', icon: 'sun' },
  { name: 'Evening', icon: 'sunset' },
] as const;

export const DAYS = 7;
const TODAY = DAYS - 1;

/** Column 0 to 6, the last one today; row 0 the day's bar, 1 to 4 its parts. */
export interface GridCell {
  column: number;
  row: number;
}

export const isCell = (a: GridCell | undefined, column: number, row: number) => a?.column === column && a.row === row;

export const dayTotal = ({ code, chat }: Pick<ActivityDay, 'code' | 'chat'>) => code + chat;

/** Requests in one part of a day, counted from row 1. */
export const partTotal = ({ hours }: ActivityDay, row: number) =>
  hours.slice((row - 1) * HOURS, row * HOURS).reduce((sum, count) => sum + count, 0);

/** The last row of a column: today has no parts that are still to come. */
export const lastRow = (column: number, todayHour: number) =>
  column === TODAY ? Math.floor(todayHour / HOURS) + 1 : dayParts.length;

/** The cell an arrow key leads to; nothing for another key. */
export function cellAfterKey({ column, row }: GridCell, key: string, todayHour: number): GridCell | undefined {
  const steps: Record<string, readonly [number, number]> = {
    ArrowLeft: [-1, 0],
    ArrowRight: [1, 0],
    ArrowUp: [0, -1],
    ArrowDown: [0, 1],
  };
  const step = steps[key];
  if (!step) return undefined;
  const next = Math.max(0, Math.min(TODAY, column + step[0]));
  return { column: next, row: Math.max(0, Math.min(lastRow(next, todayHour), row + step[1])) };
}

/** Percent of the bar's height. One request among thousands can still be seen. */
export const barHeight = (total: number, most: number) => (total > 0 ? Math.max(4, (100 * total) / most) : 0);

/** Percent of the Code colour in a cell. */
export const cellStrength = (count: number, most: number) => (count > 0 ? 18 + 82 * Math.sqrt(count / most) : 0);

export const countText = (count: number) => count.toLocaleString();
export const requestsText = (count: number) => `${countText(count)} ${count === 1 ? 'request' : 'requests'}`;

/** The service has already chosen the day; the zone of this computer must not shift it. */
const dateText = (date: string, format: Intl.DateTimeFormatOptions) =>
  new Date(`${date}T00:00:00Z`).toLocaleDateString(undefined, { ...format, timeZone: 'UTC' });

export const weekday = ({ date }: ActivityDay) => dateText(date, { weekday: 'short' });
export const shortLabel = (day: ActivityDay, column: number) => (column === TODAY ? 'today' : weekday(day));
export const longLabel = ({ date }: ActivityDay, column: number) =>
  column === TODAY ? 'Today' : dateText(date, { weekday: 'short', month: 'short', day: 'numeric' });

export function readActivityReport(value: unknown): ActivityReport | undefined {
  if (!isRecord(value) || !Array.isArray(value.days) || typeof value.todayHour !== 'number') return undefined;
  const days = value.days.filter(isActivityDay);
  return days.length === DAYS ? { days, todayHour: value.todayHour } : undefined;
}

function isActivityDay(day: unknown): day is ActivityDay {
  return (
    isRecord(day) &&
    typeof day.date === 'string' &&
    typeof day.code === 'number' &&
    typeof day.chat === 'number' &&
    Array.isArray(day.hours) &&
    day.hours.every((count) => typeof count === 'number')
  );
}
