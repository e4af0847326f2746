import type { useDictation } from '@varnok/shell/dictation/use-dictation';
import type { ApplicationLayoutContext } from '@varnok/shell/layout/layout-context';
import { isField } from '@varnok/shell/lib/is-focus-free';
import { isLetter } from '@varnok/shell/lib/is-letter';
import { writeOn } from '@varnok/shell/lib/write-on';
import type { Following } from '@varnok/shell/thread/following';
import type { Bookmark } from '@varnok/shell/thread/left-place';
import { createContext, type KeyboardEvent, useContext } from 'react';
import { useStore } from 'zustand';
import { askUntilAnswered } from './ask-again';
import { createBegunChats } from './begun-chats';
import { requestFailure } from './chat-requests';
import { type ChatState, createChatStore } from './chat-state';
import { createComposerDrafts } from './composer-drafts';
import { createConversations } from './conversations';
import { createFiles } from './file-context';
import { createHistory } from './history';
import { createLiveUpdates } from './live-updates';
import { followNextVersion } from './next-version';
import { createSending } from './send-message';
import { createTemporaryChats } from './temporary-chat';
import { createUnsentFiles } from './unsent-files';

/** What the screen lends as long as it is there. */
interface Surroundings {
  layout: ApplicationLayoutContext;
  dictation: ReturnType<typeof useDictation>;
  /** The message input. */
  editor: () => HTMLElement | null;
  /** The open file stands beside the conversation. */
  docked: boolean;
}

/**
 * Chat's state with all that changes it. Its parts find each other here, at the moment
 * in which they need each other.
 */
export class Chat {
  readonly store = createChatStore();
  /** Whether the thread stays at its end. */
  readonly following: Following = { current: true, top: 0 };
  readonly bookmark: Bookmark = { place: undefined };
  readonly drafts = createComposerDrafts(this);
  readonly unsent = createUnsentFiles(this);
  readonly begun = createBegunChats(this);
  readonly conversations = createConversations(this);
  readonly history = createHistory(this);
  readonly temporary = createTemporaryChats(this);
  readonly sending = createSending(this);
  readonly files = createFiles(this);
  readonly followLiveUpdates = createLiveUpdates(this);
  surroundings: Surroundings | undefined;

  constructor(
    /** Id of the account. */
    readonly user: string,
  ) {}

  readonly showError = (error: string) => this.store.setState({ error });

  /** Chat is what the window shows, and stays it. */
  readonly isActive = (): boolean => {
    const layout = this.surroundings?.layout;
    return layout !== undefined && layout.visible && !layout.leaving;
  };

  /** While Code is shown there is no composer. */
  readonly isOnScreen = (): boolean => this.isActive() && this.surroundings?.editor() != null;

  /** The editor may just be given back to the user. */
  readonly focusComposer = () => {
    requestAnimationFrame(this.typeOn);
  };

  /** The keyboard goes to the composer at once, with the key that is being pressed. */
  readonly typeOn = () => {
    const editor = this.isActive() && this.surroundings?.editor();
    if (!editor) return;
    // While a message is on its way one writes there, and what stands there moves to the editor by itself.
    const ahead = editor.parentElement?.querySelector<HTMLElement>('.written-ahead:not([hidden])');
    if (ahead) return ahead.focus({ preventScroll: true });
    writeOn(editor);
  };

  /**
   * For what stands around the composer: letters pressed on its buttons, pictures and pages are meant for the message.
   * The next blank would press "Close viewer", and the half sentence be lost.
   */
  readonly passLetters = (event: KeyboardEvent) => {
    if (isLetter(event) && !event.defaultPrevented && !isField(event.target as Element)) this.typeOn();
  };

  /** Answers the function that ends it. */
  start(): () => void {
    const { conversations, history, temporary } = this;
    let isOver = false;
    const stops = [temporary.start(), this.followLiveUpdates(), followNextVersion(this)];
    for (const load of [history.loadConversations, history.loadModels]) {
      askUntilAnswered(
        this,
        () => load(),
        () => !isOver,
      ).catch((error) => this.showError(requestFailure(error)));
    }
    void history.loadUsage();
    this.unsent.sweep();
    return () => {
      isOver = true;
      conversations.leave();
      stops.forEach((stop) => stop());
    };
  }
}

let latest: Chat | undefined;

/** While Code is shown there is no screen of Chat, but a message on its way, and all that was read. */
export function chatOf(user: string): Chat {
  if (latest?.user !== user) latest = new Chat(user);
  return latest;
}

export const ChatContext = createContext<Chat | undefined>(undefined);

export function useChat(): Chat {
  const chat = useContext(ChatContext);
  if (!chat) throw new Error('Chat required');
  return chat;
}

/** One selected value; the component renders again only when it changes. */
export function useChatState<T>(select: (state: ChatState) => T): T {
  return useStore(useChat().store, select);
}
