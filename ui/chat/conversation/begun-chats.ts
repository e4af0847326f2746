import { persistent } from '@varnok/shell/lib/storage';
import type { Chat } from './chat';
import { hasAnyContent } from './drafts';

/**
 * Conversations that took over what was written for a new chat and still wait for their first
 * message. No list shows them: "New chat" leads back to what they hold.
 */
export function createBegunChats(chat: Chat) {
  const key = () => `varnok-chat:${chat.user}:begun`;
  const holdsSomething = (id: string | null) => hasAnyContent(chat.drafts.readRecord(id));
  /** Newest first. */
  const read = (): string[] => {
    const stored = persistent.readJson(key());
    return Array.isArray(stored) ? stored.filter((id) => typeof id === 'string') : [];
  };
  const write = (ids: readonly string[]) =>
    ids.length > 0 ? persistent.writeJson(key(), ids) : persistent.remove(key());

  return {
    add: (id: string) => void write([id, ...read().filter(holdsSomething)]),
    /** It has a message, or is no more. */
    remove(id: string) {
      const ids = read();
      if (ids.includes(id)) write(ids.filter((other) => other !== id));
    },
    /** Where the user goes on with a new chat; null where nothing is written yet. */
    placeOfNew(): string | null {
      const { id, composer } = chat.store.getState();
      const ids = read();
      // There one can only wait, or send the same once more.
      const isLocked = composer.pending !== null && id !== null && ids.includes(id);
      if (isLocked || holdsSomething(null)) return null;
      return ids.find(holdsSomething) ?? null;
    },
  };
}
