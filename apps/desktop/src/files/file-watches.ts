import { existsSync, type FSWatcher, realpathSync, statSync, watch } from 'node:fs';
import { basename, dirname } from 'node:path';

/** An editor writes several times for one save. */
const QUIET_MS = 120;
/** A log may have no pause for hours. */
const MOST_MS = 1000;

interface Watched {
  listeners: Set<() => void>;
  close(): void;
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
      entry.close();
      watched.delete(key);
    };
  };
}

function startWatch(path: string): Watched {
  const listeners = new Set<() => void>();
  let watcher: FSWatcher | undefined;
  let timer: NodeJS.Timeout | undefined;
  /** The first change that nobody was told of. */
  let since: number | undefined;
  function follow(): void {
    watcher?.close();
    const { folder, name } = placeOf(path);
    watcher = watch(folder, { persistent: false }, (event, file) => {
      const folderLeft = event === 'rename' && file === basename(folder);
      if (name !== undefined && file !== null && file !== name && !folderLeft) return;
      const now = performance.now();
      since ??= now;
      clearTimeout(timer);
      timer = setTimeout(changed, Math.min(QUIET_MS, since + MOST_MS - now));
    });
    watcher.on('error', () => {});
  }
  function changed(): void {
    since = undefined;
    try {
      // Builds make whole folders anew, and the watcher of the old one hears nothing more.
      follow();
    } catch (error) {
      console.error(error);
    }
    for (const listener of listeners) listener();
  }
  follow();
  return {
    listeners,
    close() {
      clearTimeout(timer);
      watcher?.close();
    },
  };
}

/**
 * A file is watched through its folder: programs save by putting a new file in the
 * old one's place, and a watcher of the old one would never hear of it. While the
 * folder is missing, the nearest one above it tells when it comes.
 */
function placeOf(path: string): { folder: string; name?: string } {
  let target = path;
  try {
    target = realpathSync(path);
    if (statSync(target).isDirectory()) return { folder: target };
  } catch {
    // Not there yet.
  }
  let folder = dirname(target);
  while (!existsSync(folder)) {
    target = folder;
    folder = dirname(target);
  }
  return { folder, name: basename(target) };
}
