import { stat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { createContext, Script } from 'node:vm';
import { shownPath } from '../files/paths';
import { globPattern, projectFiles } from '../files/project-files';
import { fileError, reachFile } from './file-access';
import { type FileText, piecesOf, smallTexts } from './searched-texts';
import { type Tool, type ToolCall, ToolError } from './tool';

const MAX_FOUND = 200;
const MAX_LINE = 300;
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
    const [first] = wanted;
    for await (const texts of single && first ? piecesOf(root, first) : smallTexts(root, wanted, tooLarge)) {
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
