import type { ChatPart, ChatUpload, FileReference } from '@varnok/desktop/shared/service-records';
import { readChatDrafts, removeChatDrafts, writeChatDrafts } from '@varnok/shell/lib/chat-session';
import type { Chat } from './chat';
import type { DraftPlace } from './chat-state';
import {
  type ChatDraft,
  type DraftRecord,
  draftOf,
  fileContextKey,
  hasAnyContent,
  readDraftRecord,
  textOf,
  withDraft,
  withNextVersion,
} from './drafts';

const STORE_MS = 150;

/** The draft in the composer, and all those that are stored. */
export function createComposerDrafts(chat: Chat) {
  const { store } = chat;
  /** Every upload seen since the composer took another draft: undo may bring its card back. */
  const known = new Map<string, ChatUpload>();
  /** What was typed since the draft was stored. */
  let typing: ReturnType<typeof setTimeout> | undefined;
  const keyOf = (conversation: string | null) => conversation ?? 'new';

  const readRecord = (conversation: string | null) => {
    storeTyped();
    return readDraftRecord(readChatDrafts(chat.user, keyOf(conversation)));
  };
  const changeRecord = (conversation: string | null, change: (record: DraftRecord) => DraftRecord) => {
    if (chat.temporary.isFinished(conversation)) return;
    const record = change(readRecord(conversation));
    writeChatDrafts(chat.user, keyOf(conversation), record, hasAnyContent(record));
  };

  const removeRecord = (conversation: string | null) => {
    removeChatDrafts(chat.user, keyOf(conversation));
    chat.unsent.sweep();
  };

  const composerPlace = (): DraftPlace => {
    const { id, composer } = store.getState();
    return { conversation: id, context: composer.context };
  };
  const isInComposer = (place: DraftPlace) => {
    const current = composerPlace();
    return (
      place.conversation === current.conversation && fileContextKey(place.context) === fileContextKey(current.context)
    );
  };

  /** Writes what the composer shows where it belongs. */
  const storeDraft = () => {
    clearTimeout(typing);
    typing = undefined;
    const { conversation, context } = composerPlace();
    const { composer, writtenAhead } = store.getState();
    const { text, parts, attachments, pending } = composer;
    changeRecord(conversation, (record) => {
      const { dictation } = draftOf(record, context);
      const draft = { text, parts, attachments, send: pending, dictation };
      return { ...withDraft(record, draft, context), writtenAhead };
    });
  };

  /** A long draft takes longer to store than to draw: not at every key. */
  const storeSoon = () => {
    typing ??= setTimeout(storeDraft, STORE_MS);
  };
  /** Before anybody reads what is stored, or the page goes. */
  const storeTyped = () => {
    if (typing !== undefined) storeDraft();
  };
  window.addEventListener('pagehide', storeTyped);

  const loadDraftIntoComposer = ({ text, parts, attachments, send }: ChatDraft, context?: FileReference) => {
    known.clear();
    for (const upload of attachments) known.set(upload.id, upload);
    store.setState(({ composer }) => ({
      composer: { text, parts, attachments, pending: send, context, resets: composer.resets + 1 },
    }));
    chat.unsent.sweep();
  };

  /** What is written about one version of a file is about another from now on, as are the files on their way there. */
  const moveToVersion = (from: FileReference, to: FileReference) => {
    const { id } = store.getState();
    storeDraft();
    changeRecord(id, (record) => withNextVersion(record, from, to));
    const isMoved = ({ context }: Pick<DraftPlace, 'context'>) => fileContextKey(context) === fileContextKey(from);
    store.setState(({ composer, uploading }) => ({
      // The editor keeps its words, and the user goes on writing them.
      composer: isMoved(composer) ? { ...composer, context: to } : composer,
      uploading: uploading.map((each) => (each.conversation === id && isMoved(each) ? { ...each, context: to } : each)),
    }));
  };

  /** What the editor holds after a change. */
  const setParts = (parts: readonly ChatPart[]) => {
    const ids = new Set(parts.flatMap((part) => (part.type === 'file' ? [part.id] : [])));
    const attachments = [...ids].flatMap((id) => known.get(id) ?? []);
    store.setState(({ composer }) => ({ composer: { ...composer, parts, attachments, text: textOf(parts) } }));
    storeSoon();
  };

  const writeAhead = (writtenAhead: string) => {
    store.setState({ writtenAhead });
    storeSoon();
  };

  /** Changes a draft wherever it is; the composer shows it at once when it is the one there. */
  const changeDraft = (place: DraftPlace, change: (draft: ChatDraft) => ChatDraft) => {
    if (isInComposer(place)) storeDraft();
    const draft = change(draftOf(readRecord(place.conversation), place.context));
    changeRecord(place.conversation, (record) => withDraft(record, draft, place.context));
    if (isInComposer(place)) loadDraftIntoComposer(draft, place.context);
  };

  return {
    readRecord,
    changeRecord,
    removeRecord,
    /** A chat is known under another id from now on. */
    moveRecord(from: string | null, to: string | null) {
      const record = readRecord(from);
      changeRecord(to, () => record);
      removeRecord(from);
      chat.surroundings?.dictation.move(from, to);
      store.setState(({ uploading }) => ({
        uploading: uploading.map((each) => (each.conversation === from ? { ...each, conversation: to } : each)),
      }));
    },
    composerPlace,
    isInComposer,
    storeDraft,
    loadDraftIntoComposer,
    moveToVersion,
    setParts,
    writeAhead,
    changeDraft,
    /** An upload is there: the editor may name it from now on. */
    know: (upload: ChatUpload) => void known.set(upload.id, upload),
    knows: (upload: string) => known.has(upload),
  };
}
