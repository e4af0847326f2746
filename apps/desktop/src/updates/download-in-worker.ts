import type { Application, UpdateSource } from '../host/application-host';
import { isRecord } from '../shared/values';

const LIMIT_MS = 15 * 60 * 1000;

/** Prepares the update of a local feed in a process of its own; answers its description, or null when there is none. */
export function downloadInWorker(
  app: Pick<Application, 'startWorker'>,
  script: string,
  source: UpdateSource,
): Promise<object | null> {
  const worker = app.startWorker('Varnok updates', script);
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => {
      worker.kill();
      reject(new Error('Update preparation timed out'));
    }, LIMIT_MS);
    worker.onMessage(({ message }) => {
      clearTimeout(timer);
      const { update, error } = isRecord(message) ? message : {};
      if (typeof error === 'string') reject(new Error(error));
      else resolve(isRecord(update) ? update : null);
    });
    worker.onExit(({ code }) => {
      clearTimeout(timer);
      reject(new Error(`Update worker exited (${code})`));
    });
    worker.post(source);
  });
}
