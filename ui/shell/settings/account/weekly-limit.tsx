/*
 * Shows what is left of the weekly allowance and asks for it again at a fixed interval. The effect
 * stores each answer for Allowance to draw. A failure takes the place of the numbers until a later
 * request succeeds, so no retry button is needed.
 */
import type { WeeklyUsage } from '@varnok/desktop/shared/service-records';
import { useEffect, useState } from 'react';
import { DelayedStatus } from '../../kit/loading';
import { requestWeeklyUsage } from '../../lib/weekly-usage';
import { SettingsGroup, SettingsRow } from '../rows';
import './weekly-limit.css';

const POLL_MS = 15_000;

/** How much of the week's allowance is left. */
export function WeeklyLimit() {
  const [usage, setUsage] = useState<WeeklyUsage>();
  const [failed, setFailed] = useState(false);
  useEffect(() => {
    const end = new AbortController();
    const load = () =>
      requestWeeklyUsage(end.signal).then(
        (answer) => {
          // An answer that arrives after the page was left must not touch its state.
          if (end.signal.aborted) return;
          setUsage(answer);
          setFailed(false);
        },
        () => !end.signal.aborted && setFailed(true),
      );
    void load();
    const timer = setInterval(load, POLL_MS);
    return () => {
      clearInterval(timer);
      end.abort();
    };
  }, []);
  return (
    <SettingsGroup title="Weekly limit">
      {failed ? (
        <SettingsRow title="Could not load usage" text="Retrying…" />
      ) : usage ? (
        <Allowance usage={usage} />
      ) : (
        <div className="setting">
          <DelayedStatus>Loading usage…</DelayedStatus>
        </div>
      )}
    </SettingsGroup>
  );
}

function Allowance({ usage }: { usage: WeeklyUsage }) {
  const { enabled, remaining, resetsAt, unknown, exhausted } = usage;
  if (!enabled) return <SettingsRow title="There is no weekly limit here." />;
  // An exhausted limit can still have a remainder: with 3 percent left, the text says that active
  // requests hold it, and only at 0 that the limit is reached.
  return (
    <div className="setting weekly-limit">
      <div>
        <strong className="number">{percentText(remaining)} remaining</strong>
        {resetsAt && <span className="setting-text">Resets {resetText(resetsAt)}</span>}
      </div>
      <progress aria-label="Weekly usage remaining" max={100} value={remaining} />
      <p className="setting-text">
        Shared between Code and Chat.{unknown > 0 && ' Some usage is still being verified.'}
      </p>
      {exhausted && (
        <p role="status">
          {remaining > 0 ? 'The remaining usage is reserved by active requests.' : 'Weekly limit reached.'}
        </p>
      )}
    </div>
  );
}

/**
 * Takes percent from 0 to 100, while the percent style expects a fraction: 42.5 becomes 0.425 and
 * reads 42.5% in English.
 */
const percentText = (percent: number) =>
  (percent / 100).toLocaleString(undefined, { style: 'percent', maximumFractionDigits: 1 });

const resetText = (time: string) =>
  new Date(time).toLocaleString(undefined, {
    weekday: 'short',
    month: 'short',
    day: 'numeric',
    hour: '2-digit',
    minute: '2-digit',
  });
