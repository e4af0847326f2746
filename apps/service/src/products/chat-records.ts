import {
  type ChatConversation,
  type ChatMessage,
  type ChatSelection,
  isPendingState,
} from '@varnok/desktop/shared/service-records';
import type { Database } from '../database';
import { Refusal } from '../http/answer';
import type { Watchers } from '../http/event-stream';
import { createPostponed } from './postponed';

export interface ConversationRow {
  id: string;
  account: string;
  title: string;
  title_state: string;
  temporary: number;
  /** Milliseconds since the epoch, like all times here. */
  expires_at: number | null;
  /** JSON of a `ChatSelection`. */
  selection: string | null;
  updated_at: number;
  /** It has a message. */
  listed: number;
}

/** Conversations and their messages as the page reads them. */
export interface ChatRecords {
  find(id: string): ConversationRow | undefined;
  /** For a request about it: refuses what is unknown, over or of another account. */
  own(account: string, id: string | undefined): ConversationRow;
  add(conversation: Pick<ConversationRow, 'id' | 'account' | 'title' | 'temporary' | 'expires_at'>): ConversationRow;
  change(id: string, fields: Partial<Omit<ConversationRow, 'id' | 'account'>>): void;
  messages(conversation: string): ChatMessage[];
  /** JSON of a `ChatSnapshot`. */
  snapshot(id: string): string;
  addMessage(conversation: string, message: ChatMessage): void;
  /** Stores a changed message or fails, for steps that are taken as a whole. */
  store(conversation: string, message: ChatMessage): void;
  /** Stores a message. What can't be stored now is shown all the same, and stored with the next one. */
  save(conversation: string, message: ChatMessage): void;
  /** Tries again to store what `save` could not. */
  saveRest(): void;
  /** Shows how far a message is, without storing it. */
  show(conversation: string, message: ChatMessage): void;
  /** Forgets what was shown of a conversation that is gone. */
  forget(conversation: string): void;
}

export const conversationRecord = (row: ConversationRow): ChatConversation => ({
  id: row.id,
  title: row.title,
  title_state: row.title_state,
  temporary: row.temporary === 1,
  expires_at: row.expires_at === null ? null : new Date(row.expires_at).toISOString(),
  ...(row.selection ? { selection: JSON.parse(row.selection) as ChatSelection } : {}),
  updated_at: new Date(row.updated_at).toISOString(),
});

const storedForm = (message: ChatMessage) => ({
  pending: Number(isPendingState(message.state)),
  record: JSON.stringify(message),
});

export const ENDED = 'This temporary chat has ended.';

export function createChatRecords(database: Database, watchers: Watchers, now: () => number): ChatRecords {
  /** Newer than what is stored, by conversation and message. */
  const shown = new Map<string, Map<string, ChatMessage>>();
  const rowsOf = (conversation: string) =>
    database.all<{ id: string; record: string }>(
      'select id, record from messages where conversation = ? order by place',
      conversation,
    );
  const find = (id: string) => database.first<ConversationRow>('select * from conversations where id = ?', id);
  const show = (conversation: string, message: ChatMessage) => {
    const own = shown.get(conversation) ?? new Map<string, ChatMessage>();
    shown.set(conversation, own.set(message.id, message));
    watchers.changed(conversation);
  };
  const store = (conversation: string, message: ChatMessage) => {
    database.update('messages', message.id, storedForm(message));
    unsaved.drop(message.id);
    shown.get(conversation)?.delete(message.id);
    watchers.changed(conversation);
  };

  /** By the ids of the messages. */
  const unsaved = createPostponed<[conversation: string, message: ChatMessage]>((entry) => store(...entry));

  return {
    find,
    own(account, id = '') {
      const found = find(id);
      if (found?.account === account && !(found.expires_at !== null && found.expires_at <= now())) return found;
      const hasEnded = found
        ? found.account === account
        : database.first('select 1 from ended where id = ? and account = ?', id, account);
      throw hasEnded ? new Refusal(410, ENDED, 'ENDED') : new Refusal(404, 'This chat no longer exists.', 'NOT_FOUND');
    },
    add(conversation) {
      const row: ConversationRow = {
        ...conversation,
        title_state: 'done',
        selection: null,
        updated_at: now(),
        listed: 0,
      };
      database.insert('conversations', { ...row });
      return row;
    },
    change(id, fields) {
      database.update('conversations', id, fields);
      watchers.changed(id);
    },
    messages: (conversation) =>
      rowsOf(conversation).map(({ id, record }) => shown.get(conversation)?.get(id) ?? JSON.parse(record)),
    snapshot(id) {
      const found = find(id);
      if (!found) throw new Refusal(404, 'This chat no longer exists.', 'NOT_FOUND');
      const newer = shown.get(id);
      // Stored messages are passed on as they are: a long chat goes out with every word of an answer.
      const messages = rowsOf(id).map((row) => {
        const message = newer?.get(row.id);
        return message ? JSON.stringify(message) : row.record;
      });
      return `{"conversation":${JSON.stringify(conversationRecord(found))},"messages":[${messages.join()}]}`;
    },
    addMessage(conversation, message) {
      database.insert('messages', { id: message.id, conversation, ...storedForm(message) });
    },
    store,
    save(conversation, message) {
      show(conversation, message);
      unsaved.save(message.id, [conversation, message]);
    },
    saveRest: unsaved.saveRest,
    show,
    forget(conversation) {
      shown.delete(conversation);
      watchers.gone(conversation);
    },
  };
}
