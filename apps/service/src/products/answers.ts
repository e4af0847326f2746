import { type ChatMessage, isPendingState } from '@varnok/desktop/shared/service-records';
import type { Database } from '../database';
import { answerFailure } from './answer-failures';
import type { ChatRecords } from './chat-records';

/** How long words of a running answer may be without being stored. */
const SAVE_MS = 1500;

/** An answer at work. */
export interface AnswerTask {
  conversation: string;
  answer: ChatMessage;
  signal: AbortSignal;
  /** Changes what is shown; fails once the answer was stopped. */
  show(fields: Partial<ChatMessage>): void;
}

export interface Answers {
  isRunning(conversation: string): boolean;
  start(conversation: string, answer: ChatMessage): void;
  /** Settles the running answer, if any, with the words it has. */
  stop(conversation: string): void;
  /** Stores what running answers have so far; the next start settles them. */
  close(): void;
}

export interface AnswerOptions {
  database: Database;
  records: ChatRecords;
  produce: (task: AnswerTask) => Promise<void>;
  /** After an answer that wasn't stopped. */
  settled: (conversation: string) => void;
}

export function createAnswers({ database, records, produce, settled }: AnswerOptions): Answers {
  const running = new Map<string, { answer: ChatMessage; controller: AbortController }>();
  settleLeftovers(database, records);

  function settle(conversation: string, answer: ChatMessage, fields: Partial<ChatMessage>): void {
    running.delete(conversation);
    Object.assign(answer, fields, { file_activity: undefined, search_activity: undefined });
    records.save(conversation, answer);
  }

  async function run(conversation: string, answer: ChatMessage, signal: AbortSignal): Promise<void> {
    let unsaved: NodeJS.Timeout | undefined;
    const save = () => {
      unsaved = undefined;
      if (!signal.aborted) records.save(conversation, answer);
    };
    const show: AnswerTask['show'] = (fields) => {
      signal.throwIfAborted();
      Object.assign(answer, fields);
      records.show(conversation, answer);
      // Also when the model pauses now.
      unsaved ??= setTimeout(save, SAVE_MS);
    };
    let outcome: Partial<ChatMessage> = { state: 'completed' };
    try {
      await produce({ conversation, answer, signal, show });
    } catch (error) {
      if (!signal.aborted) outcome = { state: 'failed', error: answerFailure(error) };
    } finally {
      clearTimeout(unsaved);
    }
    if (signal.aborted) return;
    settle(conversation, answer, outcome);
    settled(conversation);
  }

  return {
    isRunning: (conversation) => running.has(conversation),
    start(conversation, answer) {
      const controller = new AbortController();
      running.set(conversation, { answer, controller });
      void run(conversation, answer, controller.signal);
    },
    stop(conversation) {
      const found = running.get(conversation);
      if (!found) return;
      found.controller.abort();
      settle(conversation, found.answer, { state: 'cancelled' });
      settled(conversation);
    },
    close() {
      for (const [conversation, { answer, controller }] of running) {
        controller.abort();
        records.save(conversation, answer);
      }
      running.clear();
      records.saveRest();
    },
  };
}

/** Nothing works on these any more: the service ended in the middle. A damaged one keeps no other chat from opening. */
function settleLeftovers(database: Database, records: ChatRecords): void {
  const left = database.all<{ conversation: string; record: string }>(
    'select conversation, record from messages where pending = 1 and json_valid(record)',
  );
  for (const { conversation, record } of left) {
    const message: ChatMessage = JSON.parse(record);
    if (!isPendingState(message.state)) continue;
    const activity = { file_activity: undefined, search_activity: undefined };
    const error = 'The response was interrupted. Try again.';
    records.save(conversation, { ...message, ...activity, state: 'failed', error });
  }
}
