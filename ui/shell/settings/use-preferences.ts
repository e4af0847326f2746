import type { PreferencesSnapshot } from '@varnok/desktop/shared/desktop-records';
import type { PreferencesChange } from '@varnok/desktop/shared/preferences';
import { useCallback, useEffect, useState } from 'react';
import { desktop, failure } from '../bridge';

/** The desktop's own settings. Controls show what holds, also after a change that failed; `error` tells why it did. */
export function usePreferences() {
  const [prefs, setPrefs] = useState<PreferencesSnapshot>();
  const [error, setError] = useState('');
  const update = useCallback(
    (change: Partial<PreferencesSnapshot>) => setPrefs((shown) => shown && { ...shown, ...change }),
    [],
  );

  useEffect(() => {
    let mounted = true;
    desktop.prefs.get().then(
      (snapshot) => mounted && setPrefs(snapshot),
      (reason) => mounted && setError(failure(reason)),
    );
    const stop = desktop.appshots.onStatus((appshots) => update({ appshots }));
    return () => {
      mounted = false;
      stop();
    };
  }, [update]);

  /** Shows what a change answers, or why it came to nothing. */
  const apply = useCallback(
    async (action: () => Promise<Partial<PreferencesSnapshot>>) => {
      setError('');
      try {
        update(await action());
      } catch (reason) {
        setError(failure(reason));
        // The shell goes by some changes although it could not save them.
        update(await desktop.prefs.get().catch(() => ({})));
      }
    },
    [update],
  );
  const change = useCallback(
    (partial: PreferencesChange) => apply(async () => ({ preferences: await desktop.prefs.set(partial) })),
    [apply],
  );
  return { prefs, error, change, apply };
}
