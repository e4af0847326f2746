import { AccountMenu } from '@varnok/shell/layout/account-menu';
import { useRoute } from '@varnok/shell/layout/client-router';
import { useApplicationLayout } from '@varnok/shell/layout/layout-context';
import { pathOf } from '@varnok/shell/layout/routes';
import { useEffect, useRef } from 'react';
import { ChatContext, chatOf, useChat, useChatState } from './conversation/chat';
import { ChatFooter } from './conversation/chat-footer';
import './chat-screen.css';

interface ChatScreenProps {
  /** Id of the account. */
  user: string;
  name: string;
  image: string | null;
}

/** Varnok Chat: conversations with models. */
export default function ChatScreen({ user, name, image }: ChatScreenProps) {
  const chat = chatOf(user);
  return (
    <ChatContext value={chat}>
      <ChatLayout name={name} image={image} />
    </ChatContext>
  );
}

function ChatLayout({ name }: Pick<ChatScreenProps, 'name' | 'image'>) {
  const chat = useChat();
  const layout = useApplicationLayout();
  const list = useChatState((state) => state.list);
  const snapshot = useChatState((state) => state.snapshot);
  useOpenAddress();
  useEffect(() => chat.start(), [chat]);
  return (
    <div className="chat-shell varnok-theme">
      <aside className="chat-sidebar" aria-label="Conversations">
        {layout.renderDesktopControls?.({
          product: 'Chat',
          hidden: false,
          toggle: () => {},
          switchProduct: layout.switchProduct,
        })}
        <button type="button" className="row" onClick={() => void chat.conversations.openConversation(null)}>
          New chat
        </button>
        {list.map(({ id, title }) => (
          <button key={id} type="button" className="row" onClick={() => void chat.conversations.openConversation(id)}>
            {title}
          </button>
        ))}
        <AccountMenu name={name} settings={() => layout.navigate('/settings/general')}>
          {name}
        </AccountMenu>
      </aside>
      <main className="chat-main">
        <section className="messages" aria-label="Messages">
          {snapshot?.messages.map(({ id, role, text }) => (
            <article key={id} data-role={role}>
              {text}
            </article>
          ))}
        </section>
        <footer className="dock" id="file-viewer-composer">
          <ChatFooter />
        </footer>
      </main>
    </div>
  );
}

/** Opens what the address names: at first, and whenever the user goes back or forward. */
function useOpenAddress() {
  const chat = useChat();
  const route = useRoute();
  const isFirst = useRef(true);
  useEffect(() => {
    if (pathOf(route) !== '/chat') return;
    const target = new URLSearchParams(route.slice('/chat'.length)).get('c');
    if (!isFirst.current && target === chat.store.getState().id) return;
    void chat.conversations.openConversation(target, isFirst.current ? 'initial' : 'pop');
    isFirst.current = false;
  }, [chat, route]);
}
