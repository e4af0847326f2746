import { useDictation } from '@varnok/shell/dictation/use-dictation';
import { Icon } from '@varnok/shell/kit/icon';
import { useCallback, useEffect, useRef } from 'react';
import { isPlainObject } from '../records/messages';
import type { Draft } from './use-draft';
import { joinValues } from './value/composer-value';

let availability: Promise<boolean> | undefined;

/** Asked once for the page; only an answer counts, so that a lost connection is tried again. */
function checkDictationAvailable(): Promise<boolean> {
  availability ??= fetch('/api/chat/models', { cache: 'no-store' })
    .then(async (answer) => {
      // How the shell answers when it can't reach the service.
      if (answer.status === 503) throw new Error('Lost connection');
      if (!answer.ok) return false;
      const models: unknown = await answer.json();
      return isPlainObject(models) && Boolean(models.dictationAvailable);
    })
    .catch(() => {
      availability = undefined;
      return false;
    });
  return availability;
}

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
    if (phase === 'idle' && last.current !== 'idle') editor()?.focus();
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

export function DictationNotice({ dictation }: { dictation: ComposerDictation }) {
  const { error, phase, recover, download, cancel } = dictation;
  if (!error) return null;
  return (
    <div className="alert dictation-notice" role="status">
      <Icon name="mic" />
      <p>{error}</p>
      {phase === 'recover' && (
        <>
          <button type="button" className="button low" onClick={() => void recover()}>
            Recover recording
          </button>
          <button type="button" className="button low" onClick={() => void download()}>
            Save recording
          </button>
        </>
      )}
      <button type="button" className="icon-button" aria-label="Dismiss dictation notice" onClick={() => void cancel()}>
        <Icon name="x" />
      </button>
    </div>
  );
}
