import {
  APPSHOT_FILE_PREFIX,
  ATTACHED_FILES_NAME,
  attachedFileLine,
  COMMENT_FILE_PREFIX,
  INLINE_TEXT_PREFIX,
  isCaptureFile,
  MARKS_INDEX_NAME,
  readAttachedFileList,
  selectedTextLines,
} from '@varnok/desktop/shared/message-texts';
import type { AttachedFile, Mention } from '@varnok/desktop/shared/session-records';
import { isPlainObject } from '@varnok/desktop/shared/values';
import { formatBytes } from '@varnok/shell/files/file-size';
import { base64ToBytes, bytesToBase64 } from '@varnok/shell/lib/base64';
import { readMentionRange } from './messages';

/*
 * Some of what a message carries reaches the agent as small text files that
 * this application writes: appshot texts, page comments, the index of marked
 * pictures, the list of attached files. The thread reads them back.
 */

const ATTACHED_FILES_PREAMBLE =
  'The user attached these files. They are not in the message: open each one with your tools when the task needs it. Reading them is allowed.';

interface InlineTextFile {
  name: string;
  text: string;
}

/** A file on disk that a message names by its path. */
export interface AttachedDocument {
  path: string;
  name: string;
  /** Bytes. */
  size: number;
  /** The text in it that the user means. */
  selected?: string;
  mention?: Mention;
}

export function inlineTextFile(name: string, text: string): AttachedFile {
  return { uri: INLINE_TEXT_PREFIX + bytesToBase64(new TextEncoder().encode(text)), name };
}

function decodeBase64Text(base64: string): string | undefined {
  try {
    return new TextDecoder().decode(base64ToBytes(base64));
  } catch {
    return undefined;
  }
}

export function decodeInlineTextFile(file: unknown): InlineTextFile | undefined {
  if (!isPlainObject(file) || typeof file.name !== 'string') return undefined;
  const payload = inlinePayload(file);
  const text = payload === undefined ? undefined : decodeBase64Text(payload);
  return text === undefined ? undefined : { name: file.name, text };
}

function inlinePayload({ uri, mime, data, source }: Record<string, unknown>): string | undefined {
  if (typeof uri === 'string' && uri.startsWith(INLINE_TEXT_PREFIX)) return uri.slice(INLINE_TEXT_PREFIX.length);
  const inline = mime === 'text/plain' && isPlainObject(source) && source.type === 'inline';
  return inline && typeof data === 'string' ? data : undefined;
}

/** True for the text files that this application adds to a message; they are read, not listed. */
export function isGeneratedTextFile(file: unknown): boolean {
  if (!isPlainObject(file) || typeof file.name !== 'string') return false;
  const { name } = file;
  const isOurs =
    name === MARKS_INDEX_NAME ||
    name === ATTACHED_FILES_NAME ||
    isCaptureFile(name, APPSHOT_FILE_PREFIX) ||
    isCaptureFile(name, COMMENT_FILE_PREFIX);
  return isOurs && decodeInlineTextFile(file) !== undefined;
}

/** A line break in a file's name would add a line of its own to a text that the agent trusts. */
function oneLine(text: string): string {
  return text.replace(/[\u0000-\u001f\u007f-\u009f\u2028\u2029]/g, ' ');
}

export function attachedFilesText(documents: readonly AttachedDocument[]): AttachedFile {
  const lines = documents.flatMap(({ path, size, selected, mention }) => [
    ...(mention
      ? [
          `Referenced in the message as ${JSON.stringify(oneLine(mention.text))} at characters ${mention.start}–${mention.end}.`,
        ]
      : []),
    attachedFileLine(oneLine(path), formatBytes(size)),
    ...(selected === undefined ? [] : selectedTextLines(selected)),
  ]);
  return inlineTextFile(ATTACHED_FILES_NAME, [ATTACHED_FILES_PREAMBLE, ...lines].join('\n'));
}

/** One list for all documents that the text doesn't name, and one for each that it does. */
export function attachedFileLists(documents: readonly AttachedDocument[]): AttachedFile[] {
  const unnamed = documents.filter(({ mention }) => !mention);
  return [
    ...(unnamed.length > 0 ? [attachedFilesText(unnamed)] : []),
    ...documents.flatMap((document) =>
      document.mention ? [{ ...attachedFilesText([document]), mention: document.mention }] : [],
    ),
  ];
}

export function readAttachedFiles(files: readonly unknown[] = []): AttachedDocument[] {
  return files.filter(isPlainObject).flatMap((file) => {
    if (file.name !== ATTACHED_FILES_NAME) return [];
    const mention = readMentionRange(file.mention);
    return readAttachedFileList(decodeInlineTextFile(file)?.text ?? '').map((found) => {
      const name = mention?.text ?? (found.path.split(/[\\/]/).at(-1) || found.path);
      return { ...found, name, ...(mention && { mention }) };
    });
  });
}
