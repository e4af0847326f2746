import { useRoute } from '@varnok/shell/layout/client-router';
import { useApplicationLayout } from '@varnok/shell/layout/layout-context';
import { pathOf } from '@varnok/shell/layout/routes';
import { ChatSidebar } from '@varnok/shell/sidebar/chat-sidebar';
import { useEffect, useMemo, useRef } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { type Chat, ChatContext, chatOf, useChat, useChatState } from './conversation/chat';
import { ChatFooter } from './conversation/chat-footer';
import { ChatHeader } from './conversation/chat-header';
import { SourcesDialog } from './thread/sources-dialog';
import { ChatThread } from './thread/thread';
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
  useEffect(() => chat.start(), [chat]);
  useOpenAddress(chat);
  return (
    <ChatContext value={chat}>
      <div className="chat-shell">
        <History name={name} image={image} />
        <main className="chat-main">
          <ChatHeader />
          <ChatThread />
          <footer className="chat-dock" id="file-viewer-composer">
            <ChatFooter />
          </footer>
        </main>
        <SourcesDialog />
      </div>
    </ChatContext>
  );
}

function History({ name, image }: Omit<ChatScreenProps, 'user'>) {
  const { conversations } = useChat();
  const { navigate, switchProduct } = useApplicationLayout();
  const state = useChatState(
    useShallow(({ list, more, id, usage, busy, uploading }) => ({ list, more, id, usage, busy: busy || uploading })),
  );
  const manage = useMemo(
    () => ({
      rename: (id: string, title: string) => void conversations.rename(id, title),
      remove: (id: string) => void conversations.remove(id),
    }),
    [conversations],
  );
  return (
    <ChatSidebar
      {...state}
      name={name}
      image={image}
      loadMore={() => void conversations.runExclusive(() => conversations.loadConversations(true))}
      open={(id) => void conversations.openConversation(id)}
      manage={manage}
      settings={() => navigate('/settings/general')}
      switchProduct={switchProduct}
    />
  );
}

/** Opens what the address names: at first, and whenever the user goes back or forward. */
function useOpenAddress(chat: Chat) {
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
