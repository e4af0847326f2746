/*
 * Shows the installed versions and how the desktop app's updates stand. The update state is asked
 * for once and then pushed by the desktop bridge; buttons only start an action, and its outcome
 * arrives as a later state. A clock renewed every minute keeps the age of the last check current.
 */
import type { PreferencesSnapshot, UpdateState } from '@varnok/desktop/shared/desktop-records';
import { isRecord } from '@varnok/desktop/shared/values';
import { useEffect, useState } from 'react';
import { code, desktop } from '../bridge';
import { timeDistance } from '../lib/time-distance';
import { SettingsGroup, SettingsRow, SettingsWait } from './rows';
import { usePreferences } from './use-preferences';

const MINUTE_MS = 60_000;
/** An older check is repeated when the page opens. */
const FRESH_MS = 10 * MINUTE_MS;

export function AboutSettings() {
  const { prefs, error } = usePreferences();
  const { state, busy, restart } = useUpdates();
  const codeVersion = useCodeVersion();
  const now = useMinutes();
  // Undefined means no answer yet and waits; null is an answer, that updates are off, and is
  // shown.
  if (!prefs || state === undefined) return <SettingsWait error={error}>Loading settings…</SettingsWait>;

  const status = updateStatusText(state, prefs, now);
  // An empty status and a false `busy` are filtered out before joining, so no stray separator
  // appears.
  const parts = [`Version ${prefs.version}`, status, busy && 'Code is still working; restart when it finishes.'];
  return (
    <SettingsGroup>
      <SettingsRow title="Varnok Desktop" text={<span role="status">{parts.filter(Boolean).join(' · ')}</span>}>
        {state?.status === 'ready' && (
          <button type="button" className="button" onClick={() => void restart()}>
            Restart to update
          </button>
        )}
        {state && mayCheck(state) && (
          <button type="button" className="button" onClick={checkForUpdates}>
            {state.status === 'error' ? 'Try again' : 'Check for updates'}
          </button>
        )}
      </SettingsRow>
      <SettingsRow
        title="Varnok Code"
        text={codeVersion ? `Version ${codeVersion} · Shared with the terminal` : 'Shared with the terminal'}
      />
    </SettingsGroup>
  );
}

/** How the page's updates stand; null without an update schedule, nothing before the first answer. */
function useUpdates() {
  const [state, setState] = useState<UpdateState | null>();
  const [busy, setBusy] = useState(false);
  useEffect(() => {
    let mounted = true;
    // A new state also takes away the notice that Code is still working.
    const show = (next: UpdateState | null) => {
      setState(next);
      setBusy(false);
    };
    // Subscribed before the first state is asked for, so a change in between is not missed.
    const stop = desktop.update.onState(show);
    void desktop.update
      .state()
      .catch(() => null)
      .then((first) => {
        if (!mounted) return;
        show(first);
        // Without an earlier check the time counts as 0, which is far older than ten minutes, so a
        // check starts. One made four minutes ago is left alone.
        if (first && mayCheck(first) && Date.now() - (first.checkedAt ?? 0) > FRESH_MS) checkForUpdates();
      });
    return () => {
      mounted = false;
      stop();
    };
  }, []);
  // A restart that fails counts as 'none' and leaves the page as it is; only 'busy' brings up the
  // notice.
  const restart = async () => {
    const answer = await desktop.update.restart().catch(() => 'none');
    if (answer === 'busy') setBusy(true);
  };
  return { state, busy, restart };
}

/**
 * No check may start while one is running, during a download or once an update is ready.
 */
const mayCheck = ({ status }: UpdateState) => status === 'idle' || status === 'current' || status === 'error';

function checkForUpdates() {
  // What comes of it arrives as the next state.
  desktop.prefs.checkForUpdates().catch(() => {});
}

function useCodeVersion() {
  const [version, setVersion] = useState('');
  useEffect(() => {
    let mounted = true;
    // When the call fails or gives no version, the text stays empty and the row shows no number.
    code.call('host.info').then(
      (info) => mounted && isRecord(info) && typeof info.version === 'string' && setVersion(info.version),
      () => {},
    );
    return () => {
      mounted = false;
    };
  }, []);
  return version;
}

/** The time, renewed every minute. */
function useMinutes() {
  // Passed as a function, so the clock is read for the first render only and then by the timer.
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), MINUTE_MS);
    return () => clearInterval(timer);
  }, []);
  return now;
}

export function updateStatusText(
  state: UpdateState | null,
  { development }: Pick<PreferencesSnapshot, 'development'>,
  now: number,
): string {
  if (!state) return development ? 'Development build, updates are off' : 'Updates are off';
  const { status, version, checkedAt } = state;
  if (status === 'checking') return 'Checking for updates…';
  if (status === 'downloading') return `Downloading ${version ?? 'the update'}…`;
  if (status === 'ready') return `Version ${version} is ready to install`;
  if (status === 'error') return 'Could not check for updates';
  // An idle state, or a current one without a time of checking, has nothing to say and gives an
  // empty text.
  return status === 'current' && checkedAt !== null ? `Up to date · ${checkAgeText(now - checkedAt)}` : '';
}

/**
 * 29 seconds round to 0 and read as just now; 100 seconds round to 2 and are passed on as -120000
 * ms. The page's clock can lag up to a minute behind a fresh check, and the negative age then
 * reads as just now too.
 */
function checkAgeText(age: number): string {
  const minutes = Math.round(age / MINUTE_MS);
  return minutes < 1 ? 'checked just now' : `checked ${timeDistance(-minutes * MINUTE_MS)}`;
}
