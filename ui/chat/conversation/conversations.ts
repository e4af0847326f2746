import type { ChatSnapshot } from '@varnok/desktop/shared/service-records';
import { clientRouter, currentRoute } from '@varnok/shell/layout/client-router';
import { rememberChatRoute } from '@varnok/shell/layout/return-routes';
import { defaultChatSelection } from '@varnok/shell/lib/chat-session';
import { RequestError } from '@varnok/shell/lib/request-json';
import { shareEqual } from '@varnok/shell/lib/share-equal';
import { requestWeeklyUsage } from '@varnok/shell/lib/weekly-usage';
import { askAgain } from './ask-again';
import type { Chat } from './chat';
import {
  changeConversation,
  chooseResponse,
  createConversation,
  deleteConversation,
  isGone,
  isSnapshot,
  listConversations,
  readConversation,
  readModels,
  renameConversation,
  requestFailure,
} from './chat-requests';
import { type ChatState, emptyComposer, isRunning } from './chat-state';
import { draftOf, withoutSent } from './drafts';
import { withFirstPage, withNextPage } from './history-list';

/**
 * How a conversation comes to be open: "push" by the user's choice, "replace" after the open one
 * has gone, "initial" and "pop" because the address says so.
 */
export type OpenMode = 'push' | 'replace' | 'initial' | 'pop';

/** The history, and which conversation is open. */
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

  /** Repeated until there is an answer; the alert tells meanwhile what is wrong. */
  const insist = async <T>(ask: () => Promise<T>, isWanted: () => boolean): Promise<T | undefined> => {
    let told = '';
    const answer = await askAgain(ask, {
      isWanted,
      failed(error) {
        told = requestFailure(error);
        chat.showError(told);
      },
    });
    if (told && isWanted() && store.getState().error === told) chat.showError('');
    return answer;
  };

  const loadConversations = async (more = false): Promise<void> => {
    const page = await listConversations(more ? store.getState().list.length : 0);
    store.setState((held) => (more ? withNextPage(held, page) : withFirstPage(held, page)));
  };
  const reloadConversations = () => loadConversations().catch((error) => chat.showError(requestFailure(error)));

  const loadUsage = async (): Promise<void> => {
    try {
      store.setState({ usage: await requestWeeklyUsage() });
    } catch (error) {
      if (error instanceof RequestError && error.status === 401) {
        chat.showError('Sign in to Varnok again to continue.');
      }
    }
  };

  const loadModels = async (): Promise<void> => {
    const { models, searchAvailable, imageAvailable, videoAvailable, dictationAvailable } = await readModels();
    store.setState({
      models,
      searchAvailable,
      imageAvailable: imageAvailable === true,
      videoAvailable: videoAvailable === true,
    });
    chat.surroundings?.dictation.setAvailable(dictationAvailable === true);
  };

  /** Unchanged messages stay the same objects, so that they are not drawn again. */
  const showSnapshot = (next: ChatSnapshot) => {
    const snapshot = shareEqual(store.getState().snapshot, next);
    if (isSnapshot(snapshot)) store.setState({ snapshot });
  };

  const writeAddress = (id: string | null, mode: OpenMode) => {
    if (mode === 'pop' || mode === 'initial') return;
    const route = id ? `/chat?c=${id}` : '/chat';
    // The answer to a request may come when the window already shows something else.
    if (!chat.isActive()) rememberChatRoute(route);
    else if (mode === 'replace') clientRouter.replace(route);
    else if (currentRoute() !== route) clientRouter.push(route);
  };

  const openConversation = async (target: string | null, mode: OpenMode = 'push'): Promise<void> => {
    const before = store.getState();
    chat.temporary.leaveFor(target, mode);
    moves += 1;
    const isHere = stay();
    // Back from Code, the conversation is still there.
    const snapshot = target === before.id ? before.snapshot : null;
    const record = drafts.readRecord(target);
    const context = record.activeFile ?? record.send?.fileContext;
    store.setState({
      id: target,
      snapshot,
      loading: target !== null && !snapshot,
      ended: false,
      connection: '',
      error: '',
      sources: undefined,
      file: context && { reference: context, wantsDock: false },
    });
    drafts.loadDraftIntoComposer(draftOf(record, context), context);
    chat.following.current = true;
    writeAddress(target, mode);
    if (!target) {
      store.setState({ selection: defaultChatSelection });
      return;
    }
    try {
      const read = await insist(() => readConversation(target), isHere);
      if (read) show(read);
    } catch (error) {
      if (isHere()) refused(target, error);
    }
  };

  /** The service doesn't give the open conversation. */
  const refused = (id: string, error: unknown) => {
    if (isGone(error)) return chat.temporary.endTemporaryChat(id);
    // Deleted, perhaps on another device: there is nothing left to write to.
    if (error instanceof RequestError && error.status === 404) void openConversation(null, 'replace');
    else store.setState({ loading: false });
    chat.showError(requestFailure(error));
  };

  /** Shows a conversation that was just opened. */
  const show = (read: ChatSnapshot) => {
    const { conversation, messages } = read;
    if (!chat.temporary.admit(conversation)) return;
    showSnapshot(read);
    store.setState({
      loading: false,
      selection: { ...defaultChatSelection, ...conversation.selection, search: true },
    });
    const { pending } = store.getState().composer;
    if (pending && messages.some(({ send_key }) => send_key === pending.key)) {
      drafts.changeRecord(conversation.id, (record) => withoutSent(record, pending));
      showMainDraft();
    }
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
    if (store.getState().id === null) {
      store.setState({ id, snapshot: { conversation, messages: [] } });
      chat.surroundings?.layout.created(id);
    }
    return id;
  };

  const changeRow = (id: string, change: Partial<ChatState['list'][number]>) =>
    store.setState(({ list, snapshot }) => ({
      list: list.map((row) => (row.id === id ? { ...row, ...change } : row)),
      snapshot:
        snapshot?.conversation.id === id
          ? { ...snapshot, conversation: { ...snapshot.conversation, ...change } }
          : snapshot,
    }));

  const rename = (id: string, title: string) =>
    runExclusive(async () => {
      await renameConversation(id, title);
      changeRow(id, { title, title_state: 'manual' });
      void reloadConversations();
    });

  const remove = (id: string) =>
    runExclusive(async () => {
      await deleteConversation(id);
      store.setState(({ list }) => ({ list: list.filter((row) => row.id !== id) }));
      if (store.getState().id === id) {
        store.setState(({ composer }) => ({ composer: { ...composer, ...emptyComposer } }));
        await openConversation(null, 'replace');
      }
      drafts.removeRecord(id);
      void reloadConversations();
    });

  /** Shows another answer to the same message. */
  const selectResponse = (answer: string) =>
    runExclusive(async () => {
      const { id, snapshot, composer } = store.getState();
      if (!id || isRunning(snapshot) || composer.pending) return;
      const chosen = await chooseResponse(id, answer);
      if (store.getState().id !== id) return;
      chat.following.current = false;
      showSnapshot(chosen);
    });

  const stopResponse = () =>
    runExclusive(async () => {
      const { id } = store.getState();
      if (id) await changeConversation(id, 'cancel');
    });

  return {
    stay,
    runExclusive,
    insist,
    loadConversations,
    reloadConversations,
    loadUsage,
    loadModels,
    showSnapshot,
    openConversation,
    refused,
    showMainDraft,
    createFromNew,
    rename,
    remove,
    selectResponse,
    stopResponse,
    /** Whatever is on its way for the open conversation comes too late. */
    leave: () => {
      moves += 1;
    },
  };
}
