import { closeSync, lstatSync, openSync, readFileSync, readSync, realpathSync } from 'node:fs';
import { open, stat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { setImmediate as othersFirst } from 'node:timers/promises';
import { createContext, Script } from 'node:vm';
import { isInside } from '@varnok/common/is-inside';
import { isText, shownPath } from '../files/paths';
import { globPattern, projectFiles } from '../files/project-files';
import { decodeNarrow, decodeText, wideDecoder } from '../files/text-encoding';
import { fileError, reachFile } from './file-access';
import { type Tool, type ToolCall, ToolError } from './tool';

const MAX_FOUND = 200;
const MAX_LINE = 300;
/** Larger files are searched only when one is named. */
const MAX_FILE_BYTES = 2 * 1024 * 1024;
const PIECE_BYTES = 1024 * 1024;
const MAX_NAMED = 5;
const BATCH_FILES = 64;
const BATCH_LENGTH = 1024 * 1024;
/** A pattern can take for ever; so long may one batch hold up everything else. */
const MATCH_MS = 250;

const folder = { type: 'string', description: 'A folder or file to search in, if not the whole project' };

export const findFiles: Tool = {
  name: 'glob',
  description:
    'Find files by their path: `*.test.ts` looks in every folder, `src/**/index.*` below src. Files that Git ignores are left out.',
  parameters: {
    type: 'object',
    required: ['pattern'],
    properties: { pattern: { type: 'string' }, path: folder },
  },
  together: true,
  async run({ pattern, path }, call) {
    if (typeof pattern !== 'string' || !pattern.trim()) throw new ToolError('Give a `pattern`.');
    const { root, files } = await searched(path, call);
    const matcher = globPattern(pattern.trim());
    const found = files.filter((file) => matcher.test(file));
    const shown = found.slice(0, MAX_FOUND).map((file) => shownPath(call.session.directory, join(root, file)));
    if (found.length > shown.length) shown.push(`(and ${found.length - shown.length} more)`);
    return { content: shown.join('\n') || 'No file matches.' };
  },
};

export const searchFiles: Tool = {
  name: 'grep',
  description:
    'Search the text of files by a regular expression (JavaScript), line by line. Gives path, line number and line. ' +
    'Files that Git ignores are left out; search those with a command.',
  parameters: {
    type: 'object',
    required: ['pattern'],
    properties: {
      pattern: { type: 'string' },
      path: folder,
      files: { type: 'string', description: 'Only files whose path matches, for example `*.ts`' },
      ignoreCase: { type: 'boolean' },
    },
  },
  together: true,
  async run({ pattern, path, files: only, ignoreCase }, call) {
    if (typeof pattern !== 'string' || !pattern) throw new ToolError('Give a `pattern`.');
    // The usual way to say it in other languages.
    const [inline = ''] = /^\(\?i\)/.exec(pattern) ?? [];
    const matches = lineMatcher(pattern.slice(inline.length), ignoreCase === true || inline !== '');
    const { root, files, single } = await searched(path, call);
    const wanted = typeof only === 'string' && only ? files.filter((file) => globPattern(only).test(file)) : files;
    const found: string[] = [];
    const tooLarge: string[] = [];
    for await (const texts of single ? pieces(root, wanted) : batches(root, wanted, tooLarge)) {
      call.signal.throwIfAborted();
      for (const { file, number, line } of matches(texts)) {
        found.push(
          `${shownPath(call.session.directory, join(root, file))}:${number}: ${line.trim().slice(0, MAX_LINE)}`,
        );
      }
      if (found.length > MAX_FOUND) break;
    }
    if (found.length > MAX_FOUND) found.splice(MAX_FOUND, found.length, '(more lines match; narrow the search)');
    if (!found.length) found.push('No line matches.');
    if (tooLarge.length) {
      const named = tooLarge.slice(0, MAX_NAMED).map((file) => shownPath(call.session.directory, join(root, file)));
      if (tooLarge.length > named.length) named.push(`${tooLarge.length - named.length} more`);
      found.push(`(not searched, larger than 2 MB: ${named.join(', ')}; give one as \`path\`)`);
    }
    return { content: found.join('\n') };
  },
};

/** The files of a folder, or the one file given. */
async function searched(path: unknown, call: ToolCall): Promise<{ root: string; files: string[]; single?: boolean }> {
  const root = await reachFile(path ?? '.', 'read', call);
  try {
    const stats = await stat(root);
    if (stats.isDirectory()) return { root, files: await projectFiles(root, call.signal) };
    return { root: dirname(root), files: [basename(root)], single: stats.isFile() };
  } catch (error) {
    call.signal.throwIfAborted();
    throw fileError(error, shownPath(call.session.directory, root));
  }
}

/**
 * Reading is synchronous: in a large project asynchronous reads take five times as long, nearly all of
 * it in passing them around. Everybody else has their turn after each batch.
 */
async function* batches(root: string, files: string[], tooLarge: string[]): AsyncGenerator<FileText[]> {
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

/** One named file of any size, by and by. */
async function* pieces(root: string, files: string[]): AsyncGenerator<FileText[]> {
  for (const file of files) {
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
}

interface FileText {
  file: string;
  text: string;
  /** Number of its first line, if that isn't 1. */
  first?: number;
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

/** Where the last character of a UTF-8 text begins; the rest of it may follow in the next piece. */
function lastCharacter(bytes: Buffer): number {
  let at = bytes.length - 1;
  while (at > 0 && ((bytes[at] ?? 0) & 0xc0) === 0x80) at--;
  return at;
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

interface FoundLine {
  file: string;
  number: number;
  line: string;
}

/** A function, since every look at a variable of the context itself takes long. */
const SCAN = new Script(`((texts, anywhere, inLine, most) => {
  const found = [];
  for (const { file, text, first = 1 } of texts) {
    if (!anywhere.test(text)) continue;
    for (let start = 0, number = first; start < text.length && found.length <= most; number++) {
      const feed = text.indexOf('\\n', start);
      const end = feed < 0 ? text.length : feed;
      const line = text.slice(start, text[end - 1] === '\\r' ? end - 1 : end);
      if (inLine.test(line)) found.push({ file, number, line });
      start = end + 1;
    }
  }
  return found;
})(texts, anywhere, inLine, most)`);

function lineMatcher(pattern: string, ignoreCase: boolean): (texts: FileText[]) => FoundLine[] {
  const flags = ignoreCase ? 'i' : '';
  let expressions: { anywhere: RegExp; inLine: RegExp };
  try {
    expressions = { anywhere: new RegExp(pattern, `${flags}m`), inLine: new RegExp(pattern, flags) };
  } catch (error) {
    throw new ToolError(`The pattern is no regular expression. ${error instanceof Error ? error.message : ''}`.trim());
  }
  const values = { ...expressions, texts: [] as FileText[], most: MAX_FOUND };
  const context = createContext(values);
  return (texts) => {
    values.texts = texts;
    const begin = process.cpuUsage();
    for (let timeout = MATCH_MS; ; timeout *= 2) {
      try {
        return SCAN.runInContext(context, { timeout });
      } catch {
        // On a busy computer other programs may have had most of that time.
        const { user, system } = process.cpuUsage(begin);
        if (user + system < 1000 * MATCH_MS) continue;
        throw new ToolError('This pattern takes too long. Use a simpler one.');
      }
    }
  };
}
