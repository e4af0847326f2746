import { RequestError } from '@varnok/shell/lib/request-json';
import { perWindow } from '@varnok/shell/lib/storage';
import type { Chat } from './chat';
import { changeConversation } from './chat-requests';

/** Temporary chats that are over here, until the service has ended them too. */
export function createFinishList(chat: Chat) {
  const key = () => `varnok-temporary-finish:${chat.user}`;
  const read = (): string[] => {
    const stored = perWindow.readJson(key());
    return Array.isArray(stored) ? stored.filter((id) => typeof id === 'string') : [];
  };
  return {
    add: (id: string) => perWindow.writeJson(key(), [...new Set([...read(), id])]),
    /** What fails is tried again the next time. */
    async flush(): Promise<void> {
      for (const id of read()) {
        const isDone = await changeConversation(id, 'finish').then(
          () => true,
          (error) => error instanceof RequestError && [404, 409].includes(error.status),
        );
        // Others may have been added meanwhile.
        if (isDone)
          perWindow.writeJson(
            key(),
            read().filter((other) => other !== id),
          );
      }
    },
  };
}
