/*
 * Shows the account's recent activity as a chart and refreshes it while it is on screen. An effect
 * requests a report, stores the answer and then sets a timer for the next round. Retry raises a
 * counter the effect depends on, which ends the running round and starts a new one at once.
 */
import type { ActivityReport } from '@varnok/desktop/shared/service-records';
import { useEffect, useState } from 'react';
import { DelayedStatus } from '../../kit/loading';
import { requestJson } from '../../lib/request-json';
import { ActivityChart } from './activity-chart';
import { readActivityReport } from './activity-grid';

/**
 * Counted from the end of one request to the start of the next, so a slow answer never overlaps
 * with its successor.
 */
const PAUSE_MS = 30_000;

/** The last seven days, kept up to date while they are shown. */
export function UsageActivity() {
  const [report, setReport] = useState<ActivityReport>();
  const [failed, setFailed] = useState(false);
  const [attempt, setAttempt] = useState(0);

  useEffect(() => {
    const end = new AbortController();
    let timer: ReturnType<typeof setTimeout>;
    const load = async () => {
      const answer = await requestActivity(end.signal).catch(() => undefined);
      if (end.signal.aborted) return;
      // A failed refresh keeps the last report, so the chart stays above the message and only a
      // first failure leaves the page without one.
      if (answer) setReport(answer);
      setFailed(!answer);
      timer = setTimeout(() => void load(), PAUSE_MS);
    };
    void load();
    return () => {
      end.abort();
      clearTimeout(timer);
    };
  }, [attempt]);

  return (
    <div aria-busy={!report && !failed}>
      {report && <ActivityChart report={report} />}
      {!report && !failed && <DelayedStatus className="setting-text">Loading activity…</DelayedStatus>}
      {failed && (
        <div className="setting">
          <p role="status">{report ? 'Could not refresh activity.' : 'Activity is unavailable right now.'}</p>
          <button type="button" className="button low" onClick={() => setAttempt(attempt + 1)}>
            Retry
          </button>
        </div>
      )}
    </div>
  );
}

async function requestActivity(signal: AbortSignal): Promise<ActivityReport | undefined> {
  const zone = encodeURIComponent(Intl.DateTimeFormat().resolvedOptions().timeZone);
  return readActivityReport(
    await requestJson(`/api/quota/activity?timeZone=${zone}`, { signal, failure: 'Activity is unavailable.' }),
  );
}
