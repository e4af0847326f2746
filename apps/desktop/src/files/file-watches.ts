import { type FSWatcher, realpathSync, statSync, watch } from 'node:fs';
import { basename, dirname } from 'node:path';

/** An editor writes several times for one save. */
const QUIET_MS = 120;

interface Watched {
  watcher: FSWatcher;
  listeners: Set<() => void>;
}

/** One system watcher for each file, however many want to know. */
export function createFileWatches(keyOf: (path: string) => string) {
  const watched = new Map<string, Watched>();

  /** Answers a function that ends this watch. */
  return (path: string, changed: () => void): (() => void) => {
    const key = keyOf(path);
    const listener = () => changed();
    const entry = watched.get(key) ?? startWatch(path);
    entry.listeners.add(listener);
    watched.set(key, entry);
    return () => {
      if (!entry.listeners.delete(listener) || entry.listeners.size > 0) return;
      entry.watcher.close();
      watched.delete(key);
    };
  };
}

function startWatch(path: string): Watched {
  const listeners = new Set<() => void>();
  const { folder, name } = placeOf(path);
  let timer: NodeJS.Timeout | undefined;
  const watcher = watch(folder, { persistent: false }, (_event, file) => {
    if (name !== undefined && file !== null && file !== name) return;
    clearTimeout(timer);
    timer = setTimeout(() => {
      for (const listener of listeners) listener();
    }, QUIET_MS);
  });
  watcher.on('error', () => {});
  watcher.on('close', () => clearTimeout(timer));
  return { watcher, listeners };
}

/**
 * A file is watched through its folder: programs save by putting a new file in the
 * old one's place, and a watcher of the old one would never hear of it.
 */
function placeOf(path: string): { folder: string; name?: string } {
  let target = path;
  try {
    target = realpathSync(path);
    if (statSync(target).isDirectory()) return { folder: target };
  } catch {
    // Not there yet.
  }
  return { folder: dirname(target), name: basename(target) };
}
