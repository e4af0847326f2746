import type { ChatConversation } from '@varnok/desktop/shared/service-records';
import { clearTemporaryChat, readTemporaryChat, writeTemporaryChat } from '@varnok/shell/lib/chat-session';
import type { Chat } from './chat';
import {
  changeConversation,
  createTemporaryConversation,
  endOf,
  isGone,
  readConversation,
  renewConversation,
} from './chat-requests';
import { type ChatState, emptyComposer, mayAct } from './chat-state';
import type { OpenMode } from './conversations';
import { createFinishList } from './finish-list';

/** How long the record of a chat is good that the service has not confirmed. */
const MARKER_MS = 24 * 60 * 60 * 1000;
const KEEP_ALIVE_MS = 15_000;
const CHECK_MS = 1000;

/** Chats that the service forgets, and this window with it, unless they are saved. */
export function createTemporaryChats(chat: Chat) {
  const { store } = chat;
  const finishList = createFinishList(chat);
  /** Ended in this window: nothing is written for them any more. */
  const finished = new Set<string>();
  let lastKeepAlive = 0;
  let keepAlive: ReturnType<typeof setTimeout> | undefined;

  const finishTemporaryChat = (id: string) => {
    clearTimeout(keepAlive);
    finished.add(id);
    clearTemporaryChat(chat.user, id);
    finishList.add(id);
    void chat.surroundings?.dictation.abandon(id);
    void finishList.flush();
  };

  const showEnded = () =>
    store.setState(({ composer }) => ({
      ended: true,
      loading: false,
      snapshot: null,
      file: undefined,
      connection: '',
      error: '',
      composer: { ...emptyComposer, resets: composer.resets + 1 },
      writtenAhead: '',
    }));

  /** The chat is over, whatever the user does. */
  const endTemporaryChat = (id: string) => {
    finishTemporaryChat(id);
    if (store.getState().id === id) showEnded();
  };

  /** Before another conversation opens: a temporary chat ends when it is left. */
  const leaveFor = (target: string | null, mode: OpenMode) => {
    const record = readTemporaryChat(chat.user);
    const { id } = store.getState();
    const isLeft = record && target !== id && (record.id === id || record.pending);
    const isAbandoned = record?.pending && mode === 'push' && target === null;
    if (isLeft || isAbandoned) finishTemporaryChat(record.id);
    else chat.surroundings?.dictation.leave();
  };

  /** Whether a conversation that was just read may be shown. */
  const admit = ({ id, temporary, expires_at }: ChatConversation): boolean => {
    if (!temporary) return true;
    const record = readTemporaryChat(chat.user);
    // Another window has it, or this one gave it up.
    if (record?.id !== id) showEnded();
    else if (record.expires <= Date.now()) endTemporaryChat(id);
    else {
      writeTemporaryChat(chat.user, id, endOf(expires_at));
      return true;
    }
    return false;
  };

  const startTemporaryChat = async (): Promise<void> => {
    if (!mayAct(store.getState()) || !mayStart(store.getState())) return;
    await chat.conversations.runExclusive(async () => {
      const isHere = chat.conversations.stay();
      const before = readTemporaryChat(chat.user);
      if (before && !before.pending) finishTemporaryChat(before.id);
      // An interrupted start is repeated with its id, and the service makes one chat.
      const id = before?.pending ? before.id : crypto.randomUUID();
      writeTemporaryChat(chat.user, id, Date.now() + MARKER_MS, true);
      const { attachments } = store.getState().composer;
      const conversation = await createTemporaryConversation(
        id,
        attachments.map((upload) => upload.id),
      ).catch((error) => {
        if (isGone(error)) clearTemporaryChat(chat.user, id);
        throw error;
      });
      if (!isHere()) return finishTemporaryChat(id);
      writeTemporaryChat(chat.user, id, endOf(conversation.expires_at));
      chat.drafts.moveRecord(store.getState().id, id);
      store.setState({ id, snapshot: { conversation, messages: [] } });
      chat.surroundings?.layout.created(id);
    });
    chat.focusComposer();
  };

  /** Tells the service that somebody is at work in the open temporary chat. */
  const touchTemporaryChat = () => {
    const { id } = store.getState();
    if (!id || readTemporaryChat(chat.user)?.id !== id || finished.has(id)) return;
    clearTimeout(keepAlive);
    const wait = lastKeepAlive + KEEP_ALIVE_MS - Date.now();
    if (wait > 0) {
      keepAlive = setTimeout(() => store.getState().id === id && touchTemporaryChat(), wait);
      return;
    }
    lastKeepAlive = Date.now();
    renewConversation(id).then(
      (expires) => {
        if (readTemporaryChat(chat.user)?.id === id) writeTemporaryChat(chat.user, id, expires);
      },
      (error) => {
        if (isGone(error) && store.getState().id === id) endTemporaryChat(id);
      },
    );
  };

  /** Makes an ordinary chat of it. */
  const keepTemporaryChat = async (): Promise<void> => {
    const { id } = store.getState();
    if (!id || !mayAct(store.getState())) return;
    await chat.conversations.runExclusive(async () => {
      const failure: unknown = await changeConversation(id, 'keep').then(
        () => undefined,
        (error) => error,
      );
      const kept = await readConversation(id);
      // The answer may have been lost after the chat was saved.
      if (kept.conversation.temporary) {
        throw failure ?? new Error('This chat has not been saved. Try again.');
      }
      const record = chat.drafts.readRecord(id);
      clearTemporaryChat(chat.user, id);
      chat.drafts.changeRecord(id, () => record);
      if (store.getState().id === id) {
        chat.conversations.showSnapshot(kept);
        store.setState({ ended: false });
        chat.surroundings?.layout.created(id);
      }
      await chat.history.loadConversations();
    });
    chat.focusComposer();
  };

  /** Before the first message: back to an ordinary new chat, with everything typed and chosen. */
  const resetTemporaryChat = async (): Promise<void> => {
    const { id, snapshot, selection } = store.getState();
    if (!id || !snapshot?.conversation.temporary || snapshot.messages.length > 0 || !mayAct(store.getState())) return;
    await chat.conversations.runExclusive(async () => {
      await changeConversation(id, 'reset');
      if (store.getState().id !== id) return;
      chat.drafts.moveRecord(id, null);
      await chat.conversations.openConversation(null, 'replace');
      store.setState({ selection });
    });
    chat.focusComposer();
  };

  /** Answers the function that ends it. */
  const start = () => {
    void finishList.flush();
    const left = readTemporaryChat(chat.user);
    const isAddressed = new URLSearchParams(location.search).has('c');
    if (left && (left.expires <= Date.now() || !(isAddressed || left.pending))) finishTemporaryChat(left.id);
    const timer = setInterval(() => {
      const { id, busy, snapshot } = store.getState();
      if (!id || busy || !snapshot?.conversation.temporary) return;
      const record = readTemporaryChat(chat.user);
      if (record?.id === id && record.expires <= Date.now()) endTemporaryChat(id);
      else if (chat.surroundings?.dictation.phase === 'recording') touchTemporaryChat();
    }, CHECK_MS);
    return () => {
      clearInterval(timer);
      clearTimeout(keepAlive);
    };
  };

  return {
    start,
    isFinished: (id: string | null) => id !== null && finished.has(id),
    leaveFor,
    admit,
    startTemporaryChat,
    touchTemporaryChat,
    keepTemporaryChat,
    resetTemporaryChat,
    endTemporaryChat,
  };
}

/** Only a new chat, or one without a message, becomes a temporary one. */
export const mayStart = ({ loading, ended, file, id, snapshot, composer }: ChatState) =>
  !loading &&
  !ended &&
  !file &&
  !composer.pending &&
  !snapshot?.conversation.temporary &&
  (id === null || snapshot?.messages.length === 0);
