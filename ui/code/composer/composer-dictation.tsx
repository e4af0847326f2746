import { checkDictationAvailable } from '@varnok/shell/dictation/check-available';
import { useDictation } from '@varnok/shell/dictation/use-dictation';
import { useCallback, useEffect, useRef } from 'react';
import type { Draft } from '../drafts/draft';
import { joinValues } from '../message/composer-value';
import { mayTakeKeyboard } from './dock-place';

/** Dictation into the draft: what was said goes on a line of its own behind what is written. */
export function useComposerDictation(draft: Pick<Draft, 'read' | 'set' | 'editor'>, submit: () => Promise<void>) {
  const { read, set, editor } = draft;
  const dictation = useDictation('code', async (_recording, text, send) => {
    set(joinValues(read(), { text: text.trim(), blocks: [] }));
    if (send) await submit();
  });
  const { phase, detached, setAvailable } = dictation;

  useEffect(() => {
    let live = true;
    void checkDictationAvailable().then((available) => live && setAvailable(available));
    return () => {
      live = false;
    };
  }, [setAvailable]);

  const last = useRef(phase);
  useEffect(() => {
    if (phase === 'idle' && last.current !== 'idle' && mayTakeKeyboard()) editor()?.focus();
    last.current = phase;
  }, [phase, editor]);

  const isRecording = phase === 'recording' && !detached;
  return {
    ...dictation,
    isRecording,
    isStarting: phase === 'starting' && !detached,
    isProcessing: phase === 'processing' && !detached,
    /** The text must not change under the recording. */
    isActive: phase !== 'idle' && !detached,
    toggle: useCallback(() => {
      if (isRecording) void dictation.finish(false);
      else void dictation.start(null, read().text);
    }, [isRecording, dictation, read]),
  };
}

export type ComposerDictation = ReturnType<typeof useComposerDictation>;
