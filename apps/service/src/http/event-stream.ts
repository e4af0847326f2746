import { Readable } from 'node:stream';
import type { Answer } from './answer';

/** Changes that follow each other this closely share an event. */
const PAUSE_MS = 50;
/** A connection on which nothing moves may be cut. */
const SIGN_OF_LIFE_MS = 15_000;

/** Sends the newest state of a thing to all who watch it. */
export interface Watchers {
  /** `read` gives the state as JSON whenever one is sent; the first one goes out at once. */
  watch(key: string, read: () => string): Answer;
  changed(key: string): void;
  /** Ends the streams of a thing that is gone. */
  gone(key: string): void;
}

interface Watcher {
  changed(): void;
  end(): void;
}

export function createWatchers(): Watchers {
  const watchers = new Map<string, Set<Watcher>>();
  const each = (key: string, act: (watcher: Watcher) => void) => {
    for (const watcher of watchers.get(key) ?? []) act(watcher);
  };
  return {
    watch(key, read) {
      const own = watchers.get(key) ?? new Set<Watcher>();
      watchers.set(key, own);
      const { stream, watcher } = createStream(read, () => {
        own.delete(watcher);
        if (own.size === 0 && watchers.get(key) === own) watchers.delete(key);
      });
      own.add(watcher);
      return { headers: { 'content-type': 'text/event-stream', 'cache-control': 'no-store' }, body: stream };
    },
    changed: (key) => each(key, (watcher) => watcher.changed()),
    gone: (key) => each(key, (watcher) => watcher.end()),
  };
}

/** Writes a state only when the last one has left: a slow reader skips those between. */
function createStream(read: () => string, closed: () => void) {
  let isWanted = false;
  let hasNews = true;
  let timer: NodeJS.Timeout | undefined;
  let sentAt = Number.NEGATIVE_INFINITY;

  const send = () => {
    timer = undefined;
    if (!isWanted || !hasNews || stream.destroyed) return;
    const pause = sentAt + PAUSE_MS - performance.now();
    if (pause > 0) {
      timer = setTimeout(send, pause);
      return;
    }
    hasNews = false;
    isWanted = false;
    sentAt = performance.now();
    try {
      stream.push(`data: ${read()}\n\n`);
    } catch (error) {
      stream.destroy(error instanceof Error ? error : undefined);
    }
  };
  const life = setInterval(() => {
    if (!isWanted || hasNews) return;
    isWanted = false;
    stream.push(':\n\n');
  }, SIGN_OF_LIFE_MS);
  const stream = new Readable({
    highWaterMark: 0,
    read() {
      isWanted = true;
      if (!timer) send();
    },
    destroy(error, done) {
      clearTimeout(timer);
      clearInterval(life);
      closed();
      done(error);
    },
  });
  const watcher: Watcher = {
    changed() {
      hasNews = true;
      if (!timer) send();
    },
    end: () => void stream.push(null),
  };
  return { stream, watcher };
}
