import type { ChatSnapshot } from '@varnok/desktop/shared/service-records';
import { watch } from '@varnok/shell/lib/watch';
import { sendWindowEvent } from '@varnok/shell/lib/window-events';
import { pauseBefore } from './ask-again';
import type { Chat } from './chat';
import { eventsUrl, isRefused, isSnapshot, readConversation } from './chat-requests';
import { isRunning, isUnsettled } from './chat-state';

/**
 * Shows answers while they grow. A conversation that is left in the middle of one keeps its
 * stream until the answer is there, so that the user hears of it. Answers what begins it.
 */
export function createLiveUpdates(chat: Chat): () => () => void {
  const { store } = chat;
  const streams = new Map<string, ReturnType<typeof openStream>>();
  /** The open conversation, as long as the service has more to tell about it. */
  const awaited = () => {
    const { id, snapshot } = store.getState();
    return isUnsettled(snapshot) ? id : null;
  };
  const follow = (id: string | null) => {
    for (const [other, stream] of streams) if (other !== id && !stream.answers()) stream.close();
    if (id && !streams.has(id))
      streams.set(
        id,
        openStream(chat, id, () => streams.delete(id)),
      );
  };
  return () => {
    follow(awaited());
    const stop = watch(store, awaited, follow);
    return () => {
      stop();
      follow(null);
    };
  };
}

function openStream(chat: Chat, id: string, closed: () => void) {
  const { store, conversations } = chat;
  let source: EventSource;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let failures = 0;
  let isClosed = false;
  let isAnswering = isRunning(store.getState().snapshot);
  const isOpen = () => store.getState().id === id && !store.getState().loading;

  const close = () => {
    isClosed = true;
    clearTimeout(timer);
    source.close();
    if (isOpen()) store.setState({ connection: '' });
    closed();
  };
  const show = (data: string) => {
    const snapshot: unknown = JSON.parse(data);
    if (isClosed || !isSnapshot(snapshot)) return;
    failures = 0;
    isAnswering ||= isRunning(snapshot);
    const isSettled = !isUnsettled(snapshot);
    if (isSettled) close();
    if (isOpen()) {
      if (store.getState().connection) store.setState({ connection: '' });
      conversations.showSnapshot(snapshot);
    }
    if (isSettled) settled(snapshot);
  };
  const newest = newestOfFrame(show);

  const open = () => {
    source = new EventSource(eventsUrl(id));
    source.onmessage = ({ data }: MessageEvent<string>) => newest(data);
    source.onerror = () => {
      // A source gives up for good when the service answers with a failure, so each one is used once.
      source.close();
      failures += 1;
      timer = setTimeout(open, pauseBefore(failures));
      if (isOpen()) {
        store.setState({ connection: 'Connection interrupted. Reconnecting to the saved response…' });
        void chat.history.loadUsage();
      }
      readConversation(id).catch((error) => {
        if (isClosed || !isRefused(error)) return;
        if (isOpen()) conversations.refused(id, error);
        else close();
      });
    };
  };
  const settled = ({ conversation, messages }: ChatSnapshot) => {
    void chat.history.reloadConversations();
    void chat.history.loadUsage();
    const isSeen = isOpen() && chat.isOnScreen() && document.hasFocus();
    const state = messages.at(-1)?.state;
    if (isSeen || state === 'cancelled') return;
    const failed = state === 'failed';
    sendWindowEvent('varnok-response-settled', { conversation: id, title: conversation.title, failed });
  };

  open();
  return {
    close,
    /** Somebody waits for its answer, wherever they are. */
    answers: () => isAnswering && !chat.temporary.isFinished(id),
  };
}

/** A window out of sight draws no frames, and still has to hear of the end. */
const HIDDEN_MS = 250;

/**
 * Each event has the whole state, and many may come at once: those that no frame could
 * show would only keep the page from drawing one.
 */
function newestOfFrame(show: (data: string) => void): (data: string) => void {
  let newest: string | undefined;
  return (data) => {
    const isFirst = newest === undefined;
    newest = data;
    if (!isFirst) return;
    const take = () => {
      cancelAnimationFrame(frame);
      clearTimeout(timer);
      const shown = newest;
      newest = undefined;
      if (shown !== undefined) show(shown);
    };
    const frame = requestAnimationFrame(take);
    const timer = setTimeout(take, HIDDEN_MS);
  };
}
