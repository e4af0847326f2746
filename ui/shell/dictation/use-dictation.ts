import { useEffect, useLayoutEffect, useMemo, useSyncExternalStore } from 'react';
import { type Deliver, Dictation } from './dictation';

export type { DictationRecording } from './recording';

/** Dictation of one composer. `scope` is the user's id in Chat and "code" in Code. */
export function useDictation(scope: string, deliver: Deliver) {
  const dictation = useMemo(() => new Dictation(scope), [scope]);
  const state = useSyncExternalStore(dictation.subscribe, dictation.snapshot);
  useLayoutEffect(() => dictation.deliverTo(deliver));
  useEffect(() => dictation.mount(), [dictation]);
  const { waveform, setAvailable, start, finish, leave, recover, cancel, abandon, move, download } = dictation;
  return { ...state, waveform, setAvailable, start, finish, leave, recover, cancel, abandon, move, download };
}
