import { randomUUID } from 'node:crypto';
import type { Database } from '../database';
import { json, Refusal, type SignedInRoutes } from '../http/answer';
import type { Watchers } from '../http/event-stream';
import { isUuid, readJson } from '../http/request-body';
import type { Answers } from './answers';
import { type ChatRecords, type ConversationRow, conversationRecord } from './chat-records';
import type { RemoveChat } from './remove-chat';
import type { TemporaryChats } from './temporary-chats';

/** The page takes a full page for a sign that there is more. */
const PAGE = 30;
const LONGEST_TITLE = 160;

export interface ConversationOptions {
  database: Database;
  records: ChatRecords;
  watchers: Watchers;
  answers: Answers;
  temporary: TemporaryChats;
  remove: RemoveChat;
}

/** The list of conversations, and what can be done with one besides writing in it. */
export function conversationRoutes(options: ConversationOptions): SignedInRoutes {
  const { database, records, watchers, answers, temporary, remove } = options;
  const snapshot = (id: string) => ({ ...json(), body: records.snapshot(id) });

  return {
    'GET /api/chat/conversations': ({ account, url }) => {
      const offset = Math.max(0, Number.parseInt(url.searchParams.get('offset') ?? '', 10) || 0);
      const rows = database.all<ConversationRow>(
        `select * from conversations where account = ? and listed = 1 and temporary = 0
        order by updated_at desc, id limit ? offset ?`,
        account,
        PAGE,
        offset,
      );
      return json(rows.map(conversationRecord));
    },

    'POST /api/chat/conversations': async ({ account, request }) => {
      const body = await readJson(request, { orNothing: true });
      if (!body) {
        const made = records.add({ id: randomUUID(), account, title: 'New chat', temporary: 0, expires_at: null });
        return json(conversationRecord(made));
      }
      const { id, temporary: isTemporary, attachments } = body;
      if (!isUuid(id) || isTemporary !== true) throw new Refusal(400, 'This request could not be read.', 'BAD_REQUEST');
      const uploads = Array.isArray(attachments) ? attachments.filter((each) => typeof each === 'string') : [];
      return json(conversationRecord(temporary.begin(account, id, uploads)));
    },

    'GET /api/chat/conversations/:id': ({ account, params }) => {
      const { id } = records.own(account, params.id);
      // Fails for damaged ones, which a snapshot would pass on as they are.
      records.messages(id);
      return snapshot(id);
    },

    'GET /api/chat/conversations/:id/events': ({ account, params }) => {
      const { id } = records.own(account, params.id);
      return watchers.watch(id, () => records.snapshot(id));
    },

    'PATCH /api/chat/conversations/:id': async ({ account, params, request }) => {
      const { title } = await readJson(request);
      const { id } = records.own(account, params.id);
      const text = typeof title === 'string' ? title.trim() : '';
      if (!text || text.length > LONGEST_TITLE) {
        throw new Refusal(400, `Choose a title of up to ${LONGEST_TITLE} characters.`);
      }
      records.change(id, { title: text, title_state: 'manual' });
      return json();
    },

    'DELETE /api/chat/conversations/:id': async ({ account, params }) => {
      const found = records.find(params.id ?? '');
      if (found?.account === account) await remove(found);
      return json();
    },

    'POST /api/chat/conversations/:id/cancel': ({ account, params }) => {
      answers.stop(records.own(account, params.id).id);
      return json();
    },

    'POST /api/chat/conversations/:id/response': async ({ account, params, request }) => {
      const { id: chosen } = await readJson(request);
      const { id } = records.own(account, params.id);
      if (answers.isRunning(id)) throw new Refusal(409, 'Wait until the answer is there.');
      const messages = records.messages(id);
      const answer = messages.find((message) => message.id === chosen && message.role === 'assistant');
      const asked = messages.find((message) => message.id === answer?.parent_id);
      if (!answer || !asked) throw new Refusal(404, 'This response no longer exists.', 'NOT_FOUND');
      records.save(id, { ...asked, selected_response_id: answer.id });
      return snapshot(id);
    },
  };
}
