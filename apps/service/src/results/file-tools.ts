import { readFile } from 'node:fs/promises';
import {
  type ChatGeneratedFile,
  type ChatImageOptions,
  imageAspectRatios,
} from '@varnok/desktop/shared/service-records';
import type { DocumentTexts } from '../files/document-text';
import type { FileRecords, FileRow, NewFile } from '../files/file-records';
import type { AnswerTool } from './answer-text';
import { patternOf } from './find-words';
import type { MakePicture, Picture } from './picture';

export interface FileToolOptions {
  account: string;
  conversation: string;
  files: FileRecords;
  texts: DocumentTexts;
  /** Those that the model knows of, by the names that it knows. */
  documents: ReadonlyMap<string, FileRow>;
  /** The file that the message is about, and that a call without a name writes anew. */
  open?: FileRow;
  store: (file: NewFile, content: string) => Promise<FileRow>;
  written: (file: ChatGeneratedFile) => void;
}

const PIECE = 30_000;
const LONGEST_FILE = 2_000_000;
const LONGEST_NAME = 120;

/** Kinds of text files with their media types; all others are plain text. */
const TYPES: Record<string, string> = {
  md: 'text/markdown',
  csv: 'text/csv',
  html: 'text/html',
  svg: 'image/svg+xml',
  json: 'application/json',
  xml: 'application/xml',
  yaml: 'application/yaml',
};
const NO_TEXT =
  /^(pdf|docx?|xlsx?|pptx?|odt|ods|odp|rtf|png|jpe?g|gif|webp|ico|mp[34]|mov|webm|wav|zip|gz|tar|exe|dll)$/;

/** Lets a model read on in long documents, and hand over files of its own. */
export function fileTools(options: FileToolOptions): AnswerTool[] {
  const { documents } = options;
  return [...(documents.size > 0 ? [readDocument(options)] : []), writeFile(options)];
}

function readDocument({ documents, texts }: FileToolOptions): AnswerTool {
  return {
    name: 'read_document',
    description: 'Read on in a document of this conversation, or find the places where it speaks of something.',
    parameters: {
      type: 'object',
      required: ['name'],
      properties: {
        name: { type: 'string', enum: [...documents.keys()] },
        from: { type: 'integer', description: 'The character to begin with' },
        find: { type: 'string', description: 'Words to look for, from there on' },
      },
    },
    activity: { file_activity: 'read_file' },
    async run({ name, from, find }) {
      const [only] = documents.size === 1 ? documents.values() : [];
      const file = documents.get(String(name)) ?? only;
      if (!file) throw new Error(`There is no document “${String(name)}”.`);
      const { text, problem } = await texts.textOf(file);
      if (problem) return problem;
      const start = Math.min(Math.max(0, Math.floor(Number(from)) || 0), text.length);
      if (typeof find === 'string' && find.trim()) return places(text, find.trim(), start);
      const end = Math.min(text.length, start + PIECE);
      return `${text.slice(start, end)}\n(Characters ${start} to ${end} of ${text.length})`;
    },
  };
}

const MOST_PLACES = 12;
/** In characters: an expression of much more is refused. */
const LONGEST_SEARCH = 2000;
const AROUND = 400;

function places(text: string, words: string, start: number): string {
  if (words.length > LONGEST_SEARCH) throw new Error('These are too many words to look for. Take the first of them.');
  const pattern = patternOf(words);
  const found: number[] = [];
  pattern.lastIndex = start;
  for (let match = pattern.exec(text); match; match = pattern.exec(text)) {
    found.push(match.index);
    // What is shown around it needn't be shown again.
    pattern.lastIndex = Math.max(pattern.lastIndex, match.index + AROUND);
  }
  if (found.length === 0)
    return `The document doesn’t hold these words${start > 0 ? ` from character ${start} on` : ''}.`;
  const shown = found.slice(0, MOST_PLACES);
  const told = shown.map((at) => `At ${at}: …${text.slice(Math.max(0, at - AROUND), at + AROUND)}…`);
  const next = found[MOST_PLACES];
  if (next !== undefined) {
    told.push(`(${found.length - shown.length} more places. To see them, look for the same words from ${next}.)`);
  }
  return told.join('\n\n');
}

function writeFile(options: FileToolOptions): AnswerTool {
  const { account, conversation, files, documents, open, store, written } = options;
  return {
    name: 'write_file',
    description:
      'Hand the user a text file: Markdown, CSV, JSON, HTML, SVG or code. Use it when they ask for a file, or for more ' +
      'than reads well in a conversation. The name of a file that you made before makes its next version, any other name ' +
      'a file of its own. Always give the whole text.',
    parameters: {
      type: 'object',
      required: ['name', 'content'],
      properties: { name: { type: 'string', description: 'Such as prices.csv' }, content: { type: 'string' } },
    },
    activity: { file_activity: 'write_file' },
    async run({ name: given = open?.name, content }) {
      if (typeof given !== 'string' || typeof content !== 'string') throw new Error('Give `name` and `content`.');
      if (content.length > LONGEST_FILE) throw new Error('This file is too long. Write it in parts.');
      // A number that only the model knows is no part of the name.
      const plain = (documents.get(given)?.name ?? given).replace(/[\p{Cc}/\\]+/gu, ' ').trim();
      // Its end tells the kind.
      const name = [...plain].slice(-LONGEST_NAME).join('') || 'file.txt';
      const kind = (/\.([a-z0-9]{1,12})$/i.exec(name)?.[1] ?? 'txt')
        .toLowerCase()
        .replace('markdown', 'md')
        .replace('yml', 'yaml');
      if (NO_TEXT.test(kind))
        throw new Error(`A .${kind} file can’t be written. Choose a text format, such as .md or .csv.`);
      const earlier = files.named(account, conversation, name);
      const file = await store(
        {
          account,
          owner: conversation,
          reference: 'file',
          name,
          mime: TYPES[kind] ?? 'text/plain',
          kind,
          used: 1,
          ...(earlier ? { series: earlier.series } : {}),
        },
        content,
      );
      written({ id: file.id, name: file.name, kind, bytes: file.bytes, reference: { id: file.id, kind: 'file' } });
      return `The user has ${file.name} now, as a file to open below your answer. Don’t repeat its text.`;
    },
  };
}

export interface PictureToolOptions {
  files: FileRecords;
  /** The picture that the message is about. */
  open: FileRow;
  make: MakePicture;
  /** Shows that the picture is being made. */
  begin: (options: ChatImageOptions) => void;
  finish: (picture: Picture) => Promise<void>;
}

/** Lets a model change the picture that the user has open. */
export function changePicture({ files, open, make, begin, finish }: PictureToolOptions): AnswerTool {
  return {
    name: 'change_picture',
    description:
      'Make the next version of the picture that the user has open. Use it when they ask for a change of it.',
    parameters: {
      type: 'object',
      required: ['prompt'],
      properties: { prompt: { type: 'string', description: 'What to change, and what has to stay as it is' } },
    },
    activity: {},
    async run({ prompt }, signal) {
      if (typeof prompt !== 'string' || !prompt.trim()) throw new Error('Say as `prompt` what to change.');
      const settings = { ...DEFAULTS, aspectRatio: closestRatio(open.width ?? 1, open.height ?? 1) };
      begin({ ...settings, references: [open.id] });
      const reference = await readFile(files.stored.path(open.id));
      await finish(await make({ prompt, settings, references: [reference] }, signal));
      return 'The user sees the new version below your answer.';
    },
  };
}

const DEFAULTS = { model: 'ambrel', resolution: '1K', quality: 'medium', transparent: false } as const;

export function closestRatio(width: number, height: number): string {
  const distance = (ratio: string) => {
    const [w = 1, h = 1] = ratio.split(':').map(Number);
    return Math.abs(Math.log((w * height) / (h * width)));
  };
  return imageAspectRatios.toSorted((a, b) => distance(a) - distance(b))[0] ?? '1:1';
}
