import { lstatSync, readFileSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { setImmediate as othersFirst } from 'node:timers/promises';
import { createContext, Script } from 'node:vm';
import { isText, shownPath } from '../files/paths';
import { globPattern, projectFiles } from '../files/project-files';
import { fileError, reachFile } from './file-access';
import { type Tool, type ToolCall, ToolError } from './tool';

const MAX_FOUND = 200;
const MAX_LINE = 300;
const MAX_FILE_BYTES = 2 * 1024 * 1024;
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
    const { root, files } = await searched(path, call);
    const wanted = typeof only === 'string' && only ? files.filter((file) => globPattern(only).test(file)) : files;
    const found: string[] = [];
    for await (const texts of batches(root, wanted)) {
      call.signal.throwIfAborted();
      for (const { file, number, line } of matches(texts)) {
        found.push(
          `${shownPath(call.session.directory, join(root, file))}:${number}: ${line.trim().slice(0, MAX_LINE)}`,
        );
      }
      if (found.length > MAX_FOUND) break;
    }
    if (found.length > MAX_FOUND) found.splice(MAX_FOUND, found.length, '(more lines match; narrow the search)');
    return { content: found.join('\n') || 'No line matches.' };
  },
};

/** The files of a folder, or the one file given. */
async function searched(path: unknown, call: ToolCall): Promise<{ root: string; files: string[] }> {
  const root = await reachFile(path ?? '.', 'read', call);
  try {
    if ((await stat(root)).isDirectory()) return { root, files: await projectFiles(root, call.signal) };
    return { root: dirname(root), files: [basename(root)] };
  } catch (error) {
    call.signal.throwIfAborted();
    throw fileError(error, shownPath(call.session.directory, root));
  }
}

/**
 * Reading is synchronous: in a large project asynchronous reads take five times as long, nearly all of
 * it in passing them around. Everybody else has their turn after each batch.
 */
async function* batches(root: string, files: string[]): AsyncGenerator<FileText[]> {
  let batch: FileText[] = [];
  let [count, length] = [0, 0];
  for (const file of files) {
    const text = smallText(root, file);
    if (text) batch.push(text);
    length += text?.text.length ?? 0;
    if (++count < BATCH_FILES && length < BATCH_LENGTH) continue;
    yield batch;
    await othersFirst();
    [batch, count, length] = [[], 0, 0];
  }
  yield batch;
}

interface FileText {
  file: string;
  text: string;
}

function smallText(root: string, file: string): FileText | undefined {
  try {
    const path = join(root, file);
    const stats = lstatSync(path);
    // A link may lead out of the folder, or to something without an end.
    if (!stats.isFile() || stats.size > MAX_FILE_BYTES) return undefined;
    const bytes = readFileSync(path);
    return isText(bytes) ? { file, text: bytes.toString('utf8') } : undefined;
  } catch {
    return undefined;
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
  for (const { file, text } of texts) {
    if (!anywhere.test(text)) continue;
    for (let start = 0, number = 1; start <= text.length && found.length <= most; number++) {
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
    try {
      return SCAN.runInContext(context, { timeout: MATCH_MS });
    } catch {
      throw new ToolError('This pattern takes too long. Use a simpler one.');
    }
  };
}
