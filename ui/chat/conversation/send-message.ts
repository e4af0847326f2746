import { type ChatSendRequest, type ChatSnapshot, longestMessage } from '@varnok/desktop/shared/service-records';
import { chatErrorMessages } from '@varnok/shell/errors/error-kinds';
import type { Chat } from './chat';
import { isRefused, postMessage, readConversation, requestFailure } from './chat-requests';
import { type ChatState, isRunning, isUploading } from './chat-state';
import { withoutPending, withoutSent } from './drafts';
import { isIncompatible } from './model-fit';

/** Sends messages so that each arrives once, whatever happens to service, window or connection. */
export function createSending(chat: Chat) {
  const { store, drafts, conversations } = chat;

  /** The request is what the composer shows as pending: there, or in the conversation where the user left it. */
  const isShown = (request: ChatSendRequest) => store.getState().composer.pending?.key === request.key;

  const setPending = (pending: ChatSendRequest | null) => {
    store.setState(({ composer }) => ({ composer: { ...composer, pending } }));
    drafts.storeDraft();
  };

  /** The draft goes on as if the request had never been made. */
  const dropPending = (conversation: string | null, request: ChatSendRequest) => {
    if (isShown(request)) setPending(null);
    else drafts.changeRecord(conversation, (record) => withoutPending(record, request.key));
  };

  /** The service has it: nothing of it stays in any draft. Told again, it leaves alone what was written since. */
  const settle = (conversation: string, request: ChatSendRequest) => {
    if (!isShown(request) && drafts.readRecord(conversation).send?.key !== request.key) return;
    chat.begun.remove(conversation);
    if (request.retry !== undefined) {
      if (isShown(request)) chat.files.expectNextVersion();
      return dropPending(conversation, request);
    }
    chat.unsent.forget(request.attachments);
    drafts.changeRecord(conversation, (record) => withoutSent(record, request));
    if (!isShown(request)) return;
    const { file } = store.getState();
    // Beside the conversation it is in nobody's way, and the next question is about it too.
    if (file && chat.surroundings?.docked) chat.files.keepFileContext(file.reference);
    else conversations.showMainDraft();
  };

  /** The open conversation may have the message before its request was answered, or when that answer got lost. */
  const settleSeen = ({ conversation, messages }: ChatSnapshot) => {
    const { pending } = store.getState().composer;
    if (pending && messages.some(({ send_key }) => send_key === pending.key)) settle(conversation.id, pending);
  };

  /** `retry`: the message that gets another answer, in place of sending what the composer holds. */
  const sendChatMessage = async (retry?: string): Promise<void> => {
    const state = store.getState();
    const { busy, loading, ended, snapshot, composer } = state;
    if (busy || isUploading(state) || ended || (!composer.pending && (loading || isRunning(snapshot)))) return;
    const request = composer.pending ?? newRequest(state, retry);
    if (!request) return;
    // Not when it has arrived: the button that was pressed may go, and the next words come meanwhile.
    chat.focusComposer();
    // Drawn, stored and locked, such a text would hold the window up for seconds, and then be refused.
    if (!composer.pending && request.text.length > longestMessage) return chat.showError(chatErrorMessages.size);
    chat.temporary.touchTemporaryChat();
    let conversation = state.id;
    store.setState({ busy: true, error: '' });
    // Stored before anything is posted, and locked before a new chat is made.
    setPending(request);
    chat.following.current = true;
    try {
      conversation ??= (await conversations.createFromNew()) ?? null;
      if (!conversation) return;
      await postMessage(conversation, request);
    } catch (error) {
      // The conversation may show it already: then only the answer got lost.
      const isAwaited = isShown(request);
      if (isRefused(error)) dropPending(conversation, request);
      finish(isAwaited ? requestFailure(error) : '');
      return;
    }
    try {
      const read = await readConversation(conversation);
      if (store.getState().id === conversation) {
        conversations.showSnapshot(read);
        store.setState({ loading: false });
      }
      settle(conversation, request);
      finish();
    } catch (error) {
      // It has arrived, but can't be shown: sent again, the service knows its key.
      finish(isShown(request) ? requestFailure(error) : '');
    }
    void chat.history.reloadConversations();
    // An answer that is there already, or was refused, has no stream that would tell of its end.
    void chat.history.loadUsage();
  };

  const finish = (error = '') => store.setState(({ error: before }) => ({ busy: false, error: error || before }));

  return { sendChatMessage, settleSeen };
}

/** Nothing when there is nothing to send, or nobody could answer it. */
function newRequest(state: ChatState, retry: string | undefined): ChatSendRequest | undefined {
  const { selection, composer, snapshot, searchAvailable } = state;
  const { text, parts, attachments, context } = composer;
  const asked = retry === undefined ? parts : (snapshot?.messages.find(({ id }) => id === retry)?.parts ?? []);
  const makesMedia = asked.some(({ type }) => type === 'image' || type === 'video');
  if (isIncompatible(state) || (selection.search && !searchAvailable && !makesMedia)) return undefined;
  const key = crypto.randomUUID();
  if (retry !== undefined) return { key, text: '', attachments: [], selection, retry };
  const makesImage = parts.some(({ type }) => type === 'image');
  if (!text.trim() && attachments.length === 0 && !makesImage) return undefined;
  return {
    key,
    text,
    attachments: attachments.map(({ id }) => id),
    selection,
    ...(context && { fileContext: context }),
    parts: [...parts],
  };
}
