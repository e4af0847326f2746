import { useDictation } from '@varnok/shell/dictation/use-dictation';
import { DamagedChatsNotice } from '@varnok/shell/errors/damaged-chats-notice';
import { Icon } from '@varnok/shell/kit/icon';
import { useApplicationLayout } from '@varnok/shell/layout/layout-context';
import { useEffect, useLayoutEffect, useMemo, useRef } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { ChatComposer } from './composer/chat-composer';
import { useChat, useChatState } from './conversation/chat';
import { isRunning, isUploading, type OpenFile } from './conversation/chat-state';
import { createDelivery } from './conversation/deliver-dictation';
import { hasImages, isIncompatible } from './conversation/model-fit';
import { FileReferenceChip } from './files/file-reference-chip';

/** Below the thread: what the connection does, what went wrong, and the composer. */
export function ChatFooter({ docked }: { docked: boolean }) {
  const { connection, error } = useChatState(useShallow(({ connection, error }) => ({ connection, error })));
  return (
    <>
      <div className="dock-notices">
        <DamagedChatsNotice />
        {connection && (
          <div className="alert" role="status">
            <span className="spinner" />
            <p>{connection}</p>
          </div>
        )}
        {error && (
          <div className="alert failed" role="alert">
            <Icon name="circle-alert" />
            <p>{error}</p>
            {error.includes('Sign in') && (
              <a className="button low" href="/login?next=/chat">
                Log in
              </a>
            )}
          </div>
        )}
      </div>
      {docked && <DockedFile />}
      <Composer docked={docked} />
    </>
  );
}

/** What the composer's draft is about, while the file stands beside the conversation. */
function DockedFile() {
  const { focusComposer } = useChat();
  const conversation = useChatState((state) => state.id);
  const file = useChatState((state) => state.file);
  if (!file || !conversation) return null;
  return (
    <FileReferenceChip
      conversation={conversation}
      reference={file.reference}
      name={file.record?.name ?? 'Referenced file'}
      image={isImageFile(file)}
      open={focusComposer}
    />
  );
}

const isImageFile = ({ reference, record }: OpenFile) => reference.kind === 'generated' || record?.kind === 'image';

function Composer({ docked }: { docked: boolean }) {
  const chat = useChat();
  const layout = useApplicationLayout();
  const editor = useRef<HTMLElement>(null);
  const deliver = useMemo(() => createDelivery(chat), [chat]);
  const dictation = useDictation(chat.user, deliver);
  const state = useChatState(
    useShallow((all) => ({
      id: all.id,
      composer: all.composer,
      writtenAhead: all.writtenAhead,
      models: all.models,
      searchAvailable: all.searchAvailable,
      imageAvailable: all.imageAvailable,
      videoAvailable: all.videoAvailable,
      settings: all.selection,
      busy: all.busy,
      uploading: isUploading(all),
      uploads: all.uploading,
      loading: all.loading || all.ended,
      // Its draft is here before its messages.
      writable: all.id !== null && !all.ended,
      file: all.file,
      temporary: all.snapshot?.conversation.temporary ?? false,
      active: isRunning(all.snapshot),
      hasImages: hasImages(all),
      incompatible: isIncompatible(all),
    })),
  );
  const { id, composer, file, uploads, ...values } = state;

  useLayoutEffect(() => {
    chat.surroundings = { layout, dictation, editor: () => editor.current, docked };
  });
  const isDictating = dictation.phase !== 'idle';
  const wasDictating = useRef(isDictating);
  useEffect(() => {
    chat.store.setState({ dictating: isDictating });
    if (wasDictating.current && !isDictating) chat.focusComposer();
    wasDictating.current = isDictating;
  }, [chat, isDictating]);

  const aboutFile = file && isImageFile(file) ? 'Describe changes or ask about this image…' : 'Ask about this file…';
  return (
    <ChatComposer
      {...values}
      placeholder={file ? aboutFile : 'Message Varnok…'}
      dictation={dictation}
      startDictation={() => {
        chat.temporary.touchTemporaryChat();
        void dictation.start(id, composer.text, state.temporary, composer.context);
      }}
      setSettings={(change) => chat.store.setState(({ selection }) => ({ selection: change(selection) }))}
      modelsOpened={() => void chat.history.loadModels().catch(() => undefined)}
      draft={composer.text}
      parts={composer.parts}
      setParts={(parts) => {
        chat.temporary.touchTemporaryChat();
        chat.drafts.setParts(parts);
      }}
      resetKey={`${id ?? 'new'}:${composer.resets}`}
      files={composer.attachments}
      incoming={uploads.filter(chat.drafts.isInComposer).flatMap(({ names }) => names)}
      pending={composer.pending !== null}
      writeAhead={chat.drafts.writeAhead}
      send={() => void chat.sending.sendChatMessage()}
      stop={() => void chat.conversations.stopResponse()}
      upload={chat.files.uploadChatFiles}
      onError={chat.showError}
      composer={editor}
      preview={({ id: upload }, control) => void chat.files.openChatFile({ id: upload, kind: 'attachment' }, control)}
    />
  );
}
