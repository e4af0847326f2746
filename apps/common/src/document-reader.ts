import { join } from 'node:path';
import { Worker } from 'node:worker_threads';
import type { DocumentKind } from '@varnok/desktop/shared/service-records';

export interface DocumentText {
  text: string;
  /** What of the document is not in the text. */
  warning?: string;
}

/** What goes to the thread, and what comes back. */
export interface ReaderTask {
  kind: DocumentKind | 'html';
  bytes: Uint8Array;
}
export type ReaderAnswer = DocumentText | { error: string };

export interface DocumentReader {
  /** The words of a document; fails for one that can't be read. */
  read(kind: ReaderTask['kind'], bytes: Uint8Array): Promise<DocumentText>;
  close(): void;
}

/** Longer than any document of the allowed size takes. */
const LIMIT_MS = 60_000;
/** A thread holds some 100 MB, so it doesn't wait for ever for more to do. */
const IDLE_MS = 30_000;
/** A letter needn't wait for the book before it. */
const MOST_THREADS = 2;

interface Waiting extends ReaderTask {
  settle: (answer: ReaderAnswer) => void;
}

/**
 * Reads documents in threads, one document at a time in each: when one takes too long, it alone
 * fails. `programs` is the folder with the built programs.
 */
export function createDocumentReader(programs: string, limitMs = LIMIT_MS): DocumentReader {
  const resting: Worker[] = [];
  /** With what gives each up. */
  const busy = new Map<Worker, (reason: string) => void>();
  const queue: Waiting[] = [];
  let idle: NodeJS.Timeout | undefined;

  function next(): void {
    while (queue.length > 0 && busy.size < MOST_THREADS) {
      const task = queue.shift();
      const rested = resting.pop();
      if (task) work(rested ?? start(), task, rested !== undefined);
    }
    if (busy.size === 0) idle = setTimeout(endResting, IDLE_MS).unref();
  }

  function start(): Worker {
    const thread = new Worker(join(programs, 'document-reader.js'));
    thread.unref();
    // A library may fail after its answer, and an error that nobody hears would end this program.
    thread.on('error', () => {
      const at = resting.indexOf(thread);
      if (at >= 0) resting.splice(at, 1);
    });
    return thread;
  }

  function work(thread: Worker, task: Waiting, hasReadOthers: boolean): void {
    let hasFailed = false;
    const leave = () => {
      clearTimeout(limit);
      thread.off('message', answered).off('error', failed);
      busy.delete(thread);
    };
    const done = (answer: ReaderAnswer, reusable: boolean) => {
      leave();
      if (reusable) resting.push(thread);
      else void thread.terminate();
      task.settle(answer);
      next();
    };
    const giveUp = (reason: string) => done({ error: reason }, false);
    const answered = (answer: ReaderAnswer) => done(answer, !hasFailed);
    const failed = (error: Error) => {
      hasFailed = true;
      // What it had answered before may come after the error, but not after its end.
      thread.once('exit', () => {
        if (busy.get(thread) !== giveUp) return;
        if (!hasReadOthers) return giveUp(error.message);
        // The failure may be left over from another document.
        leave();
        work(start(), task, false);
      });
    };
    const limit = setTimeout(() => giveUp('The document takes too long to read.'), limitMs);
    busy.set(thread, giveUp);
    thread.on('message', answered).on('error', failed);
    // The thread gets bytes of its own; these may be part of something larger.
    const bytes = new Uint8Array(task.bytes);
    thread.postMessage({ kind: task.kind, bytes } satisfies ReaderTask, [bytes.buffer]);
  }

  function endResting(): void {
    for (const thread of resting.splice(0)) void thread.terminate();
  }

  return {
    async read(kind, bytes) {
      clearTimeout(idle);
      const answer = await new Promise<ReaderAnswer>((settle) => {
        queue.push({ kind, bytes, settle });
        next();
      });
      if ('error' in answer) throw new Error(answer.error);
      return answer;
    },
    close() {
      const reason = 'The document could not be read.';
      for (const { settle } of queue.splice(0)) settle({ error: reason });
      for (const giveUp of busy.values()) giveUp(reason);
      clearTimeout(idle);
      endResting();
    },
  };
}

/** What can be told of a document. */
export interface ReadDocument {
  text: string;
  /** Why there is none. */
  problem?: string;
}

/** The words of a document, or why there are none, for a model and its user. */
export async function tellDocument(reading: Promise<Pick<DocumentText, 'text'>>): Promise<ReadDocument> {
  try {
    const { text } = await reading;
    return text ? { text } : { text, problem: 'It holds no text. It may be a scan, or pictures only.' };
  } catch (error) {
    const isLocked = error instanceof Error && error.message.startsWith('PasswordException');
    return { text: '', problem: isLocked ? 'It is locked with a password.' : 'It is damaged or can’t be read.' };
  }
}
