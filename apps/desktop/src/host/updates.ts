import type { Application, Updates } from './application-host';

/** Placeholder until the next commit. */
export function createUpdates(
  { version }: { version: string; folder: string },
  _app: Pick<Application, 'quit'>,
): Updates {
  return {
    start: () => undefined,
    installedVersion: () => version,
    prepare: () => Promise.reject(new Error('Not available')),
    applyOnExit: () => undefined,
  };
}
