import type { Database } from '../database';
import type { FileRecords } from '../files/file-records';
import type { Answers } from './answers';
import type { ChatRecords, ConversationRow } from './chat-records';

/** Removes a conversation with its answer at work and its files; `together` happens in the same step. */
export type RemoveChat = (chat: Pick<ConversationRow, 'id' | 'account'>, together?: () => void) => Promise<void>;

export function createRemoveChat(
  database: Database,
  records: ChatRecords,
  files: FileRecords,
  answers: Answers,
): RemoveChat {
  return async ({ id, account }, together) => {
    answers.stop(id);
    const removeBytes = database.erase(() => {
      together?.();
      database.run('delete from conversations where id = ?', id);
      return files.drop('owner', id, account);
    });
    records.forget(id);
    await removeBytes();
  };
}
