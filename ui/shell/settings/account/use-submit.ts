import { useCallback, useEffect, useState } from 'react';
import { useFocusAfter } from '../../lib/use-focus-after';
import { FAILED } from './account-requests';

/** What every account form tells the dialog around it. */
export interface AccountFormProps {
  /** Something typed would be lost. */
  dirty: (dirty: boolean) => void;
  /** A request is out; the dialog can't be closed. */
  busy: (busy: boolean) => void;
}

export interface Outcome {
  /** Empty before the first request and while one is out. */
  text: string;
  failed: boolean;
}

/** Runs one request of a form at a time and says how it ended. */
export function useSubmit({ dirty, busy: report }: AccountFormProps, changed: boolean) {
  const [busy, setBusy] = useState(false);
  const [outcome, setOutcome] = useState<Outcome>({ text: '', failed: false });
  const setStatus = useCallback((text: string, failed = false) => {
    setOutcome({ text, failed });
  }, []);
  useFocusAfter(busy);
  useEffect(() => dirty(changed), [dirty, changed]);

  const submit = async (work: () => Promise<string>) => {
    if (busy) return;
    setBusy(true);
    report(true);
    setStatus('');
    try {
      setStatus(await work());
    } catch (error) {
      setStatus((error instanceof Error && error.message) || FAILED, true);
    }
    setBusy(false);
    report(false);
  };
  return { busy, outcome, setStatus, submit };
}
