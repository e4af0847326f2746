import { closeSync, lstatSync, openSync, readFileSync, readSync, realpathSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { setImmediate as othersFirst } from 'node:timers/promises';
import { isInside } from '@varnok/common/is-inside';
import { decodeNarrow, decodeText, wideDecoder } from '@varnok/common/text-encoding';
import { isText } from '../files/file-content';
import { ToolError } from './tool';

/** Larger files are searched only when one is named. */
const MAX_FILE_BYTES = 2 * 1024 * 1024;
const PIECE_BYTES = 1024 * 1024;
const BATCH_FILES = 64;
const BATCH_LENGTH = 1024 * 1024;

export interface FileText {
  file: string;
  text: string;
  /** Number of its first line, if that isn't 1. */
  first?: number;
}

/**
 * The texts among the files of a folder, several at a time. Those that are too large come into `tooLarge`.
 *
 * Reading is synchronous: in a large project asynchronous reads take five times as long, nearly all of
 * it in passing them around. Everybody else has their turn after each batch.
 */
export async function* smallTexts(root: string, files: string[], tooLarge: string[]): AsyncGenerator<FileText[]> {
  let batch: FileText[] = [];
  let [count, length] = [0, 0];
  const folders = new Map<string, boolean>();
  /** Git still lists the files of a folder when a link has taken its place, which may lead anywhere. */
  const isOurs = (folder: string) => {
    const known = folders.get(folder) ?? leadsInto(root, join(root, folder));
    folders.set(folder, known);
    return known;
  };
  for (const file of files) {
    const text = isOurs(dirname(file)) ? smallText(root, file, tooLarge) : undefined;
    if (text) batch.push(text);
    length += text?.text.length ?? 0;
    if (++count < BATCH_FILES && length < BATCH_LENGTH) continue;
    yield batch;
    await othersFirst();
    [batch, count, length] = [[], 0, 0];
  }
  yield batch;
}

function smallText(root: string, file: string, tooLarge: string[]): FileText | undefined {
  try {
    const path = join(root, file);
    const stats = lstatSync(path);
    // A link may lead out of the folder, or to something without an end.
    if (!stats.isFile()) return undefined;
    if (stats.size > MAX_FILE_BYTES) {
      if (beginsAsText(path)) tooLarge.push(file);
      return undefined;
    }
    const text = decodeText(readFileSync(path));
    return text === undefined ? undefined : { file, text };
  } catch {
    return undefined;
  }
}

function leadsInto(root: string, folder: string): boolean {
  try {
    return isInside(root, realpathSync.native(folder));
  } catch {
    return false;
  }
}

/** Pictures and films have no lines that one could miss. */
function beginsAsText(path: string): boolean {
  const bytes = Buffer.alloc(8192);
  const file = openSync(path, 'r');
  try {
    return decodeText(bytes.subarray(0, readSync(file, bytes))) !== undefined;
  } finally {
    closeSync(file);
  }
}

/** One file of any size, by and by. Each piece ends with a line, unless that is too long itself. */
export async function* piecesOf(root: string, file: string): AsyncGenerator<FileText[]> {
  const source = await open(join(root, file));
  try {
    let [rest, first] = [Buffer.alloc(0), 1];
    let wide: TextDecoder | undefined;
    for (let isBegin = true; ; isBegin = false) {
      const { buffer, bytesRead } = await source.read(Buffer.alloc(PIECE_BYTES));
      const piece = buffer.subarray(0, bytesRead);
      if (isBegin) wide = wideDecoder(piece);
      const bytes = Buffer.concat([rest, wide ? Buffer.from(wide.decode(piece, { stream: true })) : piece]);
      if (isBegin && !isText(bytes)) throw new ToolError(`${file} is no text. \`read\` knows documents.`);
      let end = bytesRead ? bytes.lastIndexOf(10) + 1 : bytes.length;
      // Data may be a single line, which would not fit into a text.
      if (end === 0 && bytes.length > MAX_FILE_BYTES) end = lastCharacter(bytes);
      const text = decodeNarrow(bytes.subarray(0, end));
      if (end) yield [{ file, text, first }];
      if (!bytesRead) break;
      first += text.split('\n').length - 1;
      rest = bytes.subarray(end);
    }
  } finally {
    await source.close();
  }
}

/** Where the last character of a UTF-8 text begins; the rest of it may follow in the next piece. */
function lastCharacter(bytes: Buffer): number {
  let at = bytes.length - 1;
  while (at > 0 && ((bytes[at] ?? 0) & 0xc0) === 0x80) at--;
  return at;
}
