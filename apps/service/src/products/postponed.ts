import { isDiskFull } from '@varnok/common/sentence';

/** Stores the newest values, each under a key. What a full disk refuses waits here until there is room. */
export interface Postponed<T> {
  save(key: string, value: T): void;
  /** Tries again to store what waits. */
  saveRest(): void;
  /** What waits under this key. */
  get(key: string): T | undefined;
  /** Something newer was stored in another way. */
  drop(key: string): void;
}

export function createPostponed<T>(store: (value: T) => void): Postponed<T> {
  const waiting = new Map<string, T>();
  const saveRest = () => {
    try {
      for (const [key, value] of waiting) {
        store(value);
        waiting.delete(key);
      }
    } catch (error) {
      if (!isDiskFull(error)) console.error(error);
    }
  };
  return {
    save(key, value) {
      waiting.set(key, value);
      saveRest();
    },
    saveRest,
    get: (key) => waiting.get(key),
    drop: (key) => void waiting.delete(key),
  };
}
