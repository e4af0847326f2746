import type { ModelEntry } from '@varnok/desktop/shared/code-records';
import type { ChatPart, ChatSelection, ChatUpload } from '@varnok/desktop/shared/service-records';
import { DictationButtons, SendButton, StopSign } from '@varnok/shell/composer/composer-buttons';
import { DictationNotice } from '@varnok/shell/composer/dictation-notice';
import { useFileDrop } from '@varnok/shell/composer/file-drop';
import { useOneOrTwoRows } from '@varnok/shell/composer/one-or-two-rows';
import { pastedFiles } from '@varnok/shell/composer/pasted-files';
import { useRecordingKeys } from '@varnok/shell/composer/recording-keys';
import type { useDictation } from '@varnok/shell/dictation/use-dictation';
import { VoiceWaveform } from '@varnok/shell/dictation/waveform';
import { Icon } from '@varnok/shell/kit/icon';
import { useNewest } from '@varnok/shell/lib/newest';
import { ModelPicker } from '@varnok/shell/models/chat-model-picker';
import type { LexicalEditor } from 'lexical';
import { type RefObject, type SyntheticEvent, useCallback, useRef, useState } from 'react';
import { AddMenu, type AddMenuItem } from './add-menu';
import { ChatAttachmentCards } from './attachment-cards';
import { ChatEditor } from './chat-editor';
import {
  type CreationPart,
  imageReferenceLimitText,
  isCreation,
  isImage,
  mergeReferences,
  newCreation,
  referencesOf,
} from './creation-options';
import { attachFiles, insertCreation, insertText, removeComposerAttachment } from './editor-parts';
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
  busy: boolean;
  uploading: boolean;
  /** Nothing can be written now. */
  loading: boolean;
  /** An answer is on its way. */
  active: boolean;
  /** A message was sent, and nobody knows whether it arrived. */
  pending: boolean;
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

const MOST_FILES = 4;
const ACCEPTED = 'image/png,image/jpeg,image/webp,.pdf,.docx,.xlsx,.pptx';
const ROWS = {
  stackedUpTo: 540,
  movesFrame: true,
  motion: { duration: 320, easing: 'cubic-bezier(.34, 1.35, .64, 1)' },
};

/** Where messages are written. */
export function ChatComposer(props: ChatComposerProps) {
  const { dictation, settings, models, files, parts, draft, resetKey, busy, uploading, loading, active, pending } =
    props;
  const line = useRef<HTMLDivElement>(null);
  const chooser = useRef<HTMLInputElement>(null);
  const [editor, setEditor] = useState<LexicalEditor>();
  /** How the add menu was opened. */
  const [menu, setMenu] = useState<'button' | 'mention'>();
  const [incoming, setIncoming] = useState<{ key: string; names: readonly string[] }>();
  useOneOrTwoRows(line, ROWS);

  const { phase, detached } = dictation;
  const isDictating = phase !== 'idle' && !detached;
  const isRecording = phase === 'recording' && !detached;
  const isStarting = phase === 'starting' && !detached;
  const isProcessing = phase === 'processing' && !detached;
  useRecordingKeys(line, isRecording, () => void dictation.finish(true));

  const creation = parts.find(isCreation);
  const hasText = draft.trim() !== '';
  const hasContent = creation?.type === 'image' ? hasText : hasText || files.length > 0;
  const isLocked = loading || pending || isDictating;
  const newest = useNewest({ ...props, isDictating, hasContent, menu });

  const add = async (added: readonly File[]) => {
    setMenu(undefined);
    if (added.length === 0 || !editor) return;
    setIncoming({ key: resetKey, names: added.map(({ name }) => name) });
    const uploads = await props.upload(added);
    setIncoming(undefined);
    if (uploads.length === 0) return;
    const asked = newest().parts.find(isCreation);
    const pictures = uploads.filter(isImage).map(({ id }) => id);
    const references = asked && pictures.length > 0 ? mergeReferences(referencesOf(asked), pictures) : undefined;
    if (asked && pictures.length > 0 && !references) props.onError(imageReferenceLimitText);
    attachFiles(
      editor,
      uploads.map(({ id }) => id),
      references,
    );
    editor.focus();
  };
  const takeFiles = (event: SyntheticEvent, given: readonly File[]) => {
    if (given.length === 0) return;
    event.preventDefault();
    event.stopPropagation();
    if (!isLocked) void add(given);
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
  const sendByEnter = useCallback(() => {
    const now = newest();
    const rests = now.menu || now.active || now.busy || now.uploading || now.pending || now.isDictating;
    if (!rests && now.hasContent) now.send();
  }, [newest]);
  const openFile = useCallback((file: ChatUpload, control: HTMLElement) => newest().preview(file, control), [newest]);
  const removeFile = useCallback(
    ({ id }: ChatUpload) => {
      if (!editor) return;
      removeComposerAttachment(editor, id);
      editor.focus();
    },
    [editor],
  );

  return (
    <>
      <Notices {...props} creation={creation} />
      <form
        className="composer chat-composer"
        data-temporary={props.temporary ? '' : undefined}
        aria-busy={uploading}
        onSubmit={(event) => {
          event.preventDefault();
          submit();
        }}
        onKeyDown={(event) => {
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
          incoming={uploading && incoming?.key === resetKey ? incoming.names : NONE}
          resetKey={resetKey}
          open={openFile}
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
            items={addItems(props, creation, {
              pick: () => chooser.current?.click(),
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
            readOnly={isLocked}
            resetKey={resetKey}
            initial={parts}
            inputRef={props.composer}
            overlay={isRecording && <VoiceWaveform waveform={dictation.waveform} />}
          />
          <span className="composer-space" />
          {!isDictating && (
            <ModelPicker
              settings={settings}
              setSettings={props.setSettings}
              models={models}
              hasImages={props.hasImages}
              disabled={loading || busy || pending}
              onOpen={props.modelsOpened}
            />
          )}
          {!active && !pending && (
            <>
              {isDictating && phase !== 'recover' && (
                <span className="composer-note" role="status">
                  {isRecording ? clock(dictation.seconds) : isStarting ? 'Starting microphone…' : 'Transcribing…'}
                </span>
              )}
              <DictationButtons
                dictation={{
                  ...dictation,
                  isRecording,
                  isStarting,
                  isProcessing,
                  toggle: () => (isRecording ? void dictation.finish(false) : props.startDictation()),
                }}
                locked={loading || busy || uploading}
              />
            </>
          )}
          {active ? (
            <SendButton label="Stop" tooltip="Stop response" icon={<StopSign />} disabled={busy} onClick={props.stop} />
          ) : pending && !busy ? (
            <button type="button" className="button low primary" onClick={props.send}>
              Retry same send
            </button>
          ) : (
            <SendButton
              label="Send"
              icon={<Icon name="arrow-up" />}
              disabled={
                loading ||
                busy ||
                uploading ||
                props.incompatible ||
                (!isRecording && !hasContent) ||
                (!creation && props.searchAvailable !== true) ||
                (isDictating && !isRecording)
              }
            />
          )}
        </div>
      </form>
      <DictationNotice dictation={dictation} />
    </>
  );
}

const NONE: readonly string[] = [];

/** Minutes and seconds. */
const clock = (seconds: number) => `${Math.floor(seconds / 60)}:${String(Math.floor(seconds % 60)).padStart(2, '0')}`;

interface AddActions {
  /** Opens the file chooser. */
  pick: () => void;
  create: (part: CreationPart) => void;
}

function addItems(props: ChatComposerProps, creation: CreationPart | undefined, { pick, create }: AddActions) {
  const { files, models, settings, imageAvailable, videoAvailable } = props;
  const lacksTools = settings.model !== 'auto' && !models.find(({ id }) => id === settings.model)?.tools;
  const request = (type: CreationPart['type']) => () =>
    create(
      newCreation(
        type,
        files.filter(isImage).map(({ id }) => id),
      ),
    );
  const toolsHint = lacksTools ? 'Choose a model with tools or Auto' : undefined;
  const items: AddMenuItem[] = [
    { label: 'Add photos & files', icon: 'paperclip', disabled: files.length >= MOST_FILES, run: pick },
    {
      label: 'Create image',
      icon: 'image',
      disabled: creation !== undefined || !imageAvailable || lacksTools,
      tooltip: imageAvailable ? toolsHint : 'Image generation is not configured',
      run: request('image'),
    },
  ];
  if (videoAvailable) {
    const disabled = creation !== undefined || lacksTools;
    items.push({ label: 'Create video', icon: 'video', disabled, run: request('video') });
  }
  return items;
}

/** Why the message can't go out as it is. */
function Notices(props: ChatComposerProps & { creation: CreationPart | undefined }) {
  const { incompatible, searchAvailable, loading, setSettings } = props;
  const isSearchMissing = searchAvailable === false && !loading;
  if (!incompatible && !isSearchMissing) return null;
  return (
    <div className="chat-notices">
      {incompatible && (
        <div className="alert chat-error" role="alert">
          <Icon name="triangle-alert" />
          <p>{reasonAgainst(props)}</p>
          <button
            type="button"
            className="button low"
            onClick={() => setSettings((before) => ({ ...before, model: 'auto', effort: 'default' }))}
          >
            Use Auto
          </button>
        </div>
      )}
      {isSearchMissing && (
        <div className="alert chat-error" role="alert">
          <Icon name="triangle-alert" />
          <p>Web search is currently unavailable. Try again later.</p>
        </div>
      )}
    </div>
  );
}

function reasonAgainst(props: ChatComposerProps & { creation: CreationPart | undefined }): string {
  const { models, settings, hasImages, creation } = props;
  const model = models.find(({ id }) => id === settings.model);
  if (model?.unavailable) return 'This model is unavailable.';
  if (hasImages && !model?.vision) return 'This chat contains images. Choose Auto or an image-compatible model.';
  if (creation && !model?.tools) {
    return `This model cannot create ${creation.type}s. Choose Auto or a model with tools.`;
  }
  return 'Choose a model that supports web search.';
}
