import { open, readdir, stat } from 'node:fs/promises';
import { basename, extname, join } from 'node:path';
import { createDocumentReader, tellDocument } from '@varnok/common/document-reader';
import { decodeText, encodingOf } from '@varnok/common/text-encoding';
import type { DocumentKind } from '@varnok/desktop/shared/service-records';
import { shownPath } from '../files/paths';
import { type CodeHost, perHost } from '../host/code-host';
import { noteLines } from '../sessions/known-files';
import { fileError, reachFile } from './file-access';
import type { Tool, ToolResult } from './tool';
import { ToolError } from './tool';

const MAX_LINES = 2000;
/** A paragraph of prose is one line; much longer ones are data. */
const MAX_LINE_LENGTH = 20_000;
const MAX_BYTES = 20 * 1024 * 1024;
const MAX_ANSWER = 60_000;
const MAX_ENTRIES = 1000;
/** What the page shows at most, before Base64. */
const MAX_PICTURE_BYTES = 5_000_000;
const PICTURES: Record<string, string> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
};
const DOCUMENTS: Record<string, DocumentKind> = {
  '.pdf': 'pdf',
  '.docx': 'docx',
  '.docm': 'docx',
  '.xlsx': 'xlsx',
  '.xlsm': 'xlsx',
  '.pptx': 'pptx',
  '.pptm': 'pptx',
};

const documentReader = perHost((host: CodeHost) => {
  const reader = createDocumentReader(host.programs);
  host.atEnd(reader.close);
  return reader;
});

export const readFile: Tool = {
  name: 'read',
  description:
    'Read a text file or the words of a PDF, Word, Excel or PowerPoint document, look at a picture, or list a folder. Each line of a text has its number and two blanks in front, ' +
    `which are not part of the file. At most ${MAX_LINES} lines come at once, and ${MAX_LINE_LENGTH} characters of a line; ` +
    'the answer says what is left out, and how to go on.',
  parameters: {
    type: 'object',
    required: ['path'],
    properties: {
      path: { type: 'string', description: 'A path in the project folder, or one the user attached' },
      offset: { type: 'integer', description: 'First line, from 1' },
      limit: { type: 'integer', description: `Number of lines, ${MAX_LINES} unless given` },
    },
  },
  together: true,
  async run({ path: given, offset, limit }, call) {
    const path = await reachFile(given, 'read', call);
    const shown = shownPath(call.session.directory, path);
    try {
      const stats = await stat(path);
      if (stats.isDirectory()) return await listFolder(path, shown);
      if (!stats.isFile()) throw new ToolError(`${shown} is neither a file nor a folder.`);
      const type = PICTURES[extname(path).toLowerCase()];
      if (type && stats.size <= MAX_PICTURE_BYTES) return await readPicture(path, type);
      const bytes = await readWhole(path, shown);
      const kind = DOCUMENTS[extname(path).toLowerCase()];
      const text = kind ? await readDocument(bytes, shown, kind, call.host) : decodeText(bytes);
      if (text === undefined) throw new ToolError(`${shown} holds no text.`);
      const first = positive(offset) ?? 1;
      const { content, next, isCut } = cutLines(text, shown, first, positive(limit) ?? MAX_LINES);
      if (!isCut) noteLines(call, path, bytes, first, next);
      const encoding = kind ? undefined : encodingOf(bytes);
      return {
        content: content + (encoding && encoding !== 'utf-8' ? `\n(The file is in ${encoding}, not UTF-8)` : ''),
      };
    } catch (error) {
      throw fileError(error, shown);
    }
  },
};

const positive = (value: unknown) =>
  typeof value === 'number' && value >= 1 ? Math.min(Math.floor(value), 1_000_000) : undefined;

async function readWhole(path: string, shown: string): Promise<Buffer> {
  const file = await open(path, 'r');
  try {
    const { size } = await file.stat();
    if (size > MAX_BYTES) throw new ToolError(`${shown} is too large to read whole. Look into it with a command.`);
    return await file.readFile();
  } finally {
    await file.close();
  }
}

async function readDocument(bytes: Buffer, shown: string, kind: DocumentKind, host: CodeHost): Promise<string> {
  const { text, problem } = await tellDocument(documentReader(host).read(kind, bytes));
  if (problem) throw new ToolError(`${shown}: ${problem}`);
  return text.split('\n').flatMap(foldLine).join('\n');
}

/** A paragraph is one line, and only so much of a line is told. */
function foldLine(line: string): string[] {
  const parts: string[] = [];
  let left = line;
  while (left.length > MAX_LINE_LENGTH) {
    const blank = left.lastIndexOf(' ', MAX_LINE_LENGTH);
    const end = blank > 0 ? blank : MAX_LINE_LENGTH;
    parts.push(left.slice(0, end));
    left = left.slice(end).trimStart();
  }
  return [...parts, left];
}

interface ShownLines {
  content: string;
  /** The line to go on with. */
  next?: number;
  /** The end of a line is missing. */
  isCut?: boolean;
}

/** Some lines of a text as the agent gets them. */
function cutLines(text: string, shown: string, first: number, count: number): ShownLines {
  if (text === '') return { content: `${shown} is empty.` };
  const lines = text.split('\n');
  if (lines.at(-1) === '') lines.pop();
  if (first > lines.length) throw new ToolError(`${shown} has only ${lines.length} lines.`);
  const out: string[] = [];
  let length = 0;
  let isCut = false;
  for (const line of lines.slice(first - 1, first - 1 + Math.min(count, MAX_LINES))) {
    const number = first + out.length;
    const left = line.length - MAX_LINE_LENGTH;
    length += Math.min(line.length, MAX_LINE_LENGTH) + 8;
    if (length > MAX_ANSWER && out.length > 0) break;
    const note = left > 0 ? `\n(${left} more characters of line ${number} are left out; get them by a command)` : '';
    isCut ||= left > 0;
    out.push(`${String(number).padStart(5)}  ${line.slice(0, MAX_LINE_LENGTH)}${note}`);
  }
  const next = first + out.length;
  if (next > lines.length) return { content: out.join('\n'), isCut };
  out.push(`(${lines.length} lines in all; go on with offset ${next})`);
  return { content: out.join('\n'), next, isCut };
}

async function readPicture(path: string, type: string): Promise<ToolResult> {
  const file = await open(path, 'r');
  try {
    const data = (await file.readFile()).toString('base64');
    return { content: [{ type: 'file', uri: `data:${type};base64,${data}`, name: basename(path) }] };
  } finally {
    await file.close();
  }
}

async function listFolder(path: string, shown: string): Promise<ToolResult> {
  const entries = await readdir(path, { withFileTypes: true });
  const names = await Promise.all(
    entries.map(async (entry) => {
      const folder =
        entry.isDirectory() ||
        (entry.isSymbolicLink() &&
          (await stat(join(path, entry.name)).then(
            (target) => target.isDirectory(),
            () => false,
          )));
      return `${entry.name}${folder ? '/' : ''}`;
    }),
  );
  // Folders first, as people list them.
  names.sort((a, b) => Number(b.endsWith('/')) - Number(a.endsWith('/')) || a.localeCompare(b, 'en'));
  const rest = names.length - MAX_ENTRIES;
  const list = names.slice(0, MAX_ENTRIES).join('\n') || 'It is empty.';
  return { content: `Read directory ${shown}\n${list}${rest > 0 ? `\n(and ${rest} more)` : ''}` };
}
