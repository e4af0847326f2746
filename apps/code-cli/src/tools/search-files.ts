import { stat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { createContext, Script } from 'node:vm';
import { shownPath } from '../files/paths';
import { globPattern, projectFiles } from '../files/project-files';
import { fileError, reachFile } from './file-access';
import { type FileText, piecesOf, smallTexts } from './searched-texts';
import { type Tool, type ToolCall, ToolError } from './tool';

const MAX_FOUND = 200;
/** Of longer lines only the places found are shown, each with as much around it on both sides. */
const MAX_LINE = 300;
const AROUND = 100;
const MAX_PLACES = 5;
/** An expression may take in a whole paragraph. */
const MAX_PLACE = 5000;
const MAX_ANSWER = 60_000;
const MAX_NAMED = 5;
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
    const found = matching(files, pattern.trim());
    const shown = found.slice(0, MAX_FOUND).map((file) => shownPath(call.session.directory, join(root, file)));
    if (found.length > shown.length) shown.push(`(and ${found.length - shown.length} more)`);
    return { content: shown.join('\n') || 'No file matches.' };
  },
};

export const searchFiles: Tool = {
  name: 'grep',
  description:
    'Search the text of files by a regular expression (JavaScript), line by line. Gives path, line number and line; ' +
    'of a long line the places found, with “…” for what is left out. ' +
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
    const wanted = typeof only === 'string' && only ? matching(files, only) : files;
    const found: string[] = [];
    let length = 0;
    let isFull = false;
    const tooLarge: string[] = [];
    const [first] = wanted;
    for await (const texts of single && first ? piecesOf(root, first) : smallTexts(root, wanted, tooLarge)) {
      call.signal.throwIfAborted();
      for (const { file, number, line, places } of matches(texts)) {
        const told = `${shownPath(call.session.directory, join(root, file))}:${number}: ${shownLine(line, places)}`;
        length += told.length;
        isFull = found.length === MAX_FOUND || length > MAX_ANSWER;
        if (isFull) break;
        found.push(told);
      }
      if (isFull) break;
    }
    if (isFull) found.push('(more lines match; narrow the search)');
    if (!found.length) found.push('No line matches.');
    if (tooLarge.length) {
      const named = tooLarge.slice(0, MAX_NAMED).map((file) => shownPath(call.session.directory, join(root, file)));
      if (tooLarge.length > named.length) named.push(`${tooLarge.length - named.length} more`);
      found.push(`(not searched, larger than 2 MB: ${named.join(', ')}; give one as \`path\`)`);
    }
    return { content: found.join('\n') };
  },
};

/** On disk an "ü" may be a "u" with two dots. */
function matching(files: readonly string[], pattern: string): string[] {
  const matcher = globPattern(pattern.normalize());
  return files.filter((file) => matcher.test(file.normalize()));
}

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

function shownLine(line: string, places: FoundLine['places']): string {
  if (line.length <= MAX_LINE) return line.trim();
  let [text, end] = ['', 0];
  for (const [from, to] of places.slice(0, MAX_PLACES)) {
    const start = Math.max(end, from - AROUND);
    if (start > end) text += '…';
    end = Math.max(end, Math.min(to, from + MAX_PLACE) + AROUND);
    text += line.slice(start, end);
  }
  if (end < line.length) text += '…';
  return places.length > MAX_PLACES ? `${text} (and more in this line)` : text;
}

interface FoundLine {
  file: string;
  number: number;
  line: string;
  /** Where matches begin and end; one more than is shown tells that there are more. */
  places: [from: number, to: number][];
}

/** A function, since every look at a variable of the context itself takes long. */
const SCAN = new Script(`((texts, anywhere, inLine, most, mostPlaces) => {
  const found = [];
  for (const { file, text, first = 1 } of texts) {
    if (!anywhere.test(text)) continue;
    for (let start = 0, number = first; start < text.length && found.length <= most; number++) {
      const feed = text.indexOf('\\n', start);
      const end = feed < 0 ? text.length : feed;
      const line = text.slice(start, text[end - 1] === '\\r' ? end - 1 : end);
      const places = [];
      inLine.lastIndex = 0;
      for (let match; places.length <= mostPlaces && (match = inLine.exec(line)); ) {
        places.push([match.index, inLine.lastIndex]);
        if (!match[0]) inLine.lastIndex++;
      }
      if (places.length > 0) found.push({ file, number, line, places });
      start = end + 1;
    }
  }
  return found;
})(texts, anywhere, inLine, most, mostPlaces)`);

function lineMatcher(pattern: string, ignoreCase: boolean): (texts: FileText[]) => FoundLine[] {
  const flags = ignoreCase ? 'i' : '';
  let expressions: { anywhere: RegExp; inLine: RegExp };
  try {
    expressions = { anywhere: new RegExp(pattern, `${flags}m`), inLine: new RegExp(pattern, `${flags}g`) };
  } catch (error) {
    throw new ToolError(`The pattern is no regular expression. ${error instanceof Error ? error.message : ''}`.trim());
  }
  const values = { ...expressions, texts: [] as FileText[], most: MAX_FOUND, mostPlaces: MAX_PLACES };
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
