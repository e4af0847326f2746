/** Files pasted into a message, kept in a folder of their own. */
export interface Attachments {
  /** Answers the saved file's path. */
  saveAttachment(name: unknown, bytes: unknown): Promise<string>;
  /** Removes those of more than 30 days ago. */
  pruneAttachments(): Promise<void>;
}

export function createAttachments(_root: string): Attachments {
  throw new Error('Not available');
}
