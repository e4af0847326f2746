import type { ChatUpload, FileRecord, FileReference } from '@varnok/desktop/shared/service-records';
import type { Chat } from './chat';
import { draftOf, fileContextKey, hasContent } from './drafts';
import { createUploads, withUploads } from './uploads';

/** Files of the conversation: sent with messages, and open beside them. */
interface ChatFiles {
  /** Answers those that are there; none when they were refused. */
  uploadChatFiles: (files: readonly File[]) => Promise<ChatUpload[]>;
  /** Shows a file and gives the composer its draft. The control gets the focus back afterwards. */
  openChatFile: (reference: FileReference, control?: HTMLElement) => Promise<void>;
  /** Another version of the open file. */
  selectFileContext: (reference: FileReference) => void;
  /** The viewer knows the file by now, with its other versions. */
  takeFileRecord: (reference: FileReference, record: FileRecord) => void;
  /** What the answer on its way makes of the open version takes its place. */
  expectNextVersion: () => void;
  /** After a message about the open file: the composer is empty, and the next one is about it too. */
  keepFileContext: (reference: FileReference) => void;
  /** Shows the open file beside the conversation or over it. */
  dockFile: (wantsDock: boolean) => void;
  closeFileViewer: () => void;
}

export function createFiles(chat: Chat): ChatFiles {
  const { store, drafts, conversations } = chat;
  const uploadChatFiles = createUploads(chat);
  let opener: Element | null = null;

  /** Each file has a draft of its own; the first one begins with the file in it. */
  const loadFileDraft = (reference: FileReference) => {
    const { id, composer } = store.getState();
    chat.surroundings?.dictation.leave();
    drafts.storeDraft();
    const attached = composer.attachments.filter((one) => reference.kind === 'attachment' && one.id === reference.id);
    const draft = draftOf(drafts.readRecord(id), reference);
    drafts.loadDraftIntoComposer(withUploads(draft, attached), reference);
    drafts.storeDraft();
  };

  /** Whether what is being written goes along to this version; one that was written about before has its own words. */
  const takeDraftAlong = (reference: FileReference): boolean => {
    const { id, composer, dictating } = store.getState();
    if (!composer.context || dictating || hasContent(draftOf(drafts.readRecord(id), reference))) return false;
    drafts.moveToVersion(composer.context, reference);
    return true;
  };

  const selectFileContext = (reference: FileReference) => {
    const { id, composer, file } = store.getState();
    const wantsDock = file?.wantsDock ?? false;
    const record = file?.record?.history?.some((version) => version.reference.id === reference.id)
      ? file.record
      : undefined;
    const isOther = fileContextKey(reference) !== fileContextKey(composer.context);
    if (isOther && !(record && takeDraftAlong(reference))) loadFileDraft(reference);
    drafts.changeRecord(id, (before) => ({ ...before, activeFile: reference, isDocked: wantsDock, isAsked: false }));
    // The next choice may come before this version is read.
    store.setState({ file: { reference, wantsDock, ...(record && { record }) } });
  };

  /** A question stays with the version that was looked at last; it goes on with whichever is opened next. */
  const takeFileRecord = (reference: FileReference, fileRecord: FileRecord) => {
    const { id, file, dictating } = store.getState();
    if (file?.reference.id !== reference.id) return;
    store.setState({ file: { ...file, record: fileRecord } });
    const record = drafts.readRecord(id);
    if (dictating || hasContent(draftOf(record, reference))) return;
    const written = fileRecord.history?.findLast((version) => {
      const draft = draftOf(record, version.reference);
      return hasContent(draft) && !draft.send;
    });
    if (!written) return;
    drafts.moveToVersion(written.reference, reference);
    drafts.loadDraftIntoComposer(draftOf(drafts.readRecord(id), reference), reference);
  };

  const dockFile = (wantsDock: boolean) => {
    const { id, file } = store.getState();
    if (!file) return;
    drafts.changeRecord(id, (record) => ({ ...record, isDocked: wantsDock }));
    store.setState({ file: { ...file, wantsDock } });
    if (wantsDock) chat.focusComposer();
  };

  const expectNextVersion = () => {
    const { id, file } = store.getState();
    if (!file) return;
    drafts.changeRecord(id, (record) => ({ ...record, isAsked: true }));
    store.setState({ file: { ...file, isAsked: true } });
  };

  const keepFileContext = (reference: FileReference) => {
    const { id } = store.getState();
    drafts.changeRecord(id, (record) => ({ ...record, activeFile: reference, isDocked: true }));
    drafts.loadDraftIntoComposer(draftOf(drafts.readRecord(id), reference), reference);
    expectNextVersion();
  };

  const openChatFile = async (reference: FileReference, control?: HTMLElement): Promise<void> => {
    if (store.getState().composer.pending) {
      chat.showError('Resolve the pending message before changing its file context.');
      return;
    }
    const asked = control ?? document.activeElement;
    if (store.getState().id === null) {
      const isHere = conversations.stay();
      // Addresses of files name their conversation.
      const isMade = await conversations.runExclusive(async () => {
        await conversations.createFromNew(isHere);
      });
      if (!isMade || !isHere()) return;
    }
    // Whoever only clicked wants to go on writing afterwards.
    opener = asked?.matches(':focus-visible') ? asked : null;
    selectFileContext(reference);
  };

  const closeFileViewer = () => {
    const { file, composer } = store.getState();
    if (!file) return;
    if (composer.context) {
      chat.surroundings?.dictation.leave();
      drafts.storeDraft();
    }
    drafts.changeRecord(store.getState().id, (record) => ({ ...record, activeFile: undefined }));
    conversations.showMainDraft();
    const isWriting = document.activeElement === chat.surroundings?.editor();
    requestAnimationFrame(() => {
      if (!isWriting && opener instanceof HTMLElement && opener.isConnected && chat.isActive()) opener.focus();
      else chat.focusComposer();
      opener = null;
    });
  };

  return {
    uploadChatFiles,
    openChatFile,
    selectFileContext,
    takeFileRecord,
    expectNextVersion,
    keepFileContext,
    dockFile,
    closeFileViewer,
  };
}
