import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { Worker } from 'node:worker_threads';
import type { DocumentKind } from '@varnok/desktop/shared/service-records';
import type { ReaderAnswer, ReaderTask } from './document-reader';
import type { FileRow } from './file-records';
import type { DocumentText } from './office-text';
import type { StoredFiles } from './stored-files';

export interface DocumentReader {
  /** The words of a document; fails for one that can't be read. */
  read(kind: ReaderTask['kind'], bytes: Uint8Array): Promise<DocumentText>;
  close(): void;
}

/** Longer than any document of the allowed size takes. */
const LIMIT_MS = 60_000;
/** The thread holds some 100 MB, so it doesn't wait for ever for more to do. */
const IDLE_MS = 30_000;

/** Reads documents in a thread; `programs` is the folder with the built programs. */
export function createDocumentReader(programs: string): DocumentReader {
  let worker: Worker | undefined;
  let idle: NodeJS.Timeout | undefined;
  let count = 0;
  const waiting = new Map<number, (answer: ReaderAnswer | Error) => void>();

  function end(reason = new Error('The document could not be read.')): void {
    void worker?.terminate();
    worker = undefined;
    for (const settle of waiting.values()) settle(reason);
    waiting.clear();
  }

  function start(): Worker {
    const started = new Worker(join(programs, 'document-reader.js'));
    started.unref();
    started.on('message', (answer: ReaderAnswer) => waiting.get(answer.id)?.(answer));
    started.on('error', (error) => {
      if (worker === started) end(error);
    });
    return started;
  }

  return {
    async read(kind, bytes) {
      clearTimeout(idle);
      worker ??= start();
      const id = ++count;
      const limit = setTimeout(() => end(new Error('The document takes too long to read.')), LIMIT_MS);
      try {
        const answer = await new Promise<ReaderAnswer | Error>((resolve) => {
          waiting.set(id, resolve);
          // The thread gets bytes of its own; these may be part of something larger.
          const copy = new Uint8Array(bytes);
          worker?.postMessage({ id, kind, bytes: copy } satisfies ReaderTask, [copy.buffer]);
        });
        if (answer instanceof Error) throw answer;
        if ('error' in answer) throw new Error(answer.error);
        return answer;
      } finally {
        clearTimeout(limit);
        waiting.delete(id);
        if (waiting.size === 0) idle = setTimeout(end, IDLE_MS).unref();
      }
    },
    close() {
      clearTimeout(idle);
      end();
    },
  };
}

/** What can be told of a document. */
export interface ReadDocument {
  text: string;
  /** Why there is none. */
  problem?: string;
}
export interface DocumentTexts {
  /** Read at the upload and kept. */
  textOf(file: FileRow): Promise<ReadDocument>;
  /** Reads a new upload; answers what the model will not get of it. */
  prepare(file: FileRow, content: Uint8Array): Promise<string | undefined>;
}

export function createDocumentTexts(stored: StoredFiles, reader: DocumentReader): DocumentTexts {
  const reading = new Map<string, Promise<DocumentText>>();

  function read({ id, kind }: FileRow, content: Uint8Array): Promise<DocumentText> {
    const known = reading.get(id);
    if (known) return known;
    const task = reader.read(kind as DocumentKind, content).then(async (told) => {
      await stored.write(id, told.text, 'text');
      return told;
    });
    reading.set(id, task);
    void task.catch(() => {}).then(() => reading.delete(id));
    return task;
  }

  return {
    async prepare(file, content) {
      const task = read(file, content);
      // Nothing is ever missing from the text of a PDF, so nobody waits for a long one.
      if (file.kind === 'pdf') return void task.catch(() => {});
      return task.then(
        ({ text, warning }) => (text ? warning : 'There is no text in it.'),
        () => 'Its text can’t be read.',
      );
    },
    async textOf(file) {
      // What an answer wrote is text as it is.
      if (file.reference === 'file') return { text: await readFile(stored.path(file.id), 'utf8') };
      try {
        const kept = reading.has(file.id)
          ? undefined
          : await readFile(stored.path(file.id, 'text'), 'utf8').catch(() => undefined);
        const text = kept ?? (await read(file, await readFile(stored.path(file.id)))).text;
        return text ? { text } : { text, problem: 'It holds no text. It may be a scan, or pictures only.' };
      } catch (error) {
        const isLocked = error instanceof Error && error.message.startsWith('PasswordException');
        return { text: '', problem: isLocked ? 'It is locked with a password.' : 'It is damaged or can’t be read.' };
      }
    },
  };
}
