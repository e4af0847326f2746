import { randomUUID } from 'node:crypto';
import { buildThread } from '@varnok/desktop/shared/chat-thread';
import type { ChatMessage } from '@varnok/desktop/shared/service-records';
import type { Database } from '../database';
import type { FileRecords } from '../files/file-records';
import { uploadRecord } from '../files/uploads';
import { json, Refusal, type SignedInRoutes } from '../http/answer';
import { readJson } from '../http/request-body';
import type { Answers } from './answers';
import type { ChatRecords } from './chat-records';
import { readSendRequest, type SendRequest, TOO_LARGE } from './send-request';
import { firstWords } from './titles';

export interface SendingOptions {
  database: Database;
  records: ChatRecords;
  files: FileRecords;
  answers: Answers;
  /** Something happened in a temporary chat, which then lives on. */
  renew: (conversation: string) => void;
  now: () => number;
}

const BUSY = 'An answer is still being written. Wait for it, or stop it first.';

/** Takes messages: what was accepted is stored whole, with the answer that waits for its first word. */
export function sendingRoutes({ database, records, files, answers, renew, now }: SendingOptions): SignedInRoutes {
  return {
    'POST /api/chat/conversations/:id/messages': async ({ account, params, request }) => {
      const sent = readSendRequest(await readJson(request, { tooLong: TOO_LARGE }));
      const { id } = records.own(account, params.id);
      const isKnown = database.first('select 1 from sends where conversation = ? and key = ?', id, sent.key);
      if (isKnown) return json();
      if (answers.isRunning(id)) throw new Refusal(409, BUSY);

      const answer = database.together(() => {
        database.insert('sends', { conversation: id, key: sent.key });
        const messages = records.messages(id);
        const asked = sent.retry ? again(messages, sent.retry) : add(account, id, messages, sent);
        const made = newAnswer(asked);
        records.addMessage(id, made);
        // A choice between earlier answers would hide the new one.
        if (sent.retry) records.store(id, { ...asked, selected_response_id: made.id });
        const isFirst = messages.length === 0;
        const title = isFirst ? { title: titleOf(asked), title_state: 'running', listed: 1 } : {};
        records.change(id, { selection: JSON.stringify(sent.selection), updated_at: now(), ...title });
        return made;
      });
      renew(id);
      answers.start(id, answer);
      return json();
    },
  };

  function again(messages: readonly ChatMessage[], parent: string): ChatMessage {
    const asked = messages.find(({ id, role }) => id === parent && role === 'user');
    if (!asked) throw new Refusal(404, 'The message to answer again is gone.', 'NOT_FOUND');
    return asked;
  }

  function add(
    account: string,
    conversation: string,
    messages: readonly ChatMessage[],
    sent: SendRequest,
  ): ChatMessage {
    const { key, text, parts, fileContext } = sent;
    const references = parts.flatMap((part) =>
      part.type === 'image' ? part.options.references : part.type === 'video' ? part.options.reference_ids : [],
    );
    const attachments = files.use(account, conversation, sent.attachments).map(uploadRecord);
    files.use(account, conversation, references);
    if (fileContext) files.get(account, fileContext.id, fileContext.kind);
    if (!text.trim() && attachments.length === 0 && !parts.some(({ type }) => type === 'image')) {
      throw new Refusal(400, 'Write a message first.');
    }
    const message: ChatMessage = {
      id: randomUUID(),
      role: 'user',
      parent_id: buildThread(messages).findLast(({ role }) => role === 'assistant')?.id ?? null,
      state: 'completed',
      text,
      attachments,
      sources: [],
      parts,
      file_context: fileContext ?? null,
      send_key: key,
    };
    records.addMessage(conversation, message);
    return message;
  }
}

function newAnswer({ id, parts = [] }: ChatMessage): ChatMessage {
  const image = parts.find((part) => part.type === 'image')?.options;
  const video = parts.find((part) => part.type === 'video')?.options;
  return {
    id: randomUUID(),
    role: 'assistant',
    parent_id: id,
    state: 'queued',
    text: '',
    attachments: [],
    sources: [],
    ...(image ? { image } : video ? { video: { aspect_ratio: video.aspect_ratio, provider_state: 'queued' } } : {}),
  };
}

/** Until a better one is written. */
const titleOf = ({ text, attachments: [first] }: ChatMessage) => firstWords(text) || first?.name || 'New chat';
