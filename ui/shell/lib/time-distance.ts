import { onFirstUse } from './on-first-use';

const MINUTE = 60_000;
const words = onFirstUse(() => new Intl.RelativeTimeFormat('en', { numeric: 'auto' }));

/** So many milliseconds ahead, or ago when negative: "in 2 days", "5 minutes ago". */
export function timeDistance(time: number): string {
  const minutes = Math.abs(time) / MINUTE;
  const say = (count: number, unit: 'minute' | 'hour' | 'day') =>
    words().format(Math.sign(time) * Math.round(count), unit);
  if (minutes < 60) return say(minutes, 'minute');
  // Up to a day and a half the hours say more.
  return minutes < 2160 ? say(minutes / 60, 'hour') : say(minutes / 1440, 'day');
}
