import {
  ATTACHED_FILES_NAME,
  INLINE_TEXT_PREFIX,
  MARKS_INDEX_NAME,
  readAttachedFileList,
  readPictureFiles,
} from '@varnok/desktop/shared/message-texts';
import type { Message, MessageFile, UserMessage } from '@varnok/desktop/shared/session-records';

/*
 * Files of a user message. Some are texts the desktop wrote for the agent: a
 * list of attached documents, notes on marked pictures, windows and web pages.
 */

export interface AttachedDocument {
  path: string;
  name: string;
  size: number;
  /** The text in it that the user means. */
  selected?: string;
  mention?: MessageFile['mention'];
}

/** The text of a file that came with the message itself. */
export function inlineText({ uri }: Pick<MessageFile, 'uri'>): string | undefined {
  return uri?.startsWith(INLINE_TEXT_PREFIX)
    ? Buffer.from(uri.slice(INLINE_TEXT_PREFIX.length), 'base64').toString('utf8')
    : undefined;
}

/** Documents that stay where they are on disk and are opened with the agent's tools. */
export function attachedDocuments(files: readonly MessageFile[] = []): AttachedDocument[] {
  return files.flatMap((file) => {
    const list = file.name === ATTACHED_FILES_NAME ? inlineText(file) : undefined;
    return readAttachedFileList(list ?? '').map((found) => {
      const name = file.mention?.text ?? found.path.split(/[\\/]/).at(-1) ?? found.path;
      return { ...found, name, ...(file.mention ? { mention: file.mention } : {}) };
    });
  });
}

/** Where the pictures of a message lie on disk, by their number from 1. */
export function pictureFiles(files: readonly MessageFile[] = []): ReadonlyMap<number, string> {
  const index = files.find(({ name }) => name === MARKS_INDEX_NAME);
  return readPictureFiles((index && inlineText(index)) ?? '');
}

/** Paths the user attached anywhere in the session. */
export function attachedPaths(messages: readonly Message[]): string[] {
  return messages.flatMap((message) =>
    message.type === 'user'
      ? [...attachedDocuments(message.files).map(({ path }) => path), ...pictureFiles(message.files).values()]
      : [],
  );
}

const isPicture = ({ mime, data }: MessageFile) => mime?.startsWith('image/') === true && data !== undefined;
export const pictures = ({ files = [] }: UserMessage) => files.filter(isPicture);
export const otherFiles = ({ files = [] }: UserMessage) => files.filter((file) => !isPicture(file));
