import type { Database } from '../database';
import { json, Refusal, type SignedInRoutes } from '../http/answer';
import { type ChatRecords, type ConversationRow, ENDED } from './chat-records';
import type { Endings } from './endings';
import type { RemoveChat } from './remove-chat';

export interface TemporaryChatOptions {
  database: Database;
  records: ChatRecords;
  remove: RemoveChat;
  endings: Endings;
  /** How long a chat lives after the last thing that happened in it, in milliseconds. */
  lifeMs: number;
  now: () => number;
}

export interface TemporaryChats {
  routes: SignedInRoutes;
  /** Begins one under the page's own id, or answers the one that an interrupted start has begun. */
  begin(account: string, id: string, attachments: readonly string[]): ConversationRow;
  renew(id: string): void;
}

const SAVED = 'This chat is saved.';

/** Chats that are forgotten unless they are kept. */
export function createTemporaryChats(options: TemporaryChatOptions): TemporaryChats {
  const { database, records, remove, endings, lifeMs, now } = options;
  const ownTemporary = (account: string, id: string | undefined) => {
    const found = records.own(account, id);
    if (!found.temporary) throw new Refusal(409, SAVED);
    return found;
  };

  const renew = (id: string) => {
    const expires = now() + lifeMs;
    database.run('update conversations set expires_at = ? where id = ? and temporary = 1', expires, id);
    return expires;
  };

  /** Uploads that nothing in the chat used are free again: a draft may still name them. */
  const finish = (chat: ConversationRow) =>
    remove(chat, () => {
      const { id, account } = chat;
      database.run('update files set owner = null where owner = ? and account = ? and used = 0', id, account);
      endings.add(account, id);
    });
  endings.watch('conversations', finish);

  return {
    renew,
    begin(account, id, attachments) {
      if (endings.has(id)) throw new Refusal(410, ENDED, 'ENDED');
      const known = records.find(id);
      if (known) return ownTemporary(account, id);
      return database.together(() => {
        const made = records.add({ id, account, title: 'New chat', temporary: 1, expires_at: now() + lifeMs });
        for (const upload of attachments) {
          database.run('update files set owner = ? where id = ? and account = ? and used = 0', id, upload, account);
        }
        return made;
      });
    },
    routes: {
      'POST /api/chat/conversations/:id/activity': ({ account, params }) => {
        const { id } = ownTemporary(account, params.id);
        return json({ expires_at: new Date(renew(id)).toISOString() });
      },

      'POST /api/chat/conversations/:id/keep': ({ account, params }) => {
        const { id } = records.own(account, params.id);
        records.change(id, { temporary: 0, expires_at: null });
        return json();
      },

      'POST /api/chat/conversations/:id/reset': async ({ account, params }) => {
        const found = ownTemporary(account, params.id);
        if (records.messages(found.id).length > 0) throw new Refusal(409, 'This chat has begun already.');
        await finish(found);
        return json();
      },

      // What is over, or was never begun, is finished too: the page asks until it hears so.
      'POST /api/chat/conversations/:id/finish': async ({ account, params }) => {
        const found = records.find(params.id ?? '');
        if (found?.account !== account) return json();
        if (!found.temporary) throw new Refusal(409, SAVED);
        await finish(found);
        return json();
      },
    },
  };
}
