/*
 * Runs the real chat thread on made-up snapshots. `start` mounts it, shows a few small chats to
 * warm it up and returns the controls of the measurement: `prepare` builds the snapshots as text
 * beforehand, and each `next` shows one of them. To count redrawn answers, the long chat must be
 * on screen before `prepare` is called with events.
 */
import { Chat, ChatContext } from '@varnok/chat/conversation/chat';
import { ChatThread } from '@varnok/chat/thread/thread';
import type { ChatMessage, ChatSnapshot } from '@varnok/desktop/shared/service-records';
import '@varnok/shell/tokens.css';
import '@varnok/shell/base.css';
import '@varnok/shell/kit/kit.css';
import { LayoutContext } from '@varnok/shell/layout/layout-context';
import { createRoot } from 'react-dom/client';
import { answer } from '../long-session';
import { frames } from './moments';

/** As the service tells it: a conversation whose answers have some kilobytes each. */
function conversation(id: string, messages: number, streamed?: string): string {
  // Even positions are questions and odd ones answers, each pointing to the message before it.
  const message = (at: number, text: string, state: ChatMessage['state'] = 'completed'): ChatMessage => ({
    id: `${id}-${at}`,
    role: at % 2 ? 'assistant' : 'user',
    parent_id: at === 0 ? null : `${id}-${at - 1}`,
    state,
    text,
    attachments: [],
    sources: [],
    ...(at % 2 && { model: 'one', effort: 'default' }),
  });
  const texts = Array.from({ length: messages }, (_, at) => (at % 2 ? longAnswer(at) : `Question ${at}`));
  const all = texts.map((text, at) => message(at, text));
  // Compared with undefined so that an answer without text yet still counts as streamed.
  // `messages` should be even to keep the roles in turn: with 500, the question gets position 500
  // and the growing answer 501.
  if (streamed !== undefined) {
    all.push(message(messages, 'And now?'), message(messages + 1, streamed, 'responding'));
  }
  const snapshot: ChatSnapshot = {
    conversation: {
      id,
      title: 'A long chat',
      title_state: 'done',
      temporary: false,
      expires_at: null,
      updated_at: new Date(0).toISOString(),
    },
    messages: all,
  };
  // Returned as text, so each showing parses objects of its own, as with data that arrives from a
  // service.
  return JSON.stringify(snapshot);
}
/**
 * Eight answers with neighbouring numbers, so `longAnswer(1)` joins those of turns 1 to 8.
 */
const longAnswer = (at: number) => Array.from({ length: 8 }, (_, part) => answer(at + part)).join('\n\n');

/** Only the drawing of an answer reads this member, once each time. */
function countDrawings({ messages }: ChatSnapshot): () => number {
  let drawings = 0;
  for (const message of messages) {
    // The getter still answers undefined, so the message looks free of errors while its reads are
    // counted.
    Object.defineProperty(message, 'error', {
      get() {
        drawings += 1;
        return undefined;
      },
    });
  }
  return () => drawings;
}

async function start() {
  const chat = new Chat('bench');
  const ignore = () => undefined;
  const layout = { visible: true, leaving: false, navigate: ignore, switchProduct: ignore, created: ignore };
  const root = createRoot(document.body.appendChild(document.createElement('main')));
  root.render(
    <LayoutContext value={layout}>
      <ChatContext value={chat}>
        <div style={{ display: 'flex', flexDirection: 'column', height: '100vh' }}>
          <ChatThread />
        </div>
      </ChatContext>
    </LayoutContext>,
  );
  const show = (text: string) => {
    const snapshot: ChatSnapshot = JSON.parse(text);
    // The snapshot is handed over before its id is selected.
    chat.conversations.showSnapshot(snapshot);
    chat.store.setState({ id: snapshot.conversation.id, loading: false });
  };
  // The application already runs when a chat is opened.
  for (const size of [4, 8, 6]) {
    // Ends on the chat of six messages, which is what a long chat then replaces.
    show(conversation(`small-${size}`, size));
    await frames(30);
  }

  let waiting: string[] = [];
  let drawings = () => 0;
  return {
    /** What `next` will show: a long chat, or an answer in it that grows by two words each time. */
    prepare(messages: number, events: number) {
      // Splits behind the white space, which stays with its word, so that joining the pieces gives
      // the text back unchanged.
      const words = longAnswer(0).split(/(?<=\s)/);
      // The texts hold 2, 4, 6 words and so on; once the words run out, the rest repeat the whole
      // answer.
      const texts = Array.from({ length: events }, (_, at) => words.slice(0, 2 * at + 2).join(''));
      waiting = events ? texts.map((text) => conversation('long', messages, text)) : [conversation('long', messages)];
      const { snapshot } = chat.store.getState();
      // Counts on the messages that the store holds now, so those of the streamed turn, which come
      // later, are left out. Without events the former counter stays.
      if (events && snapshot) drawings = countDrawings(snapshot);
      return waiting[0]?.length ?? 0;
    },
    async next() {
      // Uses up one prepared text, so call it at most once for each event, or once after a
      // `prepare` without events.
      show(waiting.shift() ?? '');
      await frames(2);
    },
    isReadable: () => document.querySelector('.turn:last-child .answer') !== null,
    redrawn: () => drawings(),
  };
}
export type ChatThreadBench = Awaited<ReturnType<typeof start>>;

Object.assign(window, { start });
