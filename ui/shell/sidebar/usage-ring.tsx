/*
 * Draws the remaining share of the week as a ring with a label, and opens a native popover with
 * the same share and the reset time. One bounded number feeds label, ring and bar, so they can't
 * disagree. The two formatters are plain functions of their arguments, apart from the default for
 * now.
 */
import type { WeeklyUsage } from '@varnok/desktop/shared/service-records';
import { type CSSProperties, useId } from 'react';
import { onFirstUse } from '../lib/on-first-use';
import { timeDistance } from '../lib/time-distance';
import './usage-ring.css';

/** Whole percent, and tenths for the last one. */
export function usagePercentLabel(value: number): string {
  // From one upwards the value is cut, so 42.7 reads 42% and 100% appears only when nothing is
  // used; below one, 0.44 reads 0.4%.
  return value >= 1 ? `${Math.floor(value)}%` : `${(Math.round(value * 10) / 10).toFixed(1)}%`;
}

const MINUTE = 60_000;
const resetTimeFormat = onFirstUse(
  () =>
    new Intl.DateTimeFormat('en-GB', {
      weekday: 'short',
      day: 'numeric',
      month: 'short',
      hour: '2-digit',
      minute: '2-digit',
    }),
);

/** "Mon 4 May, 09:00 · in 2 days"; without the second part once it has passed. */
export function formatResetTime(time: string, now = Date.now()): string {
  const at = Date.parse(time);
  // Formatting an invalid date would throw and take the whole ring with it.
  if (Number.isNaN(at)) return time;
  const day = resetTimeFormat().format(at);
  if (at <= now) return day;
  // Less than a minute ahead counts as a full one, so ten seconds read as 1 minute. The no-break
  // spaces keep the distance together on one line.
  return `${day} · ${timeDistance(Math.max(at - now, MINUTE)).replaceAll(' ', '\u00a0')}`;
}

/** What is left of the weekly allowance; opens into when it begins anew. */
export function UsageRing({ usage }: { usage: Pick<WeeklyUsage, 'remaining' | 'resetsAt'> }) {
  const id = useId();
  // Bounded before use: 120 becomes 100 and -5 becomes 0. The circle has a pathLength of 100, so
  // the value is the length of its dash as it stands.
  const value = Math.max(0, Math.min(100, usage.remaining));
  const label = usagePercentLabel(value);
  const left = { '--left': `${value}%` } as CSSProperties;
  return (
    <div className="usage-ring">
      <button type="button" aria-label="Weekly usage" popoverTarget={id}>
        <svg className="ring" width="28" height="28" viewBox="0 0 32 32" aria-hidden="true">
          <circle cx="16" cy="16" r="12" />
          <circle cx="16" cy="16" r="12" pathLength="100" strokeDasharray={`${value} 100`} />
        </svg>
        <span className="usage-pill" style={left} aria-hidden="true">
          {label}
        </span>
      </button>
      <div id={id} className="popover" popover="auto" role="dialog" aria-labelledby={`${id}-title`}>
        <h3 id={`${id}-title`}>Weekly usage</h3>
        <p>
          <b>{label}</b> left
        </p>
        <div className="usage-bar" style={left} aria-hidden="true" />
        <small>Resets {formatResetTime(usage.resetsAt)}</small>
      </div>
    </div>
  );
}
