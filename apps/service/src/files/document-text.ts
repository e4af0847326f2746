import { join } from 'node:path';
import { Worker } from 'node:worker_threads';
import type { ReaderAnswer, ReaderTask } from './document-reader';
import type { DocumentText } from './office-text';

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
