import { type JsonLinesProcess, startJsonLines } from '../json-lines-process';
import { isRecord } from '../shared/values';
import type { WindowsHelper } from '../windows-helper';

export const HELPER_STOPPED = 'The appshot helper stopped.';

type Message = Readonly<Record<string, unknown>>;
export interface AppshotHelperOptions {
  /** Numbers requests; one count for all helpers, so that no answer is taken for another. */
  nextId: () => number;
  /** What it tells by itself, and the news of a request that has still to be answered. */
  event: (message: Message) => void;
  log: (line: string) => void;
  /** It has ended by itself. */
  ended: (failure: Error | undefined, exitCode: number | null) => void;
}
/** The Windows helper that takes pictures of windows and knows the hotkey. */
export interface AppshotHelper {
  send(message: Message): void;
  /** Never fails: what went wrong is the answer's `error`. */
  request(message: Message, limitMs: number): Promise<Message>;
  /** Ends it; what it had still to answer is answered with its end. */
  end(): void;
}

export function startAppshotHelper({ path, exclude }: WindowsHelper, options: AppshotHelperOptions): AppshotHelper {
  const { nextId, event, log, ended } = options;
  const waiting = new Map<unknown, (answer: Message) => void>();
  let over = false;
  const stop = () => {
    over = true;
    for (const answer of waiting.values()) answer({ error: HELPER_STOPPED });
    waiting.clear();
  };
  const child: JsonLinesProcess = startJsonLines({
    command: path,
    args: exclude,
    onMessage(message) {
      if (over || !isRecord(message)) return;
      const { id } = message;
      if (typeof id !== 'number' || message.event === 'shot') return event(message);
      waiting.get(id)?.(message);
      waiting.delete(id);
    },
    onErrorText: (text) => log(`appshot helper: ${text.trim()}`),
    onEnd(failure, exitCode = null) {
      if (over) return;
      stop();
      ended(failure, exitCode);
    },
  });
  return {
    send: (message) => child.send(message),
    request(message, limitMs) {
      if (over) return Promise.resolve({ error: HELPER_STOPPED });
      const id = nextId();
      return new Promise((resolve) => {
        const timer = setTimeout(() => {
          waiting.delete(id);
          resolve({ error: 'The window took too long to answer.' });
        }, limitMs);
        waiting.set(id, (answer) => {
          clearTimeout(timer);
          resolve(answer);
        });
        child.send({ ...message, id });
      });
    },
    end() {
      stop();
      child.kill();
    },
  };
}
