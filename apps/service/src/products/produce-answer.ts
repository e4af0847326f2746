import type { ChatMessage } from '@varnok/desktop/shared/service-records';
import type { DocumentTexts } from '../files/document-text';
import type { FileRecords } from '../files/file-records';
import type { Engines } from '../results/engines';
import type { Usage } from '../usage';
import type { AnswerTask } from './answers';
import type { ChatRecords } from './chat-records';
import { DEFAULT_SELECTION } from './choose-model';
import { draw, film } from './make-media';
import { threadBefore } from './model-input';
import { write } from './write-answer';

/** What answers are made with. */
export interface Workshop {
  files: FileRecords;
  texts: DocumentTexts;
  engines: Engines;
}
/** An answer at work, and the conversation up to the message that it answers. */
export interface AnswerWork extends AnswerTask {
  account: string;
  thread: readonly ChatMessage[];
}

/** Makes an answer: words, a picture or a clip, as its message asks. */
export const createProducer =
  (records: ChatRecords, usage: Usage, workshop: Workshop) =>
  async (task: AnswerTask): Promise<void> => {
    const row = records.find(task.conversation);
    if (!row) return;
    const { account } = row;
    const resetsAt = await usage.take(account);
    if (resetsAt) throw new Error(`Weekly limit reached. Resets at ${resetsAt}.`);
    const thread = threadBefore(records.messages(task.conversation), task.answer);
    const work = { ...task, account, thread };
    const parts = thread.at(-1)?.parts ?? [];
    const image = parts.find((part) => part.type === 'image');
    if (image) return draw(work, workshop, image.options);
    const video = parts.find((part) => part.type === 'video');
    if (video) return film(work, workshop, video.options);
    return write(work, workshop, row.selection ? JSON.parse(row.selection) : DEFAULT_SELECTION);
  };
