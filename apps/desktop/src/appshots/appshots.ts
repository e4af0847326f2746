import type { AppshotStatus } from '../shared/desktop-records';

/** Pictures of other applications' windows, taken by a hotkey. */
export interface Appshots {
  status(): AppshotStatus;
  /** Follows changed preferences. */
  apply(): void;
  /** Starts the helper anew. */
  restart(): void;
  close(): void;
}

/** Appshots where there are none. */
export function createAppshots(): Appshots {
  return { status: () => ({ state: 'unsupported' }), apply() {}, restart() {}, close() {} };
}
