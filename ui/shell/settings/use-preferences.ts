import type { PreferencesSnapshot } from '@varnok/desktop/shared/desktop-records';
import type { PreferencesChange } from '@varnok/desktop/shared/preferences';
import { useCallback, useEffect, useState } from 'react';
import { desktop, failure } from '../bridge';

/** The desktop's own settings. Controls show what is stored, so a failed change leaves them as they were. */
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

  const change = useCallback(
    async (partial: PreferencesChange) => {
      try {
        update({ preferences: await desktop.prefs.set(partial) });
      } catch (reason) {
        setError(failure(reason));
      }
    },
    [update],
  );
  return { prefs, error, change, update };
}
