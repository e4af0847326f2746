export interface SerialQueue {
  /** Runs the task after all earlier tasks of the same key, whether those succeeded or failed. */
  run<T>(key: string, task: () => T | Promise<T>): Promise<T>;
  /** Completes when nothing is running or waiting. */
  settled(): Promise<void>;
}

/** One task after another for each key; tasks of different keys overlap. */
export function createSerialQueue(): SerialQueue {
  const last = new Map<string, Promise<unknown>>();
  return {
    run(key, task) {
      const earlier = last.get(key) ?? Promise.resolve();
      const result = earlier.then(task);
      const done = result
        .catch(() => {})
        .then(() => {
          if (last.get(key) === done) last.delete(key);
        });
      last.set(key, done);
      return result;
    },
    async settled() {
      while (last.size > 0) await Promise.all(last.values());
    },
  };
}
