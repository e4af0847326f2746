import { allChatDrafts } from '@varnok/shell/lib/chat-session';
import { RequestError } from '@varnok/shell/lib/request-json';
import { persistent } from '@varnok/shell/lib/storage';
import type { Chat } from './chat';
import { removeUpload } from './chat-requests';
import { mentionsFile, readDraftRecord } from './drafts';

/**
 * Files that are on the service, but in no message yet. It keeps them until it hears that they went: with their chat,
 * out of the message, or with a temporary chat that was left.
 */
export function createUnsentFiles(chat: Chat) {
  const key = `varnok-unsent-files:${chat.user}`;
  const read = (): string[] => {
    const stored = persistent.readJson(key);
    return Array.isArray(stored) ? stored.filter((id) => typeof id === 'string') : [];
  };
  const write = (ids: readonly string[]) => (ids.length > 0 ? persistent.writeJson(key, ids) : persistent.remove(key));
  const forget = (ids: readonly string[]) => {
    const before = read();
    const left = before.filter((id) => !ids.includes(id));
    if (left.length < before.length) write(left);
  };

  const removeLoose = async () => {
    // Those on their way are in no draft yet.
    if (read().length === 0 || chat.store.getState().uploading.length > 0) return;
    const drafts = allChatDrafts(chat.user).map(readDraftRecord);
    const isLoose = (id: string) => !chat.drafts.knows(id) && !drafts.some((record) => mentionsFile(record, id));
    for (const id of read().filter(isLoose)) {
      const isDone = await removeUpload(id).then(
        () => true,
        // It was sent after all. Whatever else fails is tried again the next time.
        (error) => error instanceof RequestError && error.status === 409,
      );
      if (isDone) forget([id]);
    }
  };
  let soon: ReturnType<typeof setTimeout> | undefined;

  return {
    add: (id: string) => void write([...read(), id]),
    /** They are in a message now. */
    forget,
    /** Removes those that nobody can get back to; once the drafts are where they belong. */
    sweep() {
      clearTimeout(soon);
      soon = setTimeout(() => void removeLoose());
    },
  };
}
