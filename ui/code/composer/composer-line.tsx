import { DictationButtons, SendButton, StopSign } from '@varnok/shell/composer/composer-buttons';
import { useOneOrTwoRows } from '@varnok/shell/composer/one-or-two-rows';
import { useRecordingKeys } from '@varnok/shell/composer/recording-keys';
import { VoiceWaveform } from '@varnok/shell/dictation/waveform';
import { Icon } from '@varnok/shell/kit/icon';
import { type ReactNode, type Ref, useMemo, useRef } from 'react';
import { pastedAttachments } from '../drafts/attached-files';
import type { DraftImage } from '../drafts/image-drafts';
import type { ComposerValue } from '../message/composer-value';
import type { ComposerDictation } from './composer-dictation';
import { ComposerEditor } from './editor/composer-editor';
import type { ComposerEditorHandle } from './editor/editor-handle';
import type { ComposerTrigger } from './editor/trigger';

interface ComposerLineProps {
  ref: Ref<ComposerEditorHandle>;
  initial: ComposerValue;
  placeholder: string;
  images: readonly DraftImage[];
  attach: (files: readonly File[]) => Promise<void>;
  dictation: ComposerDictation;
  working: boolean;
  /** What is being taken back, while the text must stay as it is. */
  rewinding: string | undefined;
  /** There is something to send, now or later. */
  hasContent: boolean;
  maySend: boolean;
  addButton: ReactNode;
  activeOption: string | undefined;
  onChange: (value: ComposerValue) => void;
  onQuery: (query: ComposerTrigger | null) => void;
  onKeyDown: (event: globalThis.KeyboardEvent) => void;
  submit: () => void;
  stop: () => void;
}

/** The text and the buttons beside or below it. */
export function ComposerLine(props: ComposerLineProps) {
  const { images, attach, dictation, working, rewinding, hasContent, submit } = props;
  const line = useRef<HTMLDivElement>(null);
  const previews = useMemo(() => new Map(images.map(({ id, url }) => [id, url])), [images]);
  useOneOrTwoRows(line);

  const { isRecording, finish } = dictation;
  useRecordingKeys(line, isRecording, () => void finish(true));

  const mayStop = working && !isRecording;
  const stop = { label: 'Stop', shortcut: 'Esc', icon: <StopSign />, onClick: props.stop };

  return (
    <div className="composer-line" ref={line} tabIndex={-1}>
      {props.addButton}
      <ComposerEditor
        ref={props.ref}
        initial={props.initial}
        placeholder={props.placeholder}
        ariaLabel="Message Varnok Code"
        activeOption={props.activeOption}
        readOnly={rewinding !== undefined || dictation.isActive}
        overlay={isRecording && <VoiceWaveform waveform={dictation.waveform} />}
        attachmentPreviews={previews}
        onChange={props.onChange}
        onQuery={props.onQuery}
        onKeyDown={props.onKeyDown}
        onPaste={(event) => {
          const files = pastedAttachments(event.clipboardData);
          if (files.length === 0) return;
          event.preventDefault();
          void attach(files);
        }}
      />
      <span className="composer-space" />
      {dictation.isProcessing && (
        <span className="composer-note" role="status">
          Transcribing…
        </span>
      )}
      {/* Before the others, so that none of them moves when it goes. */}
      {mayStop && hasContent && <SendButton {...stop} quiet />}
      <DictationButtons dictation={dictation} locked={rewinding !== undefined} />
      {mayStop && !hasContent ? (
        <SendButton {...stop} />
      ) : rewinding !== undefined ? (
        <SendButton label={`${rewinding}…`} busy icon={<span className="spinner" />} />
      ) : (
        <SendButton
          label="Send"
          tooltip={working ? 'Add to the queue' : undefined}
          icon={<Icon name="arrow-up" />}
          disabled={!isRecording && (!props.maySend || dictation.isActive)}
          onClick={isRecording ? () => void finish(true) : submit}
        />
      )}
    </div>
  );
}
