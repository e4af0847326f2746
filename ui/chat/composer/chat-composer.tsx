import type { ModelEntry } from '@varnok/desktop/shared/code-records';
import type { ChatPart, ChatSelection, ChatUpload } from '@varnok/desktop/shared/service-records';
import { DictationNotice } from '@varnok/shell/composer/dictation-notice';
import { useFileDrop } from '@varnok/shell/composer/file-drop';
import { useOneOrTwoRows } from '@varnok/shell/composer/one-or-two-rows';
import { pastedFiles } from '@varnok/shell/composer/pasted-files';
import { useRecordingKeys } from '@varnok/shell/composer/recording-keys';
import { writeBeside } from '@varnok/shell/composer/write-beside';
import type { useDictation } from '@varnok/shell/dictation/use-dictation';
import { VoiceWaveform } from '@varnok/shell/dictation/waveform';
import type { LexicalEditor } from 'lexical';
import { type RefObject, type SyntheticEvent, useRef, useState } from 'react';
import { isCreation } from '../conversation/creation-options';
import { AddMenu, addItems } from './add-menu';
import { ChatAttachmentCards } from './attachment-cards';
import { ChatEditor } from './chat-editor';
import { ComposerActions } from './composer-actions';
import { ComposerNotices } from './composer-notices';
import { insertCreation, insertText, removeComposerAttachment } from './editor-parts';
import { useAddedFiles } from './use-added-files';
import '@varnok/shell/composer/composer.css';
import './chat-composer.css';

export interface ChatComposerProps {
  placeholder: string;
  dictation: ReturnType<typeof useDictation>;
  startDictation: () => void;
  settings: ChatSelection;
  setSettings: (change: (before: ChatSelection) => ChatSelection) => void;
  models: readonly ModelEntry[];
  /** The picker opens: new models may be there. */
  modelsOpened: () => void;
  /** Unknown until the models are there. */
  searchAvailable: boolean | undefined;
  imageAvailable: boolean;
  videoAvailable: boolean;
  /** Conversation, attachments or the open file hold pictures. */
  hasImages: boolean;
  /** The chosen model can't take the next message. */
  incompatible: boolean;
  /** The text parts, joined. */
  draft: string;
  parts: readonly ChatPart[];
  setParts: (parts: readonly ChatPart[]) => void;
  /** A new value: the editor takes its content from `parts` again. */
  resetKey: string;
  files: readonly ChatUpload[];
  /** Names of those on their way. */
  incoming: readonly string[];
  busy: boolean;
  uploading: boolean;
  /** Nothing can be sent now. */
  loading: boolean;
  /** One may write meanwhile. */
  writable?: boolean;
  /** An answer is on its way. */
  active: boolean;
  /** A message was sent, and nobody knows whether it arrived. */
  pending: boolean;
  /** Typed since then, for the next one. */
  writtenAhead: string;
  writeAhead: (text: string) => void;
  /** Nothing written here will be kept. */
  temporary: boolean;
  send: () => void;
  stop: () => void;
  upload: (files: readonly File[]) => Promise<ChatUpload[]>;
  onError: (text: string) => void;
  /** The editable element. */
  composer: RefObject<HTMLElement | null>;
  /** Opens an attached file. */
  preview: (upload: ChatUpload, control?: HTMLElement) => void;
}

const ACCEPTED = 'image/png,image/jpeg,image/webp,.pdf,.docx,.xlsx,.pptx,.md,.csv,.txt';
const ROWS = {
  stackedUpTo: 540,
  movesFrame: true,
  motion: { duration: 320, easing: 'cubic-bezier(.34, 1.35, .64, 1)' },
};

/** Where messages are written. */
export function ChatComposer(props: ChatComposerProps) {
  const { dictation, files, parts, draft, resetKey, busy, uploading, loading, active, pending } = props;
  const { writable = false } = props;
  const line = useRef<HTMLDivElement>(null);
  const chooser = useRef<HTMLInputElement>(null);
  const [editor, setEditor] = useState<LexicalEditor>();
  /** How the add menu was opened. */
  const [menu, setMenu] = useState<'button' | 'mention'>();
  useOneOrTwoRows(line, ROWS);

  const phase = dictation.detached ? 'idle' : dictation.phase;
  const isDictating = phase !== 'idle';
  const isRecording = phase === 'recording';
  useRecordingKeys(line, isRecording, () => void dictation.finish(true));

  const creation = parts.find(isCreation);
  const hasText = draft.trim() !== '';
  const hasContent = creation?.type === 'image' ? hasText : hasText || files.length > 0;
  const isLocked = loading || pending || isDictating;

  const add = useAddedFiles(editor, props);
  const takeFiles = (event: SyntheticEvent, given: readonly File[]) => {
    if (given.length === 0) return;
    event.preventDefault();
    event.stopPropagation();
    if (isLocked) return;
    setMenu(undefined);
    void add(given);
  };
  const fileDrop = useFileDrop((event) => takeFiles(event, [...event.dataTransfer.files]));

  /** Whoever wanted the "@" itself gets it where it was typed. */
  const leaveMenu = (otherwise: () => void) => {
    if (menu === 'mention' && editor) insertText(editor, '@');
    else otherwise();
    setMenu(undefined);
  };
  const submit = () => {
    if (active) props.stop();
    else if (isRecording) void dictation.finish(true);
    else if (!isDictating) props.send();
  };
  const sendByEnter = () => {
    if (!menu && !active && !busy && !uploading && !pending && !isDictating && hasContent) props.send();
  };
  /** The button that puts the notice away goes with it. */
  const dismissNotice = () => {
    editor?.focus();
    return dictation.cancel();
  };
  const removeFile = ({ id }: ChatUpload) => {
    if (!editor) return;
    removeComposerAttachment(editor, id);
    editor.focus();
  };

  return (
    <>
      <ComposerNotices {...props} creation={creation} />
      <form
        className="composer chat-composer"
        data-temporary={props.temporary ? '' : undefined}
        aria-busy={uploading}
        onMouseDown={writeBeside}
        onSubmit={(event) => {
          event.preventDefault();
          submit();
        }}
        onKeyDown={(event) => {
          // In a field beside the text, such as the search for a model, it would submit the form.
          if (event.key === 'Enter' && event.target instanceof HTMLInputElement) event.preventDefault();
          if (event.key !== 'Escape' || !menu) return;
          event.preventDefault();
          event.stopPropagation();
          leaveMenu(() => line.current?.querySelector('button')?.focus());
        }}
        {...fileDrop}
        onPasteCapture={(event) => takeFiles(event, pastedFiles(event.clipboardData))}
      >
        <ChatAttachmentCards
          files={files}
          incoming={props.incoming}
          resetKey={resetKey}
          open={props.preview}
          remove={removeFile}
          locked={isLocked}
        />
        <input
          ref={chooser}
          type="file"
          hidden
          multiple
          accept={ACCEPTED}
          aria-label="Attach files"
          onChange={({ target }) => {
            const chosen = [...(target.files ?? [])];
            target.value = '';
            void add(chosen);
          }}
        />
        <div className="composer-line" ref={line} tabIndex={-1}>
          <AddMenu
            isOpen={menu !== undefined}
            setOpen={(isOpen) => setMenu(isOpen ? 'button' : undefined)}
            disabled={isLocked || uploading || busy}
            items={addItems(props, {
              pick: () => {
                // Whatever is chosen, or nothing: one goes on writing.
                editor?.focus();
                chooser.current?.click();
              },
              create: (part) => editor && insertCreation(editor, part),
            })}
            typeOn={() => leaveMenu(() => editor?.focus())}
          />
          <ChatEditor
            onReady={setEditor}
            onParts={props.setParts}
            onMention={() => setMenu('mention')}
            onSend={sendByEnter}
            placeholder={props.placeholder}
            readOnly={(loading && !writable) || pending || isDictating}
            isSending={pending && !isDictating}
            writtenAhead={props.writtenAhead}
            writeAhead={props.writeAhead}
            resetKey={resetKey}
            initial={parts}
            inputRef={props.composer}
            overlay={isRecording && <VoiceWaveform waveform={dictation.waveform} />}
          />
          <span className="composer-space" />
          <ComposerActions {...props} isCreating={creation !== undefined} hasContent={hasContent} />
        </div>
      </form>
      <DictationNotice dictation={{ ...dictation, cancel: dismissNotice }} />
    </>
  );
}
