import type { ChatSnapshot } from '@varnok/desktop/shared/service-records';
import { clientRouter, currentRoute } from '@varnok/shell/layout/client-router';
import { rememberChatRoute } from '@varnok/shell/layout/return-routes';
import { defaultChatSelection } from '@varnok/shell/lib/chat-session';
import { isFocusFree } from '@varnok/shell/lib/is-focus-free';
import { RequestError } from '@varnok/shell/lib/request-json';
import { shareEqual } from '@varnok/shell/lib/share-equal';
import { askUntilAnswered } from './ask-again';
import type { Chat } from './chat';
import {
  changeConversation,
  chooseResponse,
  createConversation,
  isGone,
  isSnapshot,
  readConversation,
  requestFailure,
} from './chat-requests';
import { isRunning } from './chat-state';
import { draftOf } from './drafts';
import { versionOfAnswer } from './next-version';

/**
 * How a conversation comes to be open: "push" by the user's choice, "replace" after the open one
 * has gone, "initial" and "pop" because the address says so.
 */
export type OpenMode = 'push' | 'replace' | 'initial' | 'pop';

/** Which conversation is open, and what of it is shown. */
export function createConversations(chat: Chat) {
  const { store, drafts } = chat;
  let moves = 0;

  /** Answers whether the user is still in the conversation of now. */
  const stay = () => {
    const at = moves;
    return () => at === moves;
  };

  /** For what must not overlap: while one such task runs, another is dropped. Answers whether it was done. */
  const runExclusive = async (task: () => Promise<void>): Promise<boolean> => {
    if (store.getState().busy) return false;
    store.setState({ busy: true, error: '' });
    try {
      await task();
      return true;
    } catch (error) {
      chat.showError(requestFailure(error));
      return false;
    } finally {
      store.setState({ busy: false });
    }
  };

  /** Unchanged messages stay the same objects, so that they are not drawn again. */
  const showSnapshot = (next: ChatSnapshot) => {
    const snapshot = shareEqual(store.getState().snapshot, next);
    if (!isSnapshot(snapshot)) return;
    store.setState({ snapshot });
    chat.sending.settleSeen(snapshot);
  };

  const writeAddress = (id: string | null, mode: OpenMode) => {
    if (mode === 'pop' || mode === 'initial') return;
    const route = id ? `/chat?c=${id}` : '/chat';
    // The answer to a request may come when the window already shows something else.
    if (!chat.isActive()) rememberChatRoute(route);
    else if (mode === 'replace') clientRouter.replace(route);
    else if (currentRoute() !== route) clientRouter.push(route);
  };

  const openConversation = async (chosen: string | null, mode: OpenMode = 'push'): Promise<void> => {
    const target = chosen ?? (mode === 'push' ? chat.begun.placeOfNew() : null);
    const before = store.getState();
    chat.temporary.leaveFor(target, mode);
    moves += 1;
    const isHere = stay();
    // Back from Code, the conversation is still there.
    const snapshot = target === before.id ? before.snapshot : null;
    const isBack = mode === 'initial' && target === before.id && !before.loading;
    const record = drafts.readRecord(target);
    const context = record.activeFile ?? record.send?.fileContext;
    store.setState({
      id: target,
      snapshot,
      loading: target !== null && !snapshot,
      newTitle: snapshot ? before.newTitle : undefined,
      ended: false,
      connection: '',
      error: '',
      sources: undefined,
      writtenAhead: record.writtenAhead,
      file: context && { reference: context, wantsDock: record.isDocked === true, isAsked: record.isAsked },
    });
    drafts.loadDraftIntoComposer(draftOf(record, context), context);
    if (mode !== 'initial' || !snapshot) chat.following.current = true;
    writeAddress(target, mode);
    goOnWriting(mode);
    if (!target) {
      if (!isBack) store.setState({ selection: defaultChatSelection });
      return;
    }
    try {
      const read = await askUntilAnswered(chat, () => readConversation(target), isHere);
      if (!read) return;
      show(read, isBack);
      if (isFocusFree()) chat.focusComposer();
    } catch (error) {
      if (isHere()) refused(target, error);
    }
  };

  /** Whoever opens a conversation wants to write in it, and may have a hundred rows of the list between there and here. */
  const goOnWriting = (mode: OpenMode) => {
    if (mode === 'push' || isFocusFree()) chat.focusComposer();
  };

  /** The service doesn't give the open conversation. */
  const refused = (id: string, error: unknown) => {
    if (isGone(error)) return chat.temporary.endTemporaryChat(id);
    // Deleted, perhaps on another device, or damaged: there is nothing left to write to.
    if (error instanceof RequestError && [404, 422].includes(error.status)) {
      chat.begun.remove(id);
      void openConversation(null, 'replace');
    } else store.setState({ loading: false });
    chat.showError(requestFailure(error));
  };

  /** Shows a conversation that was just opened. Whoever is only back has chosen a model already. */
  const show = (read: ChatSnapshot, isBack: boolean) => {
    const { conversation, messages } = read;
    if (!chat.temporary.admit(conversation)) return;
    if (messages.length > 0) chat.begun.remove(conversation.id);
    showSnapshot(read);
    store.setState({ loading: false });
    if (isBack) return;
    store.setState({ selection: { ...defaultChatSelection, ...conversation.selection, search: true } });
  };

  /** The composer goes back to the conversation itself, the viewer closes. */
  const showMainDraft = () => {
    drafts.loadDraftIntoComposer(draftOf(drafts.readRecord(store.getState().id), undefined));
    store.setState({ file: undefined });
  };

  /**
   * Makes a conversation of the new chat, with all its drafts. Nothing when the user has
   * gone elsewhere meanwhile and it was only made for what they did there.
   */
  const createFromNew = async (isWanted = () => true): Promise<string | undefined> => {
    const conversation = await createConversation();
    if (!isWanted()) return undefined;
    const { id } = conversation;
    drafts.moveRecord(null, id);
    chat.begun.add(id);
    if (store.getState().id === null) {
      store.setState({ id, snapshot: { conversation, messages: [] } });
      chat.surroundings?.layout.created(id);
    }
    return id;
  };

  /** Shows another answer to the same message. */
  const selectResponse = (answer: string) =>
    runExclusive(async () => {
      const { id, snapshot, composer } = store.getState();
      if (!id || isRunning(snapshot) || composer.pending) return;
      const chosen = await chooseResponse(id, answer);
      if (store.getState().id !== id) return;
      chat.following.current = false;
      const before = store.getState();
      showSnapshot(chosen);
      // Or the next request would change what was just rejected.
      const version = versionOfAnswer(before, store.getState());
      if (version) chat.files.selectFileContext(version);
    });

  const stopResponse = () => {
    // The button that was pressed goes with the answer.
    chat.focusComposer();
    return runExclusive(async () => {
      const { id } = store.getState();
      if (id) await changeConversation(id, 'cancel');
    });
  };

  return {
    stay,
    runExclusive,
    showSnapshot,
    openConversation,
    refused,
    showMainDraft,
    createFromNew,
    selectResponse,
    stopResponse,
    /** Whatever is on its way for the open conversation comes too late. */
    leave: () => {
      moves += 1;
    },
  };
}
