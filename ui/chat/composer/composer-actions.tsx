import { DictationButtons, SendButton, StopSign } from '@varnok/shell/composer/composer-buttons';
import { Icon } from '@varnok/shell/kit/icon';
import { ModelPicker } from '@varnok/shell/models/chat-model-picker';
import type { ChatComposerProps } from './chat-composer';

interface ComposerActionsProps extends ChatComposerProps {
  /** The message asks for a picture or video. */
  isCreating: boolean;
  hasContent: boolean;
}

/** Behind the text: who answers, speaking, and the one main button. */
export function ComposerActions(props: ComposerActionsProps) {
  const { busy, loading, active, pending } = props;
  const isDictating = props.dictation.phase !== 'idle' && !props.dictation.detached;
  return (
    <>
      {!isDictating && (
        <ModelPicker
          settings={props.settings}
          setSettings={props.setSettings}
          models={props.models}
          hasImages={props.hasImages}
          disabled={loading || busy || pending}
          onOpen={props.modelsOpened}
        />
      )}
      {!active && !pending && <Speaking {...props} />}
      {active ? (
        <SendButton label="Stop" tooltip="Stop response" icon={<StopSign />} disabled={busy} onClick={props.stop} />
      ) : pending && !busy ? (
        <button type="button" className="button low primary" onClick={props.send}>
          Retry same send
        </button>
      ) : (
        <SendButton label="Send" icon={<Icon name="arrow-up" />} disabled={!maySend(props)} />
      )}
    </>
  );
}

function Speaking({ dictation, startDictation, loading, busy, uploading }: ChatComposerProps) {
  const phase = dictation.detached ? 'idle' : dictation.phase;
  const isRecording = phase === 'recording';
  const words = {
    idle: '',
    starting: 'Starting microphone…',
    recording: clock(dictation.seconds),
    processing: 'Transcribing…',
    recover: '',
  }[phase];
  return (
    <>
      {words && (
        <span className="composer-note" role="status">
          {words}
        </span>
      )}
      <DictationButtons
        dictation={{
          ...dictation,
          isRecording,
          isStarting: phase === 'starting',
          isProcessing: phase === 'processing',
          toggle: () => (isRecording ? void dictation.finish(false) : startDictation()),
        }}
        locked={loading || busy || uploading}
      />
    </>
  );
}

/** Minutes and seconds. */
const clock = (seconds: number) => `${Math.floor(seconds / 60)}:${String(Math.floor(seconds % 60)).padStart(2, '0')}`;

function maySend(props: ComposerActionsProps): boolean {
  const { dictation, loading, busy, uploading, incompatible, isCreating, hasContent, searchAvailable } = props;
  if (loading || busy || uploading || incompatible) return false;
  if (!isCreating && searchAvailable !== true) return false;
  // What is being said is sent as soon as it is text.
  return dictation.phase === 'recording' || (hasContent && (dictation.phase === 'idle' || dictation.detached));
}
