import type { Message, MessageFile, UserMessage } from '@varnok/desktop/shared/session-records';

/*
 * Files of a user message. Some are texts the desktop wrote for the agent: a
 * list of attached documents, notes on marked pictures, windows and web pages.
 */

export const ATTACHED_FILES = 'Varnok attached files.txt';
export const IMAGE_MARKS = 'Varnok image marks.txt';
const TEXT_PREFIX = 'data:text/plain;base64,';

export interface AttachedDocument {
  path: string;
  name: string;
  size: number;
  mention?: MessageFile['mention'];
}

/** The text of a file that came with the message itself. */
export function inlineText({ uri }: Pick<MessageFile, 'uri'>): string | undefined {
  return uri?.startsWith(TEXT_PREFIX)
    ? Buffer.from(uri.slice(TEXT_PREFIX.length), 'base64').toString('utf8')
    : undefined;
}

/** Documents that stay where they are on disk and are opened with the agent's tools. */
export function attachedDocuments(files: readonly MessageFile[] = []): AttachedDocument[] {
  return files.flatMap((file) => {
    const lines = file.name === ATTACHED_FILES ? (inlineText(file)?.split('\n') ?? []) : [];
    return lines.flatMap((line) => {
      const [, path, number, unit] = /^- (.+) \((\d+(?:\.\d+)?) (B|KB|MB|GB)\)$/.exec(line) ?? [];
      if (!path || !unit) return [];
      const size = Math.round(Number(number) * 1024 ** ['B', 'KB', 'MB', 'GB'].indexOf(unit));
      const name = file.mention?.text ?? path.split(/[\\/]/).at(-1) ?? path;
      return [{ path, name, size, ...(file.mention ? { mention: file.mention } : {}) }];
    });
  });
}

/** Paths the user attached anywhere in the session. */
export function attachedPaths(messages: readonly Message[]): string[] {
  return messages.flatMap((message) =>
    message.type === 'user' ? attachedDocuments(message.files).map(({ path }) => path) : [],
  );
}

const isPicture = ({ mime, data }: MessageFile) => mime?.startsWith('image/') === true && data !== undefined;
export const pictures = ({ files = [] }: UserMessage) => files.filter(isPicture);
export const otherFiles = ({ files = [] }: UserMessage) => files.filter((file) => !isPicture(file));
