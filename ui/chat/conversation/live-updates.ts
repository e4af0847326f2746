import { watch } from '@varnok/shell/lib/watch';
import { sendWindowEvent } from '@varnok/shell/lib/window-events';
import { pauseBefore } from './ask-again';
import type { Chat } from './chat';
import { eventsUrl, isRefused, isSnapshot, readConversation } from './chat-requests';
import { isUnsettled } from './chat-state';

/** Shows answers while they grow. Answers the function that ends it. */
export function followLiveUpdates(chat: Chat): () => void {
  const { store } = chat;
  /** The open conversation, as long as the service has more to tell about it. */
  const awaited = () => {
    const { id, snapshot } = store.getState();
    return isUnsettled(snapshot) ? id : null;
  };
  let close = () => {};
  const follow = (id: string | null) => {
    close();
    close = id ? openStream(chat, id) : () => {};
  };
  follow(awaited());
  const stop = watch(store, awaited, follow);
  return () => {
    stop();
    close();
  };
}

function openStream(chat: Chat, id: string): () => void {
  const { store, conversations } = chat;
  let source: EventSource;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let failures = 0;
  let isClosed = false;

  const show = (data: string) => {
    const snapshot: unknown = JSON.parse(data);
    if (isClosed || !isSnapshot(snapshot)) return;
    failures = 0;
    if (store.getState().connection) store.setState({ connection: '' });
    conversations.showSnapshot(snapshot);
    if (!isUnsettled(snapshot)) settled(snapshot.conversation.title);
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
      store.setState({ connection: 'Connection interrupted. Reconnecting to the saved response…' });
      void chat.history.loadUsage();
      readConversation(id).catch((error) => {
        if (!isClosed && isRefused(error)) conversations.refused(id, error);
      });
    };
  };
  const settled = (title: string) => {
    void chat.history.reloadConversations();
    void chat.history.loadUsage();
    sendWindowEvent('varnok-response-settled', { conversation: id, title });
  };

  open();
  return () => {
    isClosed = true;
    clearTimeout(timer);
    source.close();
    if (store.getState().id === id) store.setState({ connection: '' });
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
