import type { CodeHostSettings } from '@varnok/desktop/shared/code-records';
import { useEffect, useState } from 'react';
import { code, failure } from '../../bridge';
import { useNewestAnswer } from '../../lib/newest-answer';
import { readCodeSettings } from './host-records';

type Change = Partial<CodeHostSettings>;

/**
 * The settings of the Code host, shared with its use in a terminal. What is still
 * being saved shows over what is stored, so that one failed change takes back
 * itself and no other.
 */
export function useCodeSettings() {
  const [stored, setStored] = useState<CodeHostSettings>();
  const [pending, setPending] = useState<readonly Change[]>([]);
  const [error, setError] = useState('');
  const begin = useNewestAnswer();

  useEffect(() => {
    const isNewest = begin();
    code.call('settings.read').then(
      (answer) => isNewest() && setStored(readCodeSettings(answer)),
      (reason) => isNewest() && setError(failure(reason)),
    );
  }, [begin]);

  /** Answers whether the change is stored. */
  const save = async (change: Change): Promise<boolean> => {
    if (!stored) return false;
    setPending((changes) => [...changes, change]);
    setError('');
    try {
      await code.call('settings.write', change);
      setStored((settings) => settings && { ...settings, ...change });
      return true;
    } catch (reason) {
      setError(failure(reason));
      const isNewest = begin();
      const answer = await code.call('settings.read').catch(() => undefined);
      if (answer !== undefined && isNewest()) setStored(readCodeSettings(answer));
      return false;
    } finally {
      setPending((changes) => changes.filter((other) => other !== change));
    }
  };
  const settings: CodeHostSettings | undefined = stored && Object.assign({}, stored, ...pending);
  return { settings, error, save, saving: pending.length > 0 };
}
