import type { LocalFiles } from '../files/local-files';

/** The files that the page watches, each under a number of its own. */
export interface PageWatches {
  watch: (file: unknown) => number;
  unwatch: (id: unknown) => void;
  /** The page has gone without ending its watches. */
  release: () => void;
}

export function createPageWatches(files: Pick<LocalFiles, 'watch'>, changed: (path: string) => void): PageWatches {
  const watches = new Map<unknown, () => void>();
  let last = 0;
  return {
    watch(file) {
      // Counted before trying: the number of a refused watch is never given to another.
      const id = ++last;
      watches.set(id, files.watch(file, changed));
      return id;
    },
    unwatch(id) {
      watches.get(id)?.();
      watches.delete(id);
    },
    release() {
      for (const end of watches.values()) end();
      watches.clear();
    },
  };
}
