import { useRoute } from '@varnok/shell/layout/client-router';
import { useApplicationLayout } from '@varnok/shell/layout/layout-context';
import { pathOf } from '@varnok/shell/layout/routes';
import { ChatSidebar } from '@varnok/shell/sidebar/chat-sidebar';
import { memo, type RefObject, useEffect, useLayoutEffect, useMemo, useRef } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { ChatFooter } from './chat-footer';
import { type Chat, ChatContext, chatOf, useChat, useChatState } from './conversation/chat';
import { ChatHeader } from './conversation/chat-header';
import { isEmpty } from './conversation/chat-state';
import { DraftRecovery } from './conversation/draft-recovery';
import { FilePanel } from './files/file-panel';
import { useFilePanelDock } from './files/use-file-panel-dock';
import { SourcesDialog } from './thread/sources-dialog';
import { ChatThread } from './thread/thread';
import '@varnok/shell/composer/dock.css';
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
      <ChatPane name={name} image={image} />
    </ChatContext>
  );
}

/* The pane is drawn anew with every step of a panel's edge; these are not. */
const Sidebar = memo(History);
const Header = memo(ChatHeader);
const Thread = memo(ChatThread);
const Footer = memo(ChatFooter);

function ChatPane({ name, image }: Omit<ChatScreenProps, 'user'>) {
  const { passLetters } = useChat();
  const root = useRef<HTMLDivElement>(null);
  const footer = useRef<HTMLElement>(null);
  const isFileOpen = useChatState(({ file, id }) => file !== undefined && id !== null);
  const dock = useFilePanelDock(
    root,
    useChatState(({ file }) => file?.wantsDock ?? false),
  );
  const isCovered = isFileOpen && !dock.docked;
  useHeightForViewer(footer, isCovered);
  useRestWhileHidden();
  return (
    <div ref={root} className="chat-shell">
      <Sidebar name={name} image={image} inert={isCovered} />
      <main
        className="chat-main"
        data-empty={useChatState(isEmpty) ? '' : undefined}
        data-under-file={isCovered ? '' : undefined}
        data-beside-file={isFileOpen && dock.docked ? '' : undefined}
      >
        <div className="chat-conversation" inert={isCovered} onKeyDown={passLetters}>
          <Header />
          <Thread />
        </div>
        <footer ref={footer} className={isCovered ? 'dock viewer-composer' : 'dock'} id="file-viewer-composer">
          <Footer docked={isFileOpen && dock.docked} />
        </footer>
      </main>
      <FilePanel dock={dock} />
      <SourcesDialog />
      <DraftRecovery />
    </div>
  );
}

/** A file that covers the conversation ends above the composer. */
function useHeightForViewer(footer: RefObject<HTMLElement | null>, isCovered: boolean) {
  useLayoutEffect(() => {
    const element = footer.current;
    if (!element || !isCovered) return;
    const { style } = document.documentElement;
    const measure = () => style.setProperty('--viewer-composer-height', `${element.offsetHeight + 24}px`);
    measure();
    const resized = new ResizeObserver(measure);
    resized.observe(element);
    return () => {
      resized.disconnect();
      style.removeProperty('--viewer-composer-height');
    };
  }, [footer, isCovered]);
}

/**
 * Nobody goes on speaking or reading a file in a pane that isn't there. Whoever comes back goes on writing; a title
 * that is being changed takes the keyboard itself.
 */
function useRestWhileHidden() {
  const chat = useChat();
  const { visible, leaving } = useApplicationLayout();
  const isShown = visible && !leaving;
  useEffect(() => {
    if (isShown) {
      if (chat.store.getState().newTitle === undefined) chat.focusComposer();
      return;
    }
    chat.surroundings?.dictation.leave();
    chat.files.closeFileViewer();
  }, [chat, isShown]);
}

function History({ name, image, inert }: Omit<ChatScreenProps, 'user'> & { inert: boolean }) {
  const { conversations, history } = useChat();
  const { navigate, switchProduct } = useApplicationLayout();
  const state = useChatState(useShallow(({ list, more, id, usage, busy }) => ({ list, more, id, usage, busy })));
  const manage = useMemo(
    () => ({
      rename: (id: string, title: string) => void history.rename(id, title),
      remove: (id: string) => void history.remove(id),
    }),
    [history],
  );
  return (
    <ChatSidebar
      {...state}
      name={name}
      image={image}
      inert={inert}
      loadMore={() => void conversations.runExclusive(() => history.loadConversations(true))}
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
